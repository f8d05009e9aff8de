/*
 * Draws a line in up to three pieces, before, within and after its mark, each with its colours
 * kept. Without colours the whole text is one plain token.
 */
import { type FunctionalComponent, h, type VNodeChild } from "vue";
import CodeLineText from "../code/code-line.ts";
import type { CodeLine } from "../code/colours.ts";

/** The text of one line, with what changed in it marked. */
const DiffLine: FunctionalComponent<{
  text: string;
  colours?: CodeLine | undefined;
  mark?: readonly [from: number, to: number] | undefined;
}> = ({ text, colours = [{ text }], mark }): VNodeChild => {
  if (!mark || mark[0] === mark[1]) return h(CodeLineText, { line: colours });
  return [
    h(CodeLineText, { line: cut(colours, 0, mark[0]) }),
    h("mark", h(CodeLineText, { line: cut(colours, mark[0], mark[1]) })),
    h(CodeLineText, { line: cut(colours, mark[1], text.length) }),
  ];
};
DiffLine.props = ["text", "colours", "mark"];

/**
 * Offsets count within the line, so a token may be split: from "abc" and "def", 2 to 5 leaves "c"
 * and "de". Tokens outside the range drop out.
 */
function cut(line: CodeLine, from: number, to: number): CodeLine {
  let at = 0;
  return line.flatMap((token) => {
    const start = at;
    at += token.text.length;
    const text = token.text.slice(Math.max(0, from - start), Math.max(0, to - start));
    return text ? [{ ...token, text }] : [];
  });
}

export default DiffLine;
