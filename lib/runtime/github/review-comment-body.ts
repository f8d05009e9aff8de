/*
 * Shortens a review comment in steps, from what is missed least to what is missed most. Hidden
 * HTML comments and runs of blank lines go first, then folded parts give way to short notes, the
 * longest first, and as a last resort the end is cut off. `enclosed` finds the tagged stretches
 * for each of these steps.
 */
import { cutText } from "#shared/cut-text.ts";

export const REVIEW_BODY_MAX_CHARS = 4_000;

/** A review comment that fits an agent's context. The long folded parts that review bots write go first. */
export function capReviewCommentBody(body: string, maxChars = REVIEW_BODY_MAX_CHARS): string {
  let text = withoutHtmlComments(body)
    .replace(/(?:\r?\n){3,}/g, "\n\n")
    .trim();
  // Each pass makes the text shorter, since a note no shorter than its block ends the loop. It
  // stops as soon as the text fits, so smaller folded parts may stay whole.
  while (text.length > maxChars) {
    // Of equally long parts the first one is taken.
    const longest = enclosed(text, "<details>", "</details>").reduce<Range | null>(
      (best, range) => (best && lengthOf(best) >= lengthOf(range) ? best : range),
      null,
    );
    if (!longest) break;
    const block = text.slice(...longest);
    const [summary] = enclosed(block, "<summary>", "</summary>");
    const label = summary
      ? block.slice(summary[0] + "<summary>".length, summary[1] - "</summary>".length).trim()
      : "details";
    const note = `[${label} — ${block.length} chars omitted]`;
    if (note.length >= block.length) break;
    text = text.slice(0, longest[0]) + note + text.slice(longest[1]);
  }
  if (text.length <= maxChars) return text;
  // The note comes on top of `maxChars`, and its total is that of the body as it came, hidden
  // comments included.
  return `${cutText(text, maxChars)}\n[…comment truncated — ${body.length} chars total]`;
}

type Range = [start: number, end: number];

/** Where the text goes from an `open` to the nearest `close`. */
function enclosed(text: string, open: string, close: string): Range[] {
  const ranges: Range[] = [];
  for (let from = 0; ; ) {
    const start = text.indexOf(open, from);
    const end = start < 0 ? -1 : text.indexOf(close, start + open.length);
    // An opening without a close ends the search, so an unfinished `<!--` stays in the text.
    if (end < 0) return ranges;
    // Going on after the close keeps the ranges in order and apart, which `withoutHtmlComments`
    // needs to copy what lies between them.
    from = end + close.length;
    ranges.push([start, from]);
  }
}

function withoutHtmlComments(text: string): string {
  let kept = "";
  let from = 0;
  for (const [start, end] of enclosed(text, "<!--", "-->")) {
    kept += text.slice(from, start);
    from = end;
  }
  return kept + text.slice(from);
}

function lengthOf([start, end]: Range): number {
  return end - start;
}
