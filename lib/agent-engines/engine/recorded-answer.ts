import { randomUUID } from "node:crypto";
import { estimateTokens } from "#shared/product/token-estimate.ts";
import type { HelperAnswer, Turn } from "./driver.ts";

type Helper = Pick<Turn, "engineId" | "model" | "record"> & {
  role: "advisor" | "summarizer" | "webSearch";
  signal: AbortSignal;
};

/**
 * Asks a model beside the run's own work, and has the ledger know of it. A question that is stopped has cost what was sent,
 * and nobody may be left to tell that.
 */
export async function recordedAnswer(
  { record, signal, ...helper }: Helper,
  sent: string,
  ask: () => Promise<HelperAnswer & { searches?: number }>,
): Promise<string> {
  const callId = randomUUID();
  const tell = (revision: number, status: string, used: object) =>
    record({
      kind: "modelCall",
      writeId: `${callId}:${revision}`,
      payload: { callId, revision, status, ...helper, ...used },
    });
  tell(1, "started", { estimate: { inputTokens: estimateTokens(sent) } });
  try {
    const { text, ...used } = await ask();
    tell(2, "complete", used);
    return text;
  } catch (error) {
    if (!signal.aborted) tell(2, "failed", {});
    throw error;
  }
}
