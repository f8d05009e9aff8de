import type { ToolInvocation } from "#shared/events/transcript-state.ts";
import type { ThreadWorker } from "../transcript/workers/thread-workers.ts";

export type WorkerTranscriptItem =
  { key: string; kind: "text" | "reasoning"; text: string } | { key: string; kind: "tool"; invocation: ToolInvocation };

/** What a worker wrote and did, in its order. */
export function workerTranscriptItems({
  timeline,
  calls,
}: Pick<ThreadWorker, "timeline" | "calls">): WorkerTranscriptItem[] {
  const open = new Map(calls.map((invocation) => [invocation.call.id, invocation]));
  const tool = (invocation: ToolInvocation): WorkerTranscriptItem => {
    open.delete(invocation.call.id);
    return { key: `tool:${invocation.call.id}`, kind: "tool", invocation };
  };
  const told = timeline.flatMap((entry): WorkerTranscriptItem[] => {
    if (entry.kind === "tool") {
      const invocation = open.get(entry.id);
      return invocation ? [tool(invocation)] : [];
    }
    const { kind, partId, text } = entry;
    return text.trim() ? [{ key: `${kind}:${partId}`, kind, text }] : [];
  });
  return [...told, ...[...open.values()].map(tool)];
}

/** Where the lead finds what an investigation rests on, which is no place that the person can open. */
const NOTE_FOR_LEAD = /\[Everything that the sub-agent's tools gave is in [^\n]*\]\s*$/;

/** What a worker's report says beyond its last words, which mostly begin it and stand in the transcript already. */
export function untoldReport(items: readonly WorkerTranscriptItem[], report: string | null): string {
  const whole = report?.replace(NOTE_FOR_LEAD, "").trim() ?? "";
  const last = items.at(-1);
  const said = last?.kind === "text" ? last.text.trim() : "";
  return `${whole}\n\n`.startsWith(`${said}\n\n`) ? whole.slice(said.length).trim() : whole;
}
