/*
 * Splits a text around its one numbered list of questions by cutting the source at the parser's
 * offsets, so Markdown within the pieces stays as written.
 */
import { childrenOf, parseMarkdown } from "../markdown/syntax-tree.ts";

export type NumberedQuestions = { before: string; questions: string[]; after: string };

/** The questions that a text asks in a numbered list, or null when it asks in another way. */
export function splitNumberedQuestions(text: string): NumberedQuestions | null {
  // Only lists at the top level are looked at; `second` is there to refuse a text with two of
  // them.
  const [list, second] = childrenOf(parseMarkdown(text)).filter((node) => node.type === "list" && node.ordered);
  if (list?.type !== "list" || second || list.children.length < 2) return null;
  const textOf = ({ position }: Pick<typeof list, "position">) =>
    position ? text.slice(position.start.offset, position.end.offset) : "";
  // The question mark must stand in an item's first paragraph.
  const asks = list.children.every(
    ({ children: [first] }) => first?.type === "paragraph" && /[?？]/.test(textOf(first)),
  );
  const { start, end } = list.position ?? {};
  if (!asks || start?.offset === undefined || end?.offset === undefined) return null;
  return { before: text.slice(0, start.offset), questions: list.children.map(textOf), after: text.slice(end.offset) };
}
