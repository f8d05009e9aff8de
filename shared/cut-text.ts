/**
 * The first `length` UTF-16 code units of a text, one fewer where that would halve a character:
 * a half shows as "�" and is not stored as it is.
 */
export function cutText(text: string, length: number): string {
  const cut = text.slice(0, length);
  return cut.length < text.length && /[\uD800-\uDBFF]$/.test(cut) ? cut.slice(0, -1) : cut;
}

/** The last `length` UTF-16 code units of a text, one fewer where that would halve a character. */
export function textEnd(text: string, length: number): string {
  const end = text.slice(Math.max(0, text.length - length));
  return end.length < text.length ? end.replace(/^[\uDC00-\uDFFF]/, "") : end;
}
