import { useMutationObserver } from "@vueuse/core";
import { onBeforeUnmount, type Ref, watch } from "vue";

const PROPERTY = "--composer-h";

/** Tells the whole window how high the composer in its corner is, so that the notes there float above it. */
export function useComposerHeight(root: Readonly<Ref<HTMLElement | null>>, inCorner: Readonly<Ref<boolean>>): void {
  const window = document.documentElement.style;

  function mirror(): void {
    if (!inCorner.value) return;
    const height = root.value?.style.getPropertyValue(PROPERTY);
    if (height) window.setProperty(PROPERTY, height);
    else window.removeProperty(PROPERTY);
  }
  useMutationObserver(root, mirror, { attributeFilter: ["style"] });
  // First the pane that leaves, then the one that comes.
  watch(inCorner, (is) => is || window.removeProperty(PROPERTY));
  watch(inCorner, mirror, { flush: "post" });
  onBeforeUnmount(() => inCorner.value && window.removeProperty(PROPERTY));
}
