/** Why a page looks again at what it shows: the person came back to it, or time went by. */
export type SyncReason = "resume" | "interval";

type SyncTriggerOptions = {
  /** Its failure is ignored. */
  sync(reason: SyncReason): Promise<unknown>;
  isVisible(): boolean;
  document: EventTarget;
  window: EventTarget;
  intervalMs?: number;
};

/** Syncs a page when the person comes back to it, and now and then; never twice at once. Answers the stop. */
export function startSyncTriggers({
  sync,
  isVisible,
  document,
  window,
  intervalMs = 60_000,
}: SyncTriggerOptions): () => void {
  const life = new AbortController();
  const { signal } = life;
  let syncing = false;
  /** Whatever comes during a sync is one more sync after it. */
  let waiting: SyncReason | null = null;

  async function trigger(reason: SyncReason): Promise<void> {
    if (signal.aborted || !isVisible()) return;
    if (syncing) {
      if (reason === "resume" || !waiting) waiting = reason;
      return;
    }
    syncing = true;
    for (let next: SyncReason | null = reason; next; next = isVisible() ? waiting : null) {
      waiting = null;
      await sync(next).catch(() => {});
    }
    waiting = null;
    syncing = false;
  }

  const resume = () => void trigger("resume");
  document.addEventListener("visibilitychange", resume, { signal });
  for (const event of ["focus", "pageshow"]) window.addEventListener(event, resume, { signal });
  const timer = setInterval(() => void trigger("interval"), intervalMs);
  signal.addEventListener("abort", () => {
    waiting = null;
    clearInterval(timer);
  });
  return () => life.abort();
}
