/** About how many tokens a model reads in a text. */
export function estimateTokens(text: string): number {
  return Math.ceil(text.length / 4);
}
