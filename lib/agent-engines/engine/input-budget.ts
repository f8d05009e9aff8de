/** How much of its context window a model may fill before the conversation is folded. The rest is for its answer. */
const INPUT_SHARE = 0.8;

export function inputBudget(contextWindow: number): number {
  return Math.floor(contextWindow * INPUT_SHARE);
}
