import type { ThreadStreamItem } from "#ipc/streams.ts";
import { EPHEMERAL_EVENT_KINDS } from "#shared/events/tarn-event.ts";
import { ItemBuffer } from "./item-buffer.ts";
import type { RunBus } from "./run-bus.ts";

/** The most items that wait for the reader. */
const DEFAULT_MAX_BUFFERED = 512;

export type ThreadRuns = {
  bus: Pick<RunBus, "subscribe">;
  /** Each of these says that another run may have become live. */
  wakeUps: AsyncIterable<unknown>;
  listLiveRuns(): string[];
  /** The runs that the reader knows in part, with the number of the last event it has. */
  cursors: ReadonlyMap<string, number>;
  signal: AbortSignal;
  maxBuffered?: number | undefined;
};

/** Follows the live runs of a thread side by side, and brings the runs that the reader knows in part to their end. */
export async function* streamThreadRuns({
  bus,
  wakeUps,
  listLiveRuns,
  cursors,
  signal,
  maxBuffered = DEFAULT_MAX_BUFFERED,
}: ThreadRuns): AsyncGenerator<ThreadStreamItem, void, undefined> {
  const items = new ItemBuffer<ThreadStreamItem>(maxBuffered, signal);
  const taken = new Set<string>();
  const positions = new Map(cursors);

  async function follow(runId: string): Promise<void> {
    if (taken.has(runId)) return;
    taken.add(runId);
    const fromSeq = positions.get(runId) ?? 0;
    try {
      await items.push({ type: "open", runId, fromSeq });
      for await (const { seq, ts: _, ...event } of bus.subscribe(runId, fromSeq, signal)) {
        await items.push({ type: "event", runId, seq, event });
        // A live event repeats the number of the newest stored one, which the reader may not have yet.
        if (!EPHEMERAL_EVENT_KINDS.has(event.kind)) positions.set(runId, seq);
      }
      await items.push({ type: "done", runId });
    } catch (error) {
      taken.delete(runId);
      await items.push({ type: "failed", runId, message: error instanceof Error ? error.message : String(error) });
    }
  }

  function followLiveRuns(): void {
    for (const runId of listLiveRuns()) void follow(runId);
  }

  async function heedWakeUps(): Promise<void> {
    for await (const _ of wakeUps) {
      if (signal.aborted) return;
      followLiveRuns();
    }
  }

  heedWakeUps().catch((error: unknown) => items.fail(error));
  followLiveRuns();
  for (const runId of cursors.keys()) void follow(runId);
  yield* items;
}
