/** The `@` before the caret, and what was written after it. */
export type MentionToken = { start: number; end: number; query: string };

export function mentionTokenAt(text: string, caret: number): MentionToken | null {
  const [, query] = /(?:^|\s)@([^\s@]*)$/.exec(text.slice(0, caret)) ?? [];
  return query === undefined ? null : { start: caret - query.length - 1, end: caret, query };
}

/** Whether the text addresses whoever has this handle. */
export function addresses(text: string, handle: string): boolean {
  const mention = `@${handle}`;
  return text === mention || text.startsWith(`${mention} `) || text.startsWith(`${mention}\n`);
}
