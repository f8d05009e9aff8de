type VisiblePollerOptions<Result> = {
  /** Reads a few keys at once; a key that is missing in the answer stays as it is. */
  fetch(keys: string[]): Promise<ReadonlyMap<string, Result>>;
  apply(key: string, result: Result): void;
  visible(): boolean;
  intervalMs?: number;
  sliceSize?: number;
};

/** Reads things again and again for as long as they are registered and the page can be seen. */
export function createVisiblePoller<Result>({
  fetch,
  apply,
  visible,
  intervalMs = 15_000,
  sliceSize = 12,
}: VisiblePollerOptions<Result>) {
  /** Each registration is an object of its own: an answer for an earlier one of the same key is out of date. */
  const registrations = new Map<string, object>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let polling = false;

  function schedule(ms = intervalMs): void {
    if (timer === undefined && !polling && registrations.size > 0) timer = setTimeout(poll, ms);
  }

  function cancel(): void {
    clearTimeout(timer);
    timer = undefined;
  }

  async function poll(): Promise<void> {
    timer = undefined;
    polling = true;
    if (visible()) await readAll();
    polling = false;
    schedule();
  }

  async function readAll(): Promise<void> {
    const snapshot = [...registrations];
    const isCurrent = ([key, token]: [string, object]) => registrations.get(key) === token;
    for (let from = 0; from < snapshot.length; from += sliceSize) {
      const slice = snapshot.slice(from, from + sliceSize).filter(isCurrent);
      if (slice.length === 0) continue;
      try {
        const results = await fetch(slice.map(([key]) => key));
        for (const entry of slice.filter(isCurrent)) {
          const result = results.get(entry[0]);
          if (result !== undefined) apply(entry[0], result);
        }
      } catch {
        // The next round asks again.
      }
    }
  }

  return {
    /** `immediate` reads every key at once. */
    add(key: string, immediate = false): void {
      if (registrations.has(key)) return;
      registrations.set(key, {});
      if (immediate) cancel();
      schedule(immediate ? 0 : intervalMs);
    },
    delete(key: string): void {
      registrations.delete(key);
      if (registrations.size === 0) cancel();
    },
    clear(): void {
      registrations.clear();
      cancel();
    },
  };
}
