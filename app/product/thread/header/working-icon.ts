/*
 * Builds one SVG data URL per width when the module loads, then steps through them on a timer
 * while the given flag is true. The head receives a getter over the flag and the frame number,
 * which gives null as soon as work stops.
 */
import { useIntervalFn } from "@vueuse/core";
import { computed, type MaybeRefOrGetter, ref, toValue, watch } from "vue";
import type { PageHead } from "../../shell/base/pane-context.ts";

const FRAME_MS = 180;
const COLOUR = "#1c4f63";
/** The sign turns: each frame is as wide as the sign then seems. */
const WIDTHS = [1.06, 0.92, 0.78, 0.92];

const FRAMES = WIDTHS.map((width) => {
  const shores = '<path d="M32 80h86v128C66 202 32 152 32 80Z"/><path d="M138 80h86c0 72-34 122-86 128Z"/>';
  // The transforms apply from right to left, so the sign narrows about x = 128: at 0.78 its left
  // edge moves from 32 to 128 - 96 * 0.78 = 53.12.
  const turned = `translate(128 0) scale(${width} 1) translate(-128 0)`;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 256 256" fill="${COLOUR}"><g transform="${turned}">${shores}</g></svg>`;
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
});

/** Lets the window's icon move while the thread works. */
export function useWorkingIcon(working: MaybeRefOrGetter<boolean>, head: Pick<PageHead, "favicon">): void {
  const frame = ref(0);
  const { pause, resume } = useIntervalFn(
    () => {
      frame.value = (frame.value + 1) % FRAMES.length;
    },
    FRAME_MS,
    { immediate: false },
  );
  const isWorking = computed(() => toValue(working));
  watch(
    isWorking,
    (works) => {
      frame.value = 0;
      if (works) resume();
      else pause();
    },
    { immediate: true },
  );
  head.favicon(() => (isWorking.value ? FRAMES[frame.value]! : null));
}
