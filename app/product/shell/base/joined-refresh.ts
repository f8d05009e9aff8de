/**
 * Runs one refresh at a time. The calls that come while one runs share the next: what runs already may have read before
 * the change that they are about.
 */
export function joinRefreshes(refresh: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | null = null;
  let next: Promise<void> | null = null;

  function start(): Promise<void> {
    running = refresh().finally(() => {
      running = null;
    });
    return running;
  }

  function startNext(): Promise<void> {
    next = null;
    return start();
  }

  return () => {
    if (!running) return start();
    // Only those who wait for the one that runs hear of its failure.
    next ??= running.then(startNext, startNext);
    return next;
  };
}
