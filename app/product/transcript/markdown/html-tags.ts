import type { ParsedNode } from "@markmend/ast";
import { parseInlineSpanStyle, type SpanStyle } from "./span-style.ts";

/** What stays of HTML in a text: never an element, only its words. */
export type HtmlPiece = { kind: "break" } | { kind: "coloured"; style: SpanStyle } | { kind: "text"; text: string };

const TAG = /<(\/?)([a-z][a-z0-9-]*)(?:\s[^<>]*)?\/?>/gi;
/** Lines of nothing but tags. */
const TAGS_ALONE = /^[ \t]*(?:<[^<>]+>[ \t]*)+$/gm;
const COMMENT = /<!--[\s\S]*?(?:-->|$)/g;
const PICTURE = /^<img\s[^>]*src\s*=/i;
const names = (list: string) => new Set(list.split(" "));
/** What shapes words within a line. */
const FOR_WORDS = names(
  "a abbr b big cite code del dfn em font i ins kbd mark q s samp small span strike strong sub sup tt u var wbr",
);
/** What shapes lines. Within one it is what the text speaks of. */
const FOR_LINES = names(
  "blockquote caption center col colgroup dd details div dl dt figcaption figure h1 h2 h3 h4 h5 h6 hr img li ol p " +
    "picture pre source summary table tbody td tfoot th thead tr ul",
);

/** The names of the tags that are opened and closed in these parts of a text. */
export function pairedTags(nodes: readonly ParsedNode[]): ReadonlySet<string> {
  const opened = new Set<string>();
  const paired = new Set<string>();
  for (const node of nodes) {
    if (node.type !== "html") continue;
    for (const [, end, written] of node.value.matchAll(TAG)) {
      const name = written!.toLowerCase();
      if (!end) opened.add(name);
      else if (opened.has(name)) paired.add(name);
    }
  }
  return paired;
}

type HtmlPlace = {
  paired: ReadonlySet<string>;
  /** It stands on lines of its own. */
  isBlock: boolean;
};

/**
 * Reads a piece of HTML. Only tags that shape the text go. The others are words of who wrote them, as in "the <select> is
 * slow" or `Vec<i>`.
 */
export function readHtml(value: string, { paired, isBlock }: HtmlPlace): HtmlPiece {
  if (/^<br\s*\/?>$/i.test(value)) return { kind: "break" };
  const style = parseInlineSpanStyle(value);
  if (style) return { kind: "coloured", style };
  const without = (text: string, isMarkup: (name: string) => boolean) =>
    text.replace(TAG, (tag, _end, written: string) => {
      const name = written.toLowerCase();
      const shapes = FOR_WORDS.has(name) || (isBlock && FOR_LINES.has(name));
      return (shapes && isMarkup(name)) || PICTURE.test(tag) ? "" : tag;
    });
  const written = isBlock ? value.replace(COMMENT, "").replace(TAGS_ALONE, (tags) => without(tags, () => true)) : value;
  return { kind: "text", text: without(written, (name) => paired.has(name)) };
}
