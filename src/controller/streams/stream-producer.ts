/*
 * Turns a stream's spec into the async iterable that serveStream relays. Threads are followed
 * through streamThreadRuns, replays read one run from the bus, and the other two kinds pass on
 * ticks of the activity hub. The generators check that their thread or run exists when first
 * pulled, so a refusal surfaces as a ProducerError during iteration.
 */
import type { RunStatus } from "#ipc/runs.ts";
import type { ActivityTick, ReplayEntry, StreamSpec, ThreadStreamItem } from "#ipc/streams.ts";
import { EPHEMERAL_EVENT_KINDS } from "#shared/events/tarn-event.ts";
import { isAtWork } from "#shared/product/run-status.ts";
import type { ActivityHub } from "./activity-hub.ts";
import type { RunBus } from "./run-bus.ts";
import type { StreamProducer } from "./stream-host.ts";
import { ProducerError } from "./stream-host.ts";
import { streamThreadRuns } from "./thread-stream.ts";

export type StreamSources = {
  bus: RunBus;
  activity: ActivityHub;
  runs: {
    threadExists(threadId: string): boolean;
    /** Every run of the thread, also those under its own turns. */
    runsForThread(threadId: string): { id: string; status: RunStatus }[];
    run(runId: string): { threadId: string; status: RunStatus } | null;
  };
  /**
   * Left undefined, the default of streamThreadRuns holds.
   */
  maxBuffered?: number;
};

type Spec<Kind extends StreamSpec["kind"]> = Extract<StreamSpec, { kind: Kind }>;

/** Makes every kind of stream but a terminal's, whose session makes its own. */
export function createStreamProducer({
  bus,
  activity,
  runs,
  maxBuffered,
}: StreamSources): StreamProducer<Exclude<StreamSpec, { kind: "terminal" }>> {
  function assertThread(threadId: string): void {
    if (!runs.threadExists(threadId)) throw new ProducerError("not-found", "Thread not found.");
  }

  async function* thread({ threadId, cursors }: Spec<"thread">, signal: AbortSignal): AsyncGenerator<ThreadStreamItem> {
    assertThread(threadId);
    // Drops cursors of other threads' runs, and those without a number: such a run is read from
    // its start if it is live, and else not at all. A cursor of 0 is kept, so even an ended run is
    // then sent whole.
    const known = cursors.flatMap(({ runId, fromSeq }): [string, number][] =>
      fromSeq !== null && runs.run(runId)?.threadId === threadId ? [[runId, fromSeq]] : [],
    );
    // Ticks of other kinds do not cause the runs to be listed again.
    const changes = activity.subscribe((tick) => tick.kind === "change" && tick.threadId === threadId, signal);
    try {
      yield* streamThreadRuns({
        bus,
        wakeUps: changes,
        // Asked anew at each wake-up. Runs already taken up may be listed again, as
        // streamThreadRuns skips them.
        listLiveRuns: () =>
          runs
            .runsForThread(threadId)
            .filter(({ status }) => isAtWork(status))
            .map(({ id }) => id),
        cursors: new Map(known),
        signal,
        maxBuffered,
      });
    } finally {
      // Reached also when the reader leaves early or the listing fails, so the subscription does
      // not outlive the stream.
      changes.close();
    }
  }

  async function* threadActivity(
    { threadId }: Spec<"threadActivity">,
    signal: AbortSignal,
  ): AsyncGenerator<ActivityTick> {
    assertThread(threadId);
    yield* activity.subscribe((tick) => tick.threadId === threadId, signal);
  }

  async function* replay({ runId }: Spec<"replay">, signal: AbortSignal): AsyncGenerator<ReplayEntry> {
    if (!runs.run(runId)) throw new ProducerError("not-found", "Run not found.");
    // Starts from 0, so stored events come before the live ones. A live event repeats the number
    // of the newest stored one, which would look like a duplicate; it gets null instead.
    for await (const { seq, ts: _, ...event } of bus.subscribe(runId, 0, signal)) {
      yield { event, seq: EPHEMERAL_EVENT_KINDS.has(event.kind) ? null : seq };
    }
  }

  return (spec, signal) => {
    switch (spec.kind) {
      case "thread":
        return thread(spec, signal);
      case "threadActivity":
        return threadActivity(spec, signal);
      case "directory":
        return activity.subscribe(() => true, signal);
      case "replay":
        return replay(spec, signal);
    }
  };
}
