import { useElementSize } from "@vueuse/core";
import { onBeforeUnmount, type Ref, watch } from "vue";
import { useShellLayout } from "../../shell/base/shell-layout.ts";

/** Has the window's notes float above what the person writes in at the foot of a page. */
export function keepNotesAbove(foot: Readonly<Ref<HTMLElement | null>>): void {
  const { cornerHeight } = useShellLayout();
  const { height } = useElementSize(foot, undefined, { box: "border-box" });
  watch(height, (now) => {
    cornerHeight.value = `${now}px`;
  });
  onBeforeUnmount(() => {
    cornerHeight.value = "0px";
  });
}
