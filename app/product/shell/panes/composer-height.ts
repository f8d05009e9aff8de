import { useMutationObserver } from "@vueuse/core";
import { onBeforeUnmount, type Ref, watch } from "vue";

const PROPERTY = "--composer-h";

/** Tells the whole window how high the composer of the one pane on screen is, so that what floats stays above it. */
export function useComposerHeight(root: Readonly<Ref<HTMLElement | null>>, alone: Readonly<Ref<boolean>>): void {
  const window = document.documentElement.style;

  function mirror(): void {
    if (!alone.value) return;
    const height = root.value?.style.getPropertyValue(PROPERTY);
    if (height) window.setProperty(PROPERTY, height);
    else window.removeProperty(PROPERTY);
  }
  useMutationObserver(root, mirror, { attributeFilter: ["style"] });
  // First the pane that leaves, then the one that comes.
  watch(alone, (is) => is || window.removeProperty(PROPERTY));
  watch(alone, mirror, { flush: "post" });
  onBeforeUnmount(() => alone.value && window.removeProperty(PROPERTY));
}
