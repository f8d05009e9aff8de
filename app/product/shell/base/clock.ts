import { useIntervalFn } from "@vueuse/core";
import { type Ref, ref, watch } from "vue";

/** The time, renewed each second for as long as somebody needs it. */
export function useClock(isNeeded: () => boolean = () => true): Readonly<Ref<number>> {
  const now = ref(Date.now());
  const tick = () => {
    now.value = Date.now();
  };
  const ticking = useIntervalFn(tick, 1_000, { immediate: false });
  watch(
    isNeeded,
    (needed) => {
      tick();
      if (needed) ticking.resume();
      else ticking.pause();
    },
    { immediate: true },
  );
  return now;
}
