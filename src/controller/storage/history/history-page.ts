/*
 * Cuts one page out of a text, counting in UTF-16 units.
 */
import { cutText } from "#shared/cut-text.ts";
import { HistoryOffsetSplit } from "./history-records.ts";

const LOW_SURROGATE = /^[\uDC00-\uDFFF]/;
const HIGH_SURROGATE = /[\uD800-\uDBFF]$/;

/** A part of an entry, and where the next one begins. */
export function historyReadPage(body: string, offset: number, maxChars: number) {
  // In "a😀b" the emoji fills offsets 1 and 2, so offset 2 is refused.
  const isSplit = HIGH_SURROGATE.test(body.slice(0, offset)) && LOW_SURROGATE.test(body.slice(offset));
  if (isSplit) throw new HistoryOffsetSplit();
  const text = cutText(body.slice(offset), maxChars);
  // Counted from the text returned, which can be shorter than maxChars.
  const end = offset + text.length;
  return { text, nextOffset: end < body.length ? end : null };
}
