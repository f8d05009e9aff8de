/** Stands between two blocks of a system prompt. */
export const BLOCK_SEPARATOR = "\n\n---\n\n";

const BLANK_LINE = "\n\n";

/** Turns what was appended to a prompt with a blank line into a block of its own. Only the first join changes. */
export function asSeparateBlock(base: string, appended: string): string {
  if (!base || !appended.startsWith(base + BLANK_LINE)) return appended;
  const addition = appended.slice(base.length + BLANK_LINE.length);
  return addition && !addition.startsWith(`---${BLANK_LINE}`) ? base + BLOCK_SEPARATOR + addition : appended;
}
