import { computed, type MaybeRefOrGetter, type Ref, toValue, watch } from "vue";

/**
 * Keeps the focus with a block that takes the whole window and leaves it again. Its toggle carries
 * `data-fullscreen-toggle`; the attributes go onto the block's own element.
 */
export function useFullscreenFocus(
  container: Readonly<Ref<HTMLElement | null | undefined>>,
  fullscreen: Readonly<Ref<boolean>>,
  label: MaybeRefOrGetter<string>,
) {
  watch(
    fullscreen,
    (full) => {
      const block = container.value;
      const toggle = block?.querySelector<HTMLElement>("[data-fullscreen-toggle]");
      if (!full) toggle?.focus();
      else if (block && !block.contains(document.activeElement)) (toggle ?? block).focus();
    },
    { flush: "post" },
  );

  return {
    fullscreenAttrs: computed(() =>
      fullscreen.value ? { role: "dialog", "aria-modal": "true" as const, "aria-label": toValue(label) } : {},
    ),
  };
}
