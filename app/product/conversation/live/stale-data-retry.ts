import { onScopeDispose, type Ref, readonly, ref, shallowReadonly, shallowRef } from "vue";

type StaleDataRetryOptions<Value> = {
  /** What is on screen now; without it the last good value counts. */
  current?(): Value | null;
  /** Whether a value is still the one to show under the key. */
  belongs(value: Value, key: string): boolean;
  /** Loads again, through `run`. */
  retry(): Promise<unknown>;
  onRecovered?(): void;
  /** Whether a failure may pass by itself. */
  isTransient?(error: unknown): boolean;
};

/** Data that may be out of date, as the page tells it. */
export type StaleSource = {
  /** Why the newest load failed, while older data is shown. */
  staleError: Readonly<Ref<unknown>>;
  /** When the data was read, in milliseconds since the epoch. */
  lastUpdatedAt: Readonly<Ref<number | null>>;
  retrying: Readonly<Ref<boolean>>;
  /** Nothing is tried again by itself any more. */
  retryExhausted: Readonly<Ref<boolean>>;
  retryNow(): Promise<void>;
};

const RETRY_DELAYS = [1_000, 2_000, 5_000, 10_000, 30_000];
const MAX_RETRIES = 10;

/** Keeps what is on screen while loading it again fails, and tries on. */
export function useStaleDataRetry<Value>(options: StaleDataRetryOptions<Value>) {
  const staleError = shallowRef<unknown>(null);
  const lastUpdatedAt = ref<number | null>(null);
  const retrying = ref(false);
  const retryExhausted = ref(false);
  let lastGood: { key: string; value: Value } | null = null;
  let calls = 0;
  let retries = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function reset(): void {
    clearTimeout(timer);
    retries = 0;
    retryExhausted.value = false;
    staleError.value = null;
  }
  onScopeDispose(() => clearTimeout(timer));

  async function retry(): Promise<void> {
    retrying.value = true;
    try {
      await options.retry();
    } catch {
      // `run` has told it.
    } finally {
      retrying.value = false;
    }
  }

  function schedule(): void {
    clearTimeout(timer);
    if (retries === MAX_RETRIES) {
      retryExhausted.value = true;
      return;
    }
    timer = setTimeout(
      () => {
        // Nobody looks: that the data is old does no harm yet.
        if (document.hidden) return schedule();
        retries++;
        void retry();
      },
      RETRY_DELAYS[Math.min(retries, RETRY_DELAYS.length - 1)],
    );
  }

  function fallbackFor(key: string): Value | null {
    const value = options.current ? options.current() : lastGood?.key === key ? lastGood.value : null;
    return value !== null && options.belongs(value, key) ? value : null;
  }

  return {
    /** Loads the value of the key. After a failure that may pass, that is the value shown before. */
    async run(key: string, load: () => Promise<Value>): Promise<Value> {
      const call = ++calls;
      try {
        const value = await load();
        if (call !== calls) return value;
        const hasRecovered = staleError.value !== null;
        reset();
        lastGood = { key, value };
        lastUpdatedAt.value = Date.now();
        if (hasRecovered) options.onRecovered?.();
        return value;
      } catch (error) {
        if (call !== calls) throw error;
        const fallback = fallbackFor(key);
        if (fallback === null || !(options.isTransient?.(error) ?? true)) {
          reset();
          throw error;
        }
        staleError.value = error;
        schedule();
        return fallback;
      }
    },
    staleError: shallowReadonly(staleError),
    lastUpdatedAt: readonly(lastUpdatedAt),
    retrying: readonly(retrying),
    retryExhausted: readonly(retryExhausted),
    /** Tries at once, and from then on as often as after a first failure. */
    retryNow(): Promise<void> {
      clearTimeout(timer);
      retries = 0;
      retryExhausted.value = false;
      return retry();
    },
    reset,
  };
}
