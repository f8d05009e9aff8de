import type { ThreadBoardState } from "#shared/product/thread-vocabulary.ts";
import type { ThreadSummary } from "../thread-summary.ts";

/** Why a thread stands where it does, and what the person does next. */
export type BoardExplanation = { state: ThreadBoardState; explanation: ThreadSummary["boardExplanation"] };

export function explained(state: ThreadBoardState, reason: string, nextStep: string | null = null): BoardExplanation {
  return { state, explanation: { reason, nextStep } };
}
