import { parseInlineSpanStyle, type SpanStyle } from "./span-style.ts";

/** What stays of HTML in a text: never an element, only its words. */
export type HtmlPiece = { kind: "break" } | { kind: "coloured"; style: SpanStyle } | { kind: "text"; text: string };

const TAG = /<\/?([a-z][a-z0-9-]*)(?:\s[^<>]*)?\/?>/gi;
const KNOWN = new Set(
  (
    "a abbr address article aside audio b big blockquote body br button caption center cite code col colgroup dd del " +
    "details dfn div dl dt em figcaption figure font footer form h1 h2 h3 h4 h5 h6 head header hr html i iframe img " +
    "input ins kbd label li link main mark meta nav ol p picture pre q s samp script section select small source span " +
    "strike strong style sub summary sup svg table tbody td textarea tfoot th thead time title tr tt u ul var video wbr"
  ).split(" "),
);

/** Reads a piece of HTML. What only looks like a tag, as the type in `Promise<Order>`, was meant as it stands. */
export function readHtml(value: string): HtmlPiece {
  if (/^<br\s*\/?>$/i.test(value)) return { kind: "break" };
  const style = parseInlineSpanStyle(value);
  if (style) return { kind: "coloured", style };
  const text = value
    .replace(/<!--[\s\S]*?(?:-->|$)/g, "")
    .replace(/<(script|style)\b[\s\S]*?(?:<\/\1\s*>|$)/gi, "")
    .replace(TAG, (tag, name: string) => (KNOWN.has(name.toLowerCase()) ? "" : tag));
  return { kind: "text", text };
}
