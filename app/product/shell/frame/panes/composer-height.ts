import { useMutationObserver } from "@vueuse/core";
import { onBeforeUnmount, type Ref, watch } from "vue";
import type { AppChrome } from "../../base/app-chrome.ts";

/** Tells the window how high the composer in its corner is, so that the notes there float above it. */
export function useComposerHeight(
  root: Readonly<Ref<HTMLElement | null>>,
  inCorner: Readonly<Ref<boolean>>,
  { cornerHeight }: Pick<AppChrome, "cornerHeight">,
): void {
  const leave = () => {
    cornerHeight.value = "0px";
  };
  function mirror(): void {
    if (inCorner.value) cornerHeight.value = root.value?.style.getPropertyValue("--composer-h") || "0px";
  }
  useMutationObserver(root, mirror, { attributeFilter: ["style"] });
  // First the pane that leaves, then the one that comes.
  watch(inCorner, (is) => is || leave());
  watch(inCorner, mirror, { flush: "post" });
  onBeforeUnmount(() => inCorner.value && leave());
}
