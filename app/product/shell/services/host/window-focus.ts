import { useEventListener, useIntervalFn } from "@vueuse/core";
import { type Ref, readonly, ref } from "vue";

const LOOK_MS = 1_000;

/** Whether the window has the focus, be it in the page itself or in a frame within it. */
export function useWindowFocus(): Readonly<Ref<boolean>> {
  const focused = ref(document.hasFocus());
  const look = () => {
    focused.value = document.hasFocus();
  };
  // The page hears that it lost the focus, but neither whether a frame of it has it now nor when that one loses it.
  const looking = useIntervalFn(look, LOOK_MS, { immediate: !focused.value });
  useEventListener(window, "blur", () => {
    setTimeout(look);
    looking.resume();
  });
  useEventListener(window, "focus", () => {
    looking.pause();
    focused.value = true;
  });
  return readonly(focused);
}
