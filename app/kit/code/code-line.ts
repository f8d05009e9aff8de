/*
 * Draws the tokens of a line in order, as bare text or, where a token has a kind, as a span with
 * that kind's classes.
 */
import { type FunctionalComponent, h } from "vue";
import type { CodeLine } from "./colours.ts";
import type { TokenKind } from "./highlighter.ts";

const looks: Record<TokenKind, string> = {
  keyword: "font-strong",
  string: "text-code-string",
  name: "text-code-name",
  comment: "text-quiet italic",
  added: "text-add",
  removed: "text-del",
};

/** The pieces of one line of code. */
const CodeLineText: FunctionalComponent<{ line: CodeLine }> = ({ line }) =>
  line.map(({ text, kind }) => (kind ? h("span", { class: looks[kind] }, text) : text));
// Makes line a declared prop instead of an attribute.
CodeLineText.props = ["line"];

export default CodeLineText;
