import { estimateMessageTokens } from "#lib/ai-models/history-compression.ts";
import type { RunContextManifest } from "#shared/product/run-context.ts";
import { estimateTokens } from "#shared/product/token-estimate.ts";
import type { ContextMessage, RunPayload } from "../run-payload.ts";
import type { Turn } from "./driver.ts";
import type { FittedHistory } from "./fit-history.ts";
import { inputBudget } from "./input-budget.ts";

/** Tells what a run's model is handed, in estimated tokens. */
export function contextManifest(
  { engineId, input, modelRow }: RunPayload,
  { prompt, systemPrompt }: Pick<Turn, "prompt" | "systemPrompt">,
  { history, folded, isSummarized }: FittedHistory,
): RunContextManifest {
  const entries = history.map((message) => ({
    ...pieceOf(message),
    native: message.messages?.length ?? 0,
    // Replayed turns are found under their run.
    ...(!message.runId && { text: message.text }),
  }));
  const parts = {
    systemPrompt: estimateTokens(systemPrompt),
    context: entries.reduce((sum, { tokens }) => sum + tokens, 0),
    freshFiles: Math.max(0, estimateTokens(prompt.text) - estimateTokens(input.prompt)),
    prompt: estimateTokens(input.prompt),
  };
  const total = Object.values(parts).reduce((sum, tokens) => sum + tokens, 0);
  const contextWindow = modelRow?.contextWindow ?? null;
  return {
    version: 1,
    capturedAt: new Date().toISOString(),
    engineId,
    model: input.model,
    contextWindow,
    inputBudget: contextWindow && inputBudget(contextWindow),
    estimatedTokens: { total, ...parts },
    systemPromptBlocks: blocksOf(systemPrompt),
    entries,
    compaction:
      folded.length === 0
        ? null
        : {
            droppedCount: folded.length,
            forcedCount: folded.length,
            summarized: isSummarized,
            folded: folded.map(pieceOf),
          },
  };
}

function pieceOf(message: ContextMessage) {
  const { source = "thread-history", role, runId } = message;
  const piece = { source, role, tokens: estimateMessageTokens(message), promptPreview: null };
  return runId ? { ...piece, runId } : piece;
}

/** The system prompt by its headings. */
function blocksOf(systemPrompt: string): RunContextManifest["systemPromptBlocks"] {
  return systemPrompt.split(/^(?=#{1,2} )/m).flatMap((text) => {
    const [label = ""] = text.trim().split("\n", 1);
    return label ? { label: label.replace(/^#+ /, ""), tokens: estimateTokens(text) } : [];
  });
}
