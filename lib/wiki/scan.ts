import { withCodeHidden } from "./code.ts";

/**
 * Finds links in one pass from left to right, and none in code. Regular expressions for them read the rest of the page
 * again at every bracket that never closes, and a log in a page is full of those.
 */

export type BracketLink = {
  start: number;
  end: number;
  embed: boolean;
  target: string;
  heading: string | null;
  label: string | null;
  /** What stands before the label. In a table a bar alone would end the cell. */
  bar: "|" | "\\|";
};

/** The links `[[target#heading|label]]`, with the texts as they are written. */
export function* bracketLinks(text: string): Generator<BracketLink> {
  const seen = withCodeHidden(text);
  const nextClose = finder(seen, /\]/g);
  const nextHash = finder(seen, /#/g);
  const nextBar = finder(seen, /\|/g);
  let from = 0;
  while (true) {
    const open = seen.indexOf("[[", from);
    if (open < 0) return;
    const start = open + 2;
    const close = nextClose(start);
    if (close >= text.length) return;
    if (seen[close + 1] !== "]") {
      from = close + 1;
      continue;
    }
    const bar = Math.min(nextBar(start), close);
    const hash = Math.min(nextHash(start), bar);
    const isEscaped = bar < close && bar > start && text[bar - 1] === "\\";
    const name = isEscaped ? bar - 1 : bar;
    const heading = hash < bar ? text.slice(hash + 1, name) : null;
    const label = bar < close ? text.slice(bar + 1, close) : null;
    if (heading === "" || label === "") {
      from = open + 1;
      continue;
    }
    const embed = seen[open - 1] === "!";
    from = close + 2;
    yield {
      start: embed ? open - 1 : open,
      end: from,
      embed,
      target: text.slice(start, Math.min(hash, name)),
      heading,
      label,
      bar: isEscaped ? "\\|" : "|",
    };
  }
}

export type MarkdownLink = {
  start: number;
  end: number;
  label: string;
  address: string;
};

const WIKI_ADDRESS = /^\/app\/(?:@[^/]+\/)?wiki\?./;

/** Links of the kind `[label](/app/wiki?…)`, but no images. */
export function wikiAddressLinks(text: string): Generator<MarkdownLink> {
  return markdownLinks(text, {
    open: /(?<!!)\[/g,
    endOfAddress: /[)\s]/g,
    accepts: (address) => WIKI_ADDRESS.test(address),
  });
}

/** Every ordinary link and image. */
export function anyMarkdownLinks(text: string): Generator<MarkdownLink> {
  return markdownLinks(text, {
    open: /!?\[/g,
    endOfAddress: /\)/g,
    accepts: () => true,
  });
}

export function markdownImages(text: string): Generator<MarkdownLink> {
  return markdownLinks(text, {
    open: /!\[/g,
    endOfAddress: /\)/g,
    accepts: () => true,
  });
}

type Wanted = { open: RegExp; endOfAddress: RegExp; accepts: (address: string) => boolean };

function* markdownLinks(text: string, { open, endOfAddress, accepts }: Wanted): Generator<MarkdownLink> {
  const seen = withCodeHidden(text);
  const nextOpen = finder(seen, open);
  const nextClose = finder(seen, /(?<!\\)\]/g);
  const nextEnd = finder(seen, endOfAddress);
  let from = 0;
  while (true) {
    const start = nextOpen(from);
    const close = nextClose(start);
    if (close >= text.length) return;
    from = close + 1;
    if (seen[from] !== "(") continue;
    const end = nextEnd(from + 1);
    const address = text.slice(from + 1, end);
    if (seen[end] !== ")" || !accepts(address)) continue;
    from = end + 1;
    yield {
      start,
      end: from,
      label: text.slice(text.indexOf("[", start) + 1, close),
      address,
    };
  }
}

/** Where a pattern stands next, asked from ever further right; the text's length when it stands nowhere. */
function finder(text: string, pattern: RegExp): (from: number) => number {
  const search = new RegExp(pattern);
  let found = -1;
  return (from) => {
    if (found >= from) return found;
    search.lastIndex = from;
    found = search.exec(text)?.index ?? text.length;
    return found;
  };
}

/** The text with each of these stretches replaced, and everything between them as it was. */
export function replaceStretches(
  text: string,
  stretches: Iterable<{ start: number; end: number; by: string }>,
): string {
  let replaced = "";
  let kept = 0;
  for (const { start, end, by } of stretches) {
    replaced += text.slice(kept, start) + by;
    kept = end;
  }
  return replaced + text.slice(kept);
}
