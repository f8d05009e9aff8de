import { useEventListener } from "@vueuse/core";
import { computed, type Ref } from "vue";
import { useDeviceClass } from "./device-class.ts";
import type { PromptInputContext } from "./prompt-input-context.ts";

/** What a phone's keyboard takes of the window at least, in pixels. */
const KEYBOARD_MIN = 100;

/** Whether the person writes on a phone. A keyboard that they put away is no longer wanted. */
export function usePhoneKeyboard({ keyboardEnabled, setKeyboardEnabled }: PromptInputContext): Readonly<Ref<boolean>> {
  const device = useDeviceClass();
  const isWanted = computed(() => device.value.isPhone && keyboardEnabled.value);
  let wasShown = false;

  function follow(): void {
    const inset = window.innerHeight - (window.visualViewport?.height ?? window.innerHeight);
    const isShown = inset > KEYBOARD_MIN;
    if (isWanted.value && wasShown && !isShown) setKeyboardEnabled(false);
    wasShown = isWanted.value && isShown;
  }
  useEventListener(window.visualViewport, "resize", follow);
  useEventListener(window, "resize", follow);
  return isWanted;
}
