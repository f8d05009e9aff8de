/*
 * Turns a thread's selected runs into the messages that open a new run's context. Every run first
 * becomes a group of its prompt, answer, review findings and page feedback; a plan made from the
 * groups and the window then decides which are replayed. The older prompts that may be pinned are
 * looked up from the oldest replayed group, so the plan has to exist before the pins. Images and
 * retained reads are settled once across all runs, because the groups share one budget and one set
 * of reads.
 */
import type { ModelAttachment } from "#lib/agent-engines/history/attachment-text.ts";
import { renderContextHandoff } from "#lib/agent-engines/history/context-handoff.ts";
import {
  assembleThreadHistoryMessages,
  type HistoryMessage,
  planThreadHistoryMessages,
  type RunGroup,
  renderHistoryUserMessage,
  selectEmbeddableImages,
} from "#lib/agent-engines/history/history-messages.ts";
import { type HistoryWindow, resolveHistoryWindow } from "#lib/agent-engines/history/history-window.ts";
import {
  renderTranscriptAsAssistantText,
  renderTranscriptAsModelMessages,
} from "#lib/agent-engines/history/render-transcript.ts";
import { retainedHistoryReads } from "#lib/agent-engines/history/tool-replay.ts";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import type { HistoryContext, HistoryRun } from "./select-runs.ts";

const MAX_HISTORY_EMBEDDED_IMAGES = 6;
const MAX_PIN_CANDIDATES = 300;
/** Without it the next agent would take the prompt for an open request. */
const LEFT_UNDONE = "(Stopped or never started; do nothing for it unless asked again.)";

/** The person may ask about "the second one". */
const REVIEWED = "[Other agents reviewed this work. The person sees their findings in this order.]\n";

export type HistoryOptions = {
  visionCapable: boolean;
  context?: HistoryContext | undefined;
  window?: HistoryWindow;
};

/** What a new run is told of the thread's earlier ones. */
export function buildLocalHistory(prior: readonly HistoryRun[], options: HistoryOptions): HistoryMessage[] {
  const { context, window = resolveHistoryWindow() } = options;
  const groups = historyGroups(prior, options);
  const plan = planThreadHistoryMessages(groups, window);
  // Stays undefined when the plan replays nothing; every turn may then supply pins.
  const oldest = plan.oldestReplayedIndex === undefined ? undefined : groups[plan.oldestReplayedIndex];
  return assembleThreadHistoryMessages({
    groups,
    plan,
    handoff: context?.boundary && renderContextHandoff(context.boundary.id, context.boundary.handoff),
    summary: context?.seed?.text,
    pinCandidates: pinsBefore(oldest?.runId, context?.turns ?? []),
    annotation: context?.annotation,
  });
}

/** Each run as a group of messages, oldest first. */
export function historyGroups(
  prior: readonly HistoryRun[],
  { visionCapable, context }: Pick<HistoryOptions, "visionCapable" | "context">,
): RunGroup[] {
  // Only the run that began the fresh window is cut. The states keep the order of the runs, since
  // they are matched by index below.
  const states = prior.map((run) => {
    const { boundary } = context ?? {};
    return boundary?.runId === run.id
      ? sliceAtContextBoundary(run.transcript, boundary.batchToolCallIds)
      : run.transcript;
  });
  const attachmentsByRun = new Map<string, readonly ModelAttachment[]>();
  const rows: string[] = [];
  // Prompts that a run took in while it worked have ids of their own, so their files are listed
  // under those, right after the run's own.
  for (const run of prior)
    for (const { runId, attachments } of [
      { runId: run.id, attachments: run.attachments ?? [] },
      ...(run.injected ?? []),
    ]) {
      attachmentsByRun.set(runId, attachments);
      rows.push(runId);
    }
  const embeddedImages = selectEmbeddableImages({
    rows,
    attachmentsByRun,
    visionCapable,
    budget: MAX_HISTORY_EMBEDDED_IMAGES,
  });
  // Worked out from the cut states, so a read from before the boundary does not count as one that
  // is still in view.
  const retainedReads = retainedHistoryReads(states);

  return prior.map((run, index) => {
    const state = states[index]!;
    const options = { runId: run.id, retainedReads, injectedAttachments: attachmentsByRun, embeddedImages };
    const user = renderHistoryUserMessage({
      runId: run.id,
      prompt: run.prompt,
      attachments: run.attachments ?? [],
      embeddedImages,
    });
    const messages = renderTranscriptAsModelMessages(state, run.id, options);
    // The first that is not empty wins: the rendered transcript, the final answer, the commit
    // summary, the note for a run cut short. If all are empty, the run gets no assistant message.
    const text =
      messages.length > 0
        ? renderTranscriptAsAssistantText(state, options)
        : finalMessageOf(run) || run.commitSummary || (run.cutShort ? LEFT_UNDONE : "");
    // The model messages go along only when there are some; a fallback is text alone.
    const assistant: HistoryMessage[] = text
      ? [{ role: "assistant", text, runId: run.id, ...(messages.length > 0 && { messages }) }]
      : [];
    const review: HistoryMessage[] = run.reviewFindings
      ? [{ role: "assistant", text: REVIEWED + run.reviewFindings, runId: run.id }]
      : [];
    const feedback: HistoryMessage[] = run.pageFeedback
      ? [{ role: "user", text: run.pageFeedback, runId: run.id }]
      : [];
    return { runId: run.id, messages: [...(user ? [user] : []), ...assistant, ...review, ...feedback] };
  });
}

/** The answer with which a run ended; empty without one. */
export function finalMessageOf({ transcript }: Pick<HistoryRun, "transcript">): string {
  // Trimming turns an answer of mere whitespace into an empty one, so that the fallbacks above
  // apply.
  return transcript.result?.finalMessage?.trim() ?? "";
}

/**
 * Gathers what was asked before the oldest replayed run. With turns r0 to r69 and r10 the oldest
 * replayed, these are the prompts of r0 to r9. A run that is not among the turns gives -1, which
 * is raised to 0 and yields no pins.
 */
function pinsBefore(runId: string | undefined, turns: HistoryContext["turns"]) {
  const place = runId === undefined ? turns.length : turns.findIndex(({ id }) => id === runId);
  const asked = turns.slice(0, Math.max(0, place)).flatMap((turn) => turn.asked);
  // Beyond the limit the oldest candidates are dropped.
  return asked.slice(-MAX_PIN_CANDIDATES);
}

/** What came before a run began its fresh context window is in the window's notes. */
function sliceAtContextBoundary(state: TranscriptState, batchToolCallIds: readonly string[]): TranscriptState {
  // The calls may stand anywhere in the timeline; it is kept from the first of them on, that call
  // included. Without a match the state is returned whole.
  const start = state.timeline.findIndex(({ kind, id }) => kind === "tool" && batchToolCallIds.includes(id));
  return start < 0 ? state : { ...state, timeline: state.timeline.slice(start) };
}
