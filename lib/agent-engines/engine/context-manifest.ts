/*
 * Adds up what a run hands its model, from a history that has already been fitted and a prompt
 * that has been completed. The kept messages, the system prompt and the prompt are each measured
 * by estimate, and their sum becomes the total. Messages that were folded away are described under
 * `compaction` and stay out of that total.
 */
import { promptSections } from "#lib/agent-runs/system-prompt/prompt-sections.ts";
import { estimateMessageTokens } from "#lib/ai-models/history-compression.ts";
import { cutText } from "#shared/cut-text.ts";
import type { RunContextManifest } from "#shared/product/run-context.ts";
import { estimateTokens } from "#shared/product/token-estimate.ts";
import { fieldsOf } from "../loose-json.ts";
import type { ContextMessage, RunPayload } from "../run-payload.ts";
import type { Turn } from "./driver.ts";
import type { FittedHistory } from "./fit-history.ts";
import { inputBudget } from "./input-budget.ts";

const MAX_LABEL = 60;

/** Tells what a run's model is handed, in estimated tokens. */
export function contextManifest(
  { engineId, input, modelRow }: RunPayload,
  { prompt, systemPrompt }: Pick<Turn, "prompt" | "systemPrompt">,
  { history, folded, isSummarized }: FittedHistory,
): RunContextManifest {
  const entries = history.map((message) => ({
    ...pieceOf(message),
    native: message.messages?.filter((own) => fieldsOf(own)["role"] === "tool").length ?? 0,
    // Replayed turns are found under their run.
    ...(!message.runId && { text: message.text }),
  }));
  // The prompt's text is split in two: if all of it is estimated at 900 tokens and the person's
  // own words at 200, `freshFiles` is 700 and `prompt` 200. The floor of 0 keeps a shorter final
  // text from lowering the total.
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

/** The parts of the system prompt, each by its heading or by how it begins. */
function blocksOf(systemPrompt: string): RunContextManifest["systemPromptBlocks"] {
  return promptSections(systemPrompt).flatMap((text) => {
    // Ends at the first line break, or at a full stop or colon that white space or the end of the
    // text follows, so "Use v1.2 here. Then stop" gives "Use v1.2 here".
    const [sentence = ""] = text.trim().split(/[.:](?:\s|$)|\n/, 1);
    const label = sentence.length > MAX_LABEL ? `${cutText(sentence, MAX_LABEL - 1)}…` : sentence;
    // A section without a label is left out here but still counts in `parts.systemPrompt`, so the
    // blocks need not add up to it.
    return label ? { label, tokens: estimateTokens(text) } : [];
  });
}
