import type { ToolInvocation, TranscriptState } from "#shared/events/transcript-state.ts";
import { toolPrimaryArgument } from "../tools/tool-headline.ts";
import { toolSummaryLine } from "../tools/tool-summaries.ts";
import { backgroundWaitNotice } from "../workers/background-wait.ts";
import { buildThreadWorkers } from "../workers/thread-workers.ts";

/** What a run is busy with, in a few words. */
export type RunningLine = {
  /** Names the work, so that its words may change in place. */
  key: string;
  text: string;
  note?: string | undefined;
  /** What it runs, as it is written. */
  command?: string | undefined;
  /** The last lines that it has written. */
  output?: string | undefined;
  /** Only between two things worth telling. */
  isTransient?: boolean;
  /** When it is tried again, in milliseconds since the epoch. */
  retryAt?: number;
};

const LABELS: Record<string, string> = {
  "awaiting model response": "Waiting for the model",
  thinking: "Thinking",
};

const SHOWN_LINES = 3;

function lastLinesOf({ partialOutput }: ToolInvocation): string | undefined {
  if (!partialOutput) return undefined;
  const lines = (partialOutput.stdout + partialOutput.stderr).trimEnd().split(/\r?\n/);
  return lines.slice(-SHOWN_LINES).join("\n") || undefined;
}

export function runningLine(state: TranscriptState | undefined): RunningLine {
  if (!state) return { key: "preparing", text: "Preparing" };
  const { rateLimit, summarizing, statusLabel, statusNote, tools, setupSteps, parts, timeline, waitingOnWorkers } =
    state;
  if (rateLimit) {
    // A busy provider, one that failed, or a connection that broke: the note tells which.
    return { key: "rate-limit", text: "No answer yet", note: rateLimit.message, retryAt: rateLimit.retryAt };
  }
  if (summarizing) return { key: "summarizing", text: "Summarizing the conversation" };
  // The calls that started them are still open.
  if (waitingOnWorkers.length > 0) {
    const notice = backgroundWaitNotice(state, buildThreadWorkers(state, { runId: "", runEnded: false }));
    if (notice) return { key: "workers", text: notice.label, note: notice.names };
  }
  const running = [...tools.values()].findLast(({ result, call }) => result === null && !call.parentCallId);
  if (running) {
    const { call } = running;
    const command = call.name === "Bash" ? (toolPrimaryArgument(call) ?? undefined) : undefined;
    return { key: `tool:${call.id}`, text: toolSummaryLine(call, true), command, output: lastLinesOf(running) };
  }
  const last = timeline.at(-1);
  const part = last?.kind === "part" ? parts.findLast(({ id }) => id === last.id) : undefined;
  if (part && part.type !== "question-answered" && !part.final) {
    return part.type === "text" ? { key: "writing", text: "Writing" } : { key: "thinking", text: "Thinking" };
  }
  if (statusLabel) {
    const text = LABELS[statusLabel] ?? statusLabel.charAt(0).toUpperCase() + statusLabel.slice(1);
    const isTransient = statusLabel in LABELS;
    return { key: `status:${statusLabel}`, text, isTransient, ...(!isTransient && { note: statusNote ?? undefined }) };
  }
  const step = setupSteps.findLast(({ status }) => status === "running");
  if (step) return { key: `setup:${step.id}`, text: step.label, note: step.note ?? undefined };
  return { key: "working", text: "Working", isTransient: true };
}
