import type { ThreadBoardState } from "../thread-vocabulary.ts";

/** Where a thread stands on the board, why, and what the person does next. */
export type BoardDerivation = {
  state: ThreadBoardState;
  explanation: { reason: string; nextStep: string | null };
};

export function derived(state: ThreadBoardState, reason: string, nextStep: string | null = null): BoardDerivation {
  return { state, explanation: { reason, nextStep } };
}
