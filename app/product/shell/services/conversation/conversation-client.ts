import { computed, type MaybeRefOrGetter, type Ref, shallowReactive, toValue } from "vue";
import type { ConversationLoadReply } from "#ipc/conversation.ts";
import type { OperationName, OperationRequest } from "#ipc/operations.ts";
import type { RunAnswer } from "#ipc/runs.ts";
import type { LocalThreadStreamItem, RunTranscriptProbe, StreamItem, StreamSpec } from "#ipc/streams.ts";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import type { ThreadModeSetting } from "#shared/product/thread-vocabulary.ts";
import { callOperation, OperationFailure } from "../../base/call-operation.ts";
import { openLiveStream } from "../../base/connection/live-stream.ts";
import { type Availability, READY } from "../../base/status/availability.ts";
import { failureMessage } from "../../base/status/failure-message.ts";
import type { Readiness } from "../readiness/readiness.ts";
import { type RunRequest, type SubmissionOptions, Submissions } from "./submission.ts";

export type ConversationOptions = SubmissionOptions & {
  readiness: Pick<Readiness, "submit" | "submitInFolder" | "lookAgain">;
  /** The availability of the model that a selection names, if it names one. */
  modelAvailability(selection: ModelSelection): Availability | null;
};

/** How far the page has applied a run's events; null or 0 reads the run from its beginning. */
export type RunCursor = { runId: string; fromSeq: number | null };

/** A step of the thread's live stream. A `reset` begins a new generation of its run. */
export type ThreadFeedItem = LocalThreadStreamItem & { generation: number };

type CallOptions = { signal?: AbortSignal | undefined };

const MAX_TRANSCRIPTS = 200;

export type ConversationClient = ReturnType<typeof openConversation>;

/** Everything that a page asks of the controller about one thread, until it disposes of the client. */
export function openConversation(options: ConversationOptions, threadId: string) {
  const { bridge, readiness, modelAvailability } = options;
  const life = new AbortController();
  const submissions = new Submissions(options, threadId);
  const generations = new Map<string, number>();
  const submitting = shallowReactive(new Set<string>());
  const cancelling = shallowReactive(new Set<string>());
  const answering = shallowReactive(new Set<string>());

  const linked = (signal?: AbortSignal) => (signal ? AbortSignal.any([life.signal, signal]) : life.signal);

  function call<Name extends OperationName>(operation: Name, request: OperationRequest<Name>, caller?: AbortSignal) {
    return callOperation(bridge, operation, request, { signal: linked(caller) });
  }

  async function* read<Spec extends StreamSpec>(spec: Spec, caller: AbortSignal) {
    const signal = linked(caller);
    try {
      yield* openLiveStream(bridge, spec, signal);
    } catch (error) {
      if (!signal.aborted) throw error;
    }
  }

  function numbered(item: LocalThreadStreamItem): ThreadFeedItem {
    const generation = (generations.get(item.runId) ?? 0) + (item.type === "reset" ? 1 : 0);
    generations.set(item.runId, generation);
    return { ...item, generation };
  }

  const feed = {
    /** The thread and its runs; a failure is an answer too. */
    async load({ signal }: CallOptions = {}): Promise<ConversationLoadReply> {
      try {
        return await call("conversation.load", { threadId }, signal);
      } catch (error) {
        const kind = error instanceof OperationFailure && error.code !== "unavailable" ? "network" : "error";
        return { ok: false, error: { kind, message: failureMessage(error, "Could not load this thread.") } };
      }
    },

    /** How the transcript of each run is to be read. */
    async transcripts(runIds: readonly string[], { signal }: CallOptions = {}) {
      const wanted = [...new Set(runIds)];
      const probes: Record<string, RunTranscriptProbe> = {};
      for (let from = 0; from < wanted.length; from += MAX_TRANSCRIPTS) {
        const batch = wanted.slice(from, from + MAX_TRANSCRIPTS);
        Object.assign(probes, await call("conversation.transcripts", { threadId, runIds: batch }, signal));
      }
      return probes;
    },

    /** The events of the thread's runs as they come. */
    async *stream(cursors: readonly RunCursor[], signal: AbortSignal): AsyncGenerator<ThreadFeedItem, void, undefined> {
      const applied = cursors.filter(({ fromSeq }) => fromSeq);
      for await (const item of read({ kind: "thread", threadId, cursors: applied }, signal)) yield numbered(item);
    },
    activity: (signal: AbortSignal): AsyncGenerator<StreamItem<"threadActivity">, void, undefined> =>
      read({ kind: "threadActivity", threadId }, signal),
    /** One run from its beginning to its end. */
    replay: (runId: string, signal: AbortSignal): AsyncGenerator<StreamItem<"replay">, void, undefined> =>
      read({ kind: "replay", runId }, signal),

    toolResultAvailability: (): Readonly<Ref<Availability>> => computed(() => READY),
    toolResult: (runId: string, toolCallId: string, { signal }: CallOptions = {}) =>
      call("conversation.toolResult", { runId, toolCallId }, signal),
  };

  const runs = {
    submit: (request: RunRequest, { signal }: CallOptions = {}) =>
      during(submitting, request.runId, () => submissions.submit(request, linked(signal))),
    cancel: (runId: string) => during(cancelling, runId, () => call("runs.cancel", { runId })),
    /** Sends what the system itself had asked the thread for again. */
    repeat: (runId: string) => call("runs.repeat", { runId }),
    answer: (runId: string, answer: RunAnswer) =>
      during(answering, `${runId}:${answer.token}`, () => call("runs.answer", { runId, answer })),
    attachmentContent: (runId: string, attachmentId: string, signal?: AbortSignal) =>
      call("runs.attachment", { runId, attachmentId }, signal),
    setMode: (mode: ThreadModeSetting) => call("runs.setMode", { threadId, mode }),
    /** Has looked at anew what keeps prompts from running, which may be mended. */
    lookAgain: () => readiness.lookAgain(),

    /** Whether an action can be taken now; one that is already under way holds itself back. */
    availability: {
      submit: (draft: MaybeRefOrGetter<{ modelSelection: ModelSelection; inFolder?: boolean }>) =>
        computed((): Availability => {
          if (submitting.size > 0) return { state: "loading", message: "Your prompt is still sending." };
          const { modelSelection, inFolder } = toValue(draft);
          const prompts = inFolder ? readiness.submitInFolder.value : readiness.submit.value;
          return prompts.state === "ready" ? (modelAvailability(modelSelection) ?? READY) : prompts;
        }),
      cancel: (runId: string) =>
        computed(
          (): Availability => (cancelling.has(runId) ? { state: "loading", message: "Stopping the run." } : READY),
        ),
      answer: (runId: string, token: string) =>
        computed(
          (): Availability =>
            answering.has(`${runId}:${token}`) ? { state: "loading", message: "Sending your answer." } : READY,
        ),
    },
  };

  return {
    threadId,
    feed,
    runs,
    /** Ends every call and stream that still runs. */
    dispose(): void {
      life.abort();
      for (const underWay of [submitting, cancelling, answering]) underWay.clear();
    },
  };
}

async function during<Value>(underWay: Set<string>, key: string, action: () => Promise<Value>): Promise<Value> {
  // It is on its way before the page draws that.
  const answer = action();
  underWay.add(key);
  try {
    return await answer;
  } finally {
    underWay.delete(key);
  }
}
