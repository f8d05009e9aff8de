/** A small part of the 1 MiB that the controller sends ahead of what is acknowledged. */
const ACKNOWLEDGE_BYTES = 128 * 1024;
const ACKNOWLEDGE_DELAY_MS = 50;
/** More than the controller sends unacknowledged, so a view that comes late misses nothing. */
const MAX_EARLY_BYTES = 2 * 1024 * 1024;

/** Takes a chunk of output; a promise tells when it was drawn. */
export type OutputListener = (chunk: Uint8Array) => unknown;

/** Hands output to its listeners and acknowledges it once they have drawn it, so that a slow view slows the shell. */
export function createTerminalOutput(acknowledge: (bytes: number) => void) {
  const listeners = new Set<OutputListener>();
  let early: Uint8Array[] = [];
  let earlyBytes = 0;
  let drawnBytes = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let stopped = false;

  function flush(): void {
    clearTimeout(timer);
    timer = undefined;
    const bytes = drawnBytes;
    drawnBytes = 0;
    if (bytes > 0) acknowledge(bytes);
  }

  async function deliver(chunk: Uint8Array, receivers: OutputListener[]): Promise<void> {
    await Promise.allSettled(receivers.map(async (listener) => listener(chunk)));
    if (stopped) return;
    drawnBytes += chunk.length;
    if (drawnBytes >= ACKNOWLEDGE_BYTES) flush();
    else timer ??= setTimeout(flush, ACKNOWLEDGE_DELAY_MS);
  }

  return {
    push(chunk: Uint8Array): void {
      if (listeners.size > 0) void deliver(chunk, [...listeners]);
      else if (earlyBytes + chunk.length <= MAX_EARLY_BYTES) {
        early.push(chunk);
        earlyBytes += chunk.length;
      }
    },
    /** The first listener also gets what came before it. */
    listen(listener: OutputListener): () => void {
      listeners.add(listener);
      const missed = early;
      early = [];
      earlyBytes = 0;
      for (const chunk of missed) void deliver(chunk, [listener]);
      return () => listeners.delete(listener);
    },
    stopAcknowledging(): void {
      stopped = true;
      clearTimeout(timer);
    },
    dropListeners: () => listeners.clear(),
  };
}
