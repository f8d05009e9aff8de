import { refThrottled } from "@vueuse/core";
import { onScopeDispose, type Ref, readonly, ref, shallowRef, watch } from "vue";

const FAST_MS = 2_000;
const SLOW_MS = 10_000;

type SandboxSourceOptions<Source> = {
  /** What is shown until the first answer. */
  first: Source;
  read(options: { signal: AbortSignal }): Promise<Source>;
  /** What is shown when it could not be read. */
  failed(error: unknown): Source;
  /** Something is on its way, so that it is soon read again. */
  isStarting(source: Source): boolean;
  /** The person has it in view. */
  active: () => boolean;
  /** Grows when something may have changed. */
  version: Readonly<Ref<number>>;
};

/** Follows how a thread's sandbox stands for as long as the person looks, and not while an action of theirs runs. */
export function useSandboxSource<Source>(options: SandboxSourceOptions<Source>) {
  const { first, read, failed, isStarting, active, version } = options;
  const source = shallowRef(first);
  const acting = ref(false);
  let timer: ReturnType<typeof setTimeout> | undefined;
  let reading: AbortController | undefined;
  let isDue = false;
  let isOver = false;

  function halt(): void {
    clearTimeout(timer);
    reading?.abort();
    reading = undefined;
  }
  async function refresh(): Promise<void> {
    halt();
    if (!active() || acting.value || isOver) return;
    reading = new AbortController();
    const { signal } = reading;
    const answer = await read({ signal }).catch(failed);
    if (signal.aborted) return;
    reading = undefined;
    source.value = answer;
    timer = setTimeout(refresh, isDue || isStarting(answer) ? FAST_MS : SLOW_MS);
    isDue = false;
  }

  watch(active, refresh, { immediate: true });
  // A busy agent changes things faster than they can be read: what is being read is read to its end.
  watch(refThrottled(version, FAST_MS), () => {
    if (reading) isDue = true;
    else void refresh();
  });
  onScopeDispose(() => {
    isOver = true;
    halt();
  });

  return {
    source,
    acting: readonly(acting),
    refresh,
    /** Runs an action of the person, and ends once its outcome is shown. What was asked before it is out of date. */
    async act(action: () => Promise<void>): Promise<void> {
      halt();
      acting.value = true;
      try {
        await action();
      } finally {
        acting.value = false;
        await refresh();
      }
    },
  };
}
