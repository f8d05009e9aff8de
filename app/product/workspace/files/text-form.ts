import { diffArrays } from "diff";

const BYTE_ORDER_MARK = "\uFEFF";
const LINE_END = /\r\n|\r|\n/g;

/** The text of a file as an editor shows it: each line ends alike, and what only programs see is left out. */
export const editorText = (content: string): string => content.replace(/^\uFEFF/, "").replace(/\r\n?/g, "\n");

/**
 * An edited text in the form of the file that it came from. Lines that were not touched end as they did before, so that
 * nothing counts as changed but what the person wrote.
 */
export function fileText(edited: string, original: string): string {
  const mark = original.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : "";
  const ends = original.match(LINE_END) ?? [];
  const usual = mostFrequent(ends);
  if (ends.every((end) => end === usual)) return mark + edited.replaceAll("\n", usual);

  const lines = edited.split("\n");
  const before = editorText(original).split("\n");
  // In vain on a text that was written anew: then all lines end as most did.
  const parts = diffArrays(before, lines, { maxEditLength: 2_000 }) ?? [
    { added: true, removed: false, count: lines.length },
  ];
  let text = "";
  let at = 0;
  let old = 0;
  for (const { added, removed, count } of parts) {
    if (removed) old += count;
    else {
      for (let line = 0; line < count; line++, at++) {
        text += lines[at]! + (at === lines.length - 1 ? "" : added ? usual : (ends[old + line] ?? usual));
      }
      if (!added) old += count;
    }
  }
  return mark + text;
}

function mostFrequent(ends: readonly string[]): string {
  const counts = new Map<string, number>();
  for (const end of ends) counts.set(end, (counts.get(end) ?? 0) + 1);
  return [...counts].sort(([, one], [, other]) => other - one)[0]?.[0] ?? "\n";
}
