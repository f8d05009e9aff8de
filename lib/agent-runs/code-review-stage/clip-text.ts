import { cutText } from "#shared/cut-text.ts";

/** Cuts the text where a line or word ends, if that costs little, and marks the place. The result has at most `max` characters. */
export function clipText(text: string, max: number, marker: string): string {
  if (text.length <= max) return text;
  const cut = cutText(text, Math.max(0, max - marker.length - 1));
  const end = Math.max(cut.lastIndexOf("\n"), cut.lastIndexOf(" "));
  return `${(end > cut.length * 0.6 ? cut.slice(0, end) : cut).trimEnd()} ${marker}`;
}
