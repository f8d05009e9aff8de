/*
 * Turns a quote into a callout when its first paragraph begins with text that holds a marker, and
 * gives null otherwise.
 */
import type { BlockquoteNode, ParsedNode } from "@markmend/ast";

export type Callout = { kind: string; node: BlockquoteNode };

const MARKER = /^\s*\[!([a-z][\w-]*)\][^\S\n]*/i;

/** Reads a quote that begins with a marker such as `[!WARNING]`, without the marker. */
export function parseCallout(quote: BlockquoteNode): Callout | null {
  const [paragraph, ...others] = quote.children;
  if (paragraph?.type !== "paragraph") return null;
  const [text, ...after] = paragraph.children;
  const [marker, word] = (text?.type === "text" && MARKER.exec(text.value)) || [];
  if (text?.type !== "text" || marker === undefined || word === undefined) return null;

  const rest = text.value.slice(marker.length).replace(/^\s+/, "");
  const words = rest ? [{ ...text, value: rest }, ...after] : after;
  // Breaks right after the marker would leave an empty first line. If nothing else is left, the
  // whole paragraph goes.
  const firstKept = words.findIndex(({ type }) => type !== "break");
  const kept = firstKept < 0 ? [] : words.slice(firstKept);
  const children = kept.length > 0 ? [{ ...paragraph, children: kept }, ...others] : others;
  // The quote is copied, so the parsed tree keeps its marker.
  return { kind: word.toLowerCase(), node: { ...quote, children } as ParsedNode as BlockquoteNode };
}
