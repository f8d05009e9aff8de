/*
 * Sorts the device into phone, tablet or neither from its user agent, touch points and main
 * pointer, and keeps the answer in a ref that is worked out anew after each resize or turn.
 */
import { useEventListener } from "@vueuse/core";
import { onMounted, shallowReadonly, shallowRef } from "vue";

export type DeviceClass = {
  isPhone: boolean;
  isTablet: boolean;
  /** Keys are drawn on the screen: Enter is for new lines there. */
  isTouchKeyboardDevice: boolean;
};

type Device = {
  navigator: Pick<Navigator, "userAgent" | "maxTouchPoints"> & { userAgentData?: { mobile: boolean } };
  matchMedia(query: string): { matches: boolean };
};

const PHONE = /Android.*Mobile|iPhone|iPod|Windows Phone|Mobile/i;
const TABLET = /iPad|Tablet|PlayBook|Silk|Kindle|Nexus (?:7|9|10)|Android(?!.*Mobile)/i;

export function detectDeviceClass({ navigator, matchMedia }: Device): DeviceClass {
  const { userAgent, userAgentData, maxTouchPoints } = navigator;
  const isPhone = Boolean(userAgentData?.mobile) || PHONE.test(userAgent);
  // Catches touch devices whose user agent names no tablet; a laptop with a touchscreen stays out
  // as long as its main pointer is fine.
  const isTouched = maxTouchPoints > 1 && matchMedia("(pointer: coarse)").matches;
  const isTablet = TABLET.test(userAgent) || isTouched;
  return { isPhone, isTablet, isTouchKeyboardDevice: isPhone || isTablet };
}

/** The device under the window, followed as it is turned or docked. */
export function useDeviceClass() {
  // Nothing counts as touched before mounting, so readers get all false first.
  const device = shallowRef<DeviceClass>({ isPhone: false, isTablet: false, isTouchKeyboardDevice: false });
  const detect = () => {
    device.value = detectDeviceClass({ navigator, matchMedia: window.matchMedia.bind(window) });
  };
  onMounted(detect);
  useEventListener(window, ["resize", "orientationchange"], detect);
  return shallowReadonly(device);
}
