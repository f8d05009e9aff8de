import { useResizeObserver } from "@vueuse/core";
import { onScopeDispose, type Ref, readonly, ref, watch } from "vue";

type RevealGateOptions = {
  /** The thread is known. */
  loaded: Readonly<Ref<boolean>>;
  hasRuns: Readonly<Ref<boolean>>;
  /** What is to be seen at first is here. */
  ready: Readonly<Ref<boolean>>;
  content: Readonly<Ref<HTMLElement | null>>;
};

const QUIET = 300;
const MAX_WAIT = 1_500;
const SAFETY = 4_000;

/** Says when a thread that is opened can be shown: once its layout has settled, so that it does not jump under the eye. */
export function useRevealGate({ loaded, hasRuns, ready, content }: RevealGateOptions): Readonly<Ref<boolean>> {
  const revealed = ref(false);
  const timers: Partial<Record<"safety" | "wait" | "quiet", ReturnType<typeof setTimeout>>> = {};
  function reveal(): void {
    revealed.value = true;
    for (const timer of Object.values(timers)) clearTimeout(timer);
    stop();
  }
  const quieten = () => {
    clearTimeout(timers.quiet);
    timers.quiet = setTimeout(reveal, QUIET);
  };
  const { stop: stopObserving } = useResizeObserver(content, () => {
    if (!revealed.value && timers.quiet !== undefined) quieten();
  });
  const stopWatching = watch(
    [loaded, hasRuns, ready, content],
    ([isLoaded, runs, isReady, element]) => {
      timers.safety ??= setTimeout(reveal, SAFETY);
      if (!isLoaded) return;
      if (!runs) return reveal();
      timers.wait ??= setTimeout(reveal, MAX_WAIT);
      if (isReady && element && timers.quiet === undefined) quieten();
    },
    { immediate: true, flush: "post" },
  );
  function stop(): void {
    stopObserving();
    // The watcher may be in the midst of its first call.
    queueMicrotask(() => stopWatching());
  }
  onScopeDispose(reveal);
  return readonly(revealed);
}
