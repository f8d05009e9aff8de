/** A text with the part of it that is selected. */
export type Selected = { text: string; start: number; end: number };
/** What comes in place of a part, and what is selected in it afterwards, counted from its beginning. */
export type Replacement = { from: number; to: number; with: string; select: [start: number, end: number] };

export type TextFormat = (selected: Selected) => Replacement;

/** Puts marks around what is selected, or takes them away. */
export const surrounded =
  (before: string, after = before): TextFormat =>
  ({ text, start, end }) => {
    const words = text.slice(start, end);
    const [from, to] = [start - before.length, end + after.length];
    if (from >= 0 && text.slice(from, start) === before && text.slice(end, to) === after)
      return { from, to, with: words, select: [0, words.length] };
    return {
      from: start,
      to: end,
      with: before + words + after,
      select: [before.length, before.length + words.length],
    };
  };

/** Begins each selected line with a mark, or takes it away when all have it. */
export const begunWith =
  (mark: string): TextFormat =>
  ({ text, start, end }) => {
    const from = text.lastIndexOf("\n", start - 1) + 1;
    const next = text.indexOf("\n", end);
    const to = next < 0 ? text.length : next;
    const lines = text.slice(from, to).split("\n");
    const isMarked = lines.every((line) => line.startsWith(mark));
    const changed = lines.map((line) => (isMarked ? line.slice(mark.length) : mark + line)).join("\n");
    return { from, to, with: changed, select: start === end ? [changed.length, changed.length] : [0, changed.length] };
  };

/** Code within a line stands between single marks, several lines in a block. */
export const asCode: TextFormat = (selected) =>
  (selected.text.slice(selected.start, selected.end).includes("\n") ? surrounded("```\n", "\n```") : surrounded("`"))(
    selected,
  );

/** Makes a link of what is selected; its address is typed next. */
export const asLink: TextFormat = ({ text, start, end }) => {
  const words = text.slice(start, end);
  const isAddress = /^https?:\/\/\S+$/.test(words);
  const link = isAddress ? `[](${words})` : `[${words}](https://)`;
  const caret = isAddress ? 1 : link.length - 1;
  return { from: start, to: end, with: link, select: words || isAddress ? [caret, caret] : [1, 1] };
};
