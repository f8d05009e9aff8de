import type { RunContextManifest as Manifest } from "#shared/product/run-context.ts";
import { counted, numberText } from "../../shell/base/figure-texts.ts";

type Entry = Manifest["entries"][number];

const SUMMARY = "compaction-summary";

/** A part of what the latest run was handed, with its share of the whole. */
export type ContextSegment = { key: string; label: string; tokens: number; width: string };

/** How the input of a run splits up. */
export function contextSegments({ estimatedTokens, entries }: Manifest): ContextSegment[] {
  const summary = entries.filter(({ source }) => source === SUMMARY).reduce((sum, { tokens }) => sum + tokens, 0);
  const segments = [
    { key: "system", label: "System prompt", tokens: estimatedTokens.systemPrompt },
    { key: "summary", label: "Rolling summary", tokens: summary },
    { key: "history", label: "Replayed turns", tokens: Math.max(0, estimatedTokens.context - summary) },
    { key: "fresh", label: "Fresh file state", tokens: estimatedTokens.freshFiles },
    { key: "prompt", label: "Your prompt", tokens: estimatedTokens.prompt },
  ].filter(({ tokens }) => tokens > 0);
  const total = segments.reduce((sum, { tokens }) => sum + tokens, 0);
  return segments.map((segment) => ({
    ...segment,
    width: `${Math.max(0.6, (segment.tokens / total) * 100).toFixed(2)}%`,
  }));
}

export function entryLabel({ source, role, promptPreview, native }: Entry): string {
  if (source === SUMMARY) return "Rolling summary";
  if (source === "fresh-file-context") return "Fresh file state";
  if (source === "apps-state") return "How the apps stand";
  if (source === "thread-history-pinned") {
    return "Pinned: the original request and the constraints you stated, word for word";
  }
  if (source === "forked-thread-history") {
    return role === "user" ? "Inherited prompt (parent thread)" : "Inherited reply (parent thread)";
  }
  if (role === "user") return promptPreview || "Earlier prompt";
  return native > 0 ? "Earlier reply, with its tool activity" : "Earlier reply";
}

const distinctRuns = (entries: readonly { runId?: string | null | undefined }[]) =>
  new Set(entries.map(({ runId }) => runId).filter(Boolean)).size;

export const replayedTurns = ({ entries }: Manifest): number =>
  distinctRuns(entries.filter(({ source }) => source !== SUMMARY));

/** What became of the turns that did not fit, or null when all did. */
export function compactionText({ compaction }: Manifest): string | null {
  if (!compaction || compaction.droppedCount === 0) return null;
  const { droppedCount, forcedCount, summarized, dropReason, folded } = compaction;
  const count = distinctRuns(folded);
  const turns = counted(count, "earlier turn");
  const messages = counted(droppedCount, "message");
  const previous = folded.some(({ source }) => source === SUMMARY) ? ", together with the previous summary," : "";
  if (!summarized) {
    return `${messages} (${turns}) had to be left out and could not be summarized${dropReason ? ` (${dropReason})` : ""}.`;
  }
  if (forcedCount >= droppedCount) {
    return `${turns} slid past the replay window (the most recent turns, replayed word for word) and ${count === 1 ? "was" : "were"}${previous} folded into a rewritten rolling summary. The history still fit the model's input budget; this keeps those turns from being lost.`;
  }
  if (forcedCount === 0) {
    return `The history was over the model's input budget, so the oldest ${messages} (${turns})${previous} were folded into a rewritten rolling summary.`;
  }
  return `${messages} (${turns})${previous} were folded into a rewritten rolling summary: ${numberText(forcedCount)} because they slid past the replay window, the rest to fit the model's input budget.`;
}
