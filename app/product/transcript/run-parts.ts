import type { TranscriptState } from "#shared/events/transcript-state.ts";

/** A piece of a run's answer, or something that the person said meanwhile. */
export type RunPart =
  | { kind: "answer"; id: string; paragraphs: string[] }
  | { kind: "answered"; id: string; question: string; answer: string }
  | { kind: "said"; id: string; text: string };

/** What a run's transcript says in words, in its order. */
export function runParts({ parts, timeline, injectedPrompts }: TranscriptState): RunPart[] {
  const byId = new Map(parts.map((part) => [part.id, part]));
  return timeline.flatMap(({ kind, id }): RunPart[] => {
    if (kind === "injected-prompt")
      return [{ kind: "said", id: `said ${id}`, text: injectedPrompts[Number(id)]!.text }];
    const part = kind === "part" ? byId.get(id) : undefined;
    if (part?.type === "question-answered") {
      return [{ kind: "answered", id, question: part.prompt, answer: part.answer }];
    }
    if (part?.type !== "text" || !part.text.trim()) return [];
    return [{ kind: "answer", id, paragraphs: part.text.trim().split(/\n{2,}/) }];
  });
}

/** What a working run is busy with: a few words, and what a tool works on. */
export function runActivity(state: TranscriptState): { text: string; subject?: string } {
  const { statusLabel, rateLimit, tools, summarizing, setupSteps } = state;
  if (rateLimit) return { text: "The provider is busy. Trying again soon" };
  if (summarizing) return { text: "Summarizing the conversation" };
  if (statusLabel) return { text: statusLabel.charAt(0).toUpperCase() + statusLabel.slice(1) };
  const running = [...tools.values()].findLast(({ result }) => result === null)?.call;
  if (!running) return { text: setupSteps.findLast(({ status }) => status === "running")?.label ?? "Working" };
  const { name, originalName, args } = running;
  const subject = [args["command"], args["path"], args["pattern"]].find((value) => typeof value === "string");
  return { text: originalName ?? name, ...(subject && { subject }) };
}
