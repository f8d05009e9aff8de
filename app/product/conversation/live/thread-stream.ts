import { shallowRef } from "vue";
import { project } from "#shared/events/reducer.ts";
import { type TarnEvent, TRANSIENT_EVENT_KINDS } from "#shared/events/tarn-event.ts";
import { INITIAL_STATE } from "#shared/events/transcript-state.ts";
import type { ConversationClient, ThreadFeedItem } from "../../shell/services/conversation/conversation-client.ts";
import type { ChatStore } from "../store/chat.ts";
import { LiveReader } from "./live-reader.ts";

type ThreadStreamOptions = {
  feed: Pick<ConversationClient["feed"], "stream">;
  chat: ChatStore;
  /** The thread's runs. */
  runIds(): readonly string[];
  /** The events of a run begin to come. */
  onOpen?(runId: string): void;
  /** A run has ended, and its whole transcript is here. */
  onDone?(runId: string): void;
  /** An agent asks something of the window, which no transcript keeps. */
  onTransient?(runId: string, event: TarnEvent): void;
};

/** A run that is read again from its beginning. What the window shows of it stays until the new reading is as far. */
type Rereading = { until: number; events: TarnEvent[] };

export type ThreadStream = ReturnType<typeof createThreadStream>;

/** Brings what the thread's runs do into the window's transcripts. It goes on where it was stopped. */
export function createThreadStream({ feed, chat, runIds, onOpen, onDone, onTransient }: ThreadStreamOptions) {
  const rereadings = new Map<string, Rereading>();
  /** The runs whose events come, or are asked for, on the open stream. */
  const followed = new Set<string>();
  const failure = shallowRef<unknown>(null);
  let isWanted = false;

  const reader = new LiveReader<ThreadFeedItem>({
    open(signal) {
      const cursors = runIds()
        .filter((runId) => !rereadings.has(runId) && !chat.isAhead(runId) && !chat.hasHydratedTerminal(runId))
        .map((runId) => ({ runId, fromSeq: chat.lastSeq.get(runId) ?? 0 }))
        .filter(({ fromSeq }) => fromSeq > 0);
      followed.clear();
      for (const { runId } of cursors) followed.add(runId);
      return feed.stream(cursors, signal);
    },
    onItem: take,
    onFailure(error) {
      followed.clear();
      failure.value = error;
    },
  });

  function take(item: ThreadFeedItem): void {
    const { runId } = item;
    failure.value = null;
    switch (item.type) {
      case "open":
        followed.add(runId);
        if (item.fromSeq === 0) begin(runId);
        return onOpen?.(runId);
      case "event":
        if (TRANSIENT_EVENT_KINDS.has(item.event.kind)) onTransient?.(runId, item.event);
        return takeEvent(runId, item.event, item.seq);
      case "done":
        endRereading(runId);
        followed.delete(runId);
        chat.markHydratedTerminal(runId);
        return onDone?.(runId);
      case "reset":
        rereadings.delete(runId);
        return chat.reset(runId);
      case "failed":
        // A live run is taken up again by itself.
        followed.delete(runId);
        return;
      case "compacted":
        // What the window holds is more than is stored, and the rest follows it.
        return;
    }
  }

  function begin(runId: string): void {
    const until = chat.lastSeq.get(runId) ?? 0;
    if (until > 0) {
      rereadings.set(runId, { until, events: [] });
      return;
    }
    rereadings.delete(runId);
    chat.hydrate(runId, INITIAL_STATE);
  }

  function takeEvent(runId: string, event: TarnEvent, seq: number | null): void {
    // What is only for live readers bears a number that may be far ahead, and it never comes again.
    const position = seq === null || TRANSIENT_EVENT_KINDS.has(event.kind) ? undefined : seq;
    const rereading = rereadings.get(runId);
    if (!rereading) return chat.apply(runId, event, position);
    rereading.events.push(event);
    if (position === undefined || position < rereading.until) return;
    const read = project(rereading.events);
    // The answer is on its way, and the question must not come back meanwhile.
    if (read.pendingQuestion && chat.hasAnswered(read.pendingQuestion.token)) return;
    rereadings.delete(runId);
    chat.hydrate(runId, read, position);
  }

  /** The run has ended, and what was read of it is all there is. */
  function endRereading(runId: string): void {
    const rereading = rereadings.get(runId);
    if (rereading) chat.hydrate(runId, project(rereading.events));
    rereadings.delete(runId);
  }

  return {
    /** Opens the stream unless it is open. */
    connect(): void {
      isWanted = true;
      reader.start();
    },
    disconnect(): void {
      isWanted = false;
      reader.stop();
      followed.clear();
    },
    /** Reads a run again from its beginning, when the window changed its transcript ahead of the run. */
    restreamRun(runId: string): void {
      chat.setAhead(runId, true);
      if (isWanted) reader.restart();
    },
    /** Whether the run's events come from here. */
    follows: (runId: string): boolean => followed.has(runId),
    /** Why nothing comes any more, until `connect` is called again. */
    failure,
  };
}
