const FENCE = /^[ \t>]*(?:(?:[-*+]|\d{1,9}[.)]) +)?(`{3,}(?=[^`]*$)|~{3,})/;
const LIST_ITEM = /^[ \t>]*(?:[-*+]|\d{1,9}[.)])[ \t]/;
/** Code within lines never goes on over the beginning of a heading, or the end of the front matter. */
const OWN_BLOCK = /^(?: {0,3}#{1,6}[ \t]|---\n)/;
const INDENTED = /^(?: {4}|\t)/;

let latest = { markdown: "", hidden: "" };

/**
 * A page's text, as long as before, in which nothing of its code looks like a link or a heading. Code within lines may
 * still stand among the words of one; none goes on beyond a block of code.
 */
export function withCodeHidden(markdown: string): string {
  // Whoever reads a page looks for several things in it.
  if (latest.markdown !== markdown) latest = { markdown, hidden: hideCode(markdown) };
  return latest.hidden;
}

function hideCode(markdown: string): string {
  let hidden = "";
  const hide = (start: number, end: number, by: string) => {
    hidden += markdown.slice(hidden.length, start) + by.repeat(end - start).slice(0, end - start);
  };
  const hideBlock = (start: number, end: number) => hide(start, end, "] ");

  let fence: { mark: string; start: number } | null = null;
  let paragraph = 0;
  let isAfterBlank = true;
  let isInList = false;
  let at = 0;
  let next = 0;
  const endParagraph = (nextParagraph: number) => {
    for (const { start, end } of codeSpans(markdown.slice(paragraph, at)))
      hide(paragraph + start, paragraph + end, "`");
    paragraph = nextParagraph;
  };
  for (; at < markdown.length; at = next) {
    next = markdown.indexOf("\n", at) + 1 || markdown.length;
    const line = markdown.slice(at, next);
    const mark = FENCE.exec(line)?.[1];
    if (fence) {
      if (mark?.startsWith(fence.mark) && line.trim().endsWith(mark)) {
        hideBlock(fence.start, next);
        fence = null;
        paragraph = next;
        isAfterBlank = true;
      }
    } else if (mark) {
      endParagraph(next);
      fence = { mark, start: at };
    } else if (!line.trim()) {
      endParagraph(next);
      isAfterBlank = true;
    } else if (isAfterBlank && !isInList && INDENTED.test(line)) {
      endParagraph(next);
      hideBlock(at, next);
    } else {
      const isItem = LIST_ITEM.test(line);
      const isOwnBlock = OWN_BLOCK.test(line);
      if (isItem || isOwnBlock) endParagraph(at);
      // What is indented below an item belongs to it.
      isInList = isItem || (isInList && !(isAfterBlank && /^\S/.test(line)));
      // Nothing of what follows belongs to it either.
      isAfterBlank = isOwnBlock;
    }
  }
  if (fence) hideBlock(fence.start, at);
  else endParagraph(at);
  return hidden + markdown.slice(hidden.length);
}

function codeSpans(text: string): { start: number; end: number }[] {
  if (!text.includes("`")) return [];
  const runs = [...text.matchAll(/`+/g)].map(({ 0: { length }, index }) => ({ length, start: index }));
  const last = new Map(runs.map(({ length }, index) => [length, index]));
  const spans = [];
  for (let open = 0; open < runs.length; open++) {
    const { length, start } = runs[open]!;
    if (last.get(length) === open || text[start - 1] === "\\") continue;
    let close = open + 1;
    while (runs[close]!.length !== length) close++;
    spans.push({ start, end: runs[close]!.start + length });
    open = close;
  }
  return spans;
}
