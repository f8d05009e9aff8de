import { createSharedComposable, useIntervalFn, useNow } from "@vueuse/core";

/** The time from which ages are told. Everything in the window has the same, or one thread would have two ages. */
export const useAgeClock = createSharedComposable(() => useNow({ scheduler: (tick) => useIntervalFn(tick, 30_000) }));
