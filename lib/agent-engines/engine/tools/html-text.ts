import { Parser } from "htmlparser2";

const SKIPPED = new Set(["head", "script", "style", "noscript", "template", "svg", "iframe", "select"]);
/** What stands between an element and its neighbours, and before its text. */
const PARAGRAPHS = /^(?:p|pre|ul|ol|table|blockquote|section|article|h[1-6])$/;
const LINES = /^(?:div|tr|dt|dd|header|footer|main|nav|aside|figure|figcaption|form|li|br|hr|details|summary)$/;

/** Such a page was made to keep its readers busy. */
const DEEPEST = 5_000;

/** The text of a page in Markdown, as far as that helps a reader: headings, lists, links, tables and code. */
export function htmlToText(html: string, base: URL): string {
  const parts: string[] = [];
  const links: (string | null)[] = [];
  let skipped = 0;
  let preformatted = 0;
  let lists = 0;

  let depth = 0;
  let gap = 0;

  const add = (text: string) => {
    if (gap > 0 && !preformatted && text.trim() === "") return;
    // What a list item or a heading begins with stays on the line of its text.
    if (gap > 0 && !/^(?:- |\| |#+ )$/.test(parts.at(-1)?.trimStart() ?? "- ")) parts.push("\n".repeat(gap));
    gap = 0;
    parts.push(text);
  };
  const separate = (name: string) => {
    const isInList = lists > 0 && /^[uo]l$/.test(name);
    gap = Math.max(gap, PARAGRAPHS.test(name) && !isInList ? 2 : isInList || LINES.test(name) ? 1 : 0);
  };
  const parser = new Parser({
    onopentag(name, { href, alt }) {
      if (++depth > DEEPEST) parser.reset();
      if (SKIPPED.has(name)) skipped++;
      if (skipped > 0) return;
      separate(name);
      if (name === "ul" || name === "ol") lists++;
      else if (name === "li") add(`${"  ".repeat(Math.max(0, lists - 1))}- `);
      else if (name === "pre") {
        add("```\n");
        preformatted++;
      } else if (name === "code" && !preformatted) add("`");
      else if (/^h[1-6]$/.test(name)) add(`${"#".repeat(Number(name[1]))} `);
      else if (name === "td" || name === "th") add("| ");
      else if (name === "img" && alt) add(`[Picture: ${alt}]`);
      else if (name === "a") {
        links.push(targetOf(href, base));
        if (links.at(-1)) add("[");
      }
    },
    ontext(text) {
      if (skipped === 0) add(preformatted ? text : text.replace(/\s+/g, " "));
    },
    onclosetag(name) {
      depth--;
      if (skipped > 0) {
        if (SKIPPED.has(name)) skipped--;
        return;
      }
      if (name === "ul" || name === "ol") lists--;
      else if (name === "pre") {
        add("\n```");
        preformatted--;
      } else if (name === "code" && !preformatted) add("`");
      else if (name === "td" || name === "th") add(" ");
      else if (name === "a") {
        const target = links.pop();
        if (target) add(`](${target})`);
      }
      separate(name);
    },
  });
  parser.end(html);
  return tidy(parts.join(""));
}

/** Null for a link that leads nowhere else. */
function targetOf(href: string | undefined, base: URL): string | null {
  if (!href || href.startsWith("#")) return null;
  const url = URL.parse(href, base.href);
  return url && /^https?:$/.test(url.protocol) ? url.href : null;
}

function tidy(text: string): string {
  return text
    .split("\n")
    .map((line) => line.trimEnd())
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}
