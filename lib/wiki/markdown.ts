import { isAlias, isMap, isNode, isScalar, isSeq, type Node, parseDocument, visit } from "yaml";
import { cutText } from "#shared/cut-text.ts";
import { withCodeHidden } from "./code.ts";
import { splitFrontMatter } from "./front-matter.ts";
import { WikiHierarchyError } from "./hierarchy-error.ts";
import type { WikiLink } from "./links.ts";
import { extractWikiLinks } from "./links.ts";
import { anyMarkdownLinks, bracketLinks, replaceStretches } from "./scan.ts";

const EXCERPT_LENGTH = 280;
/** Titles stand in lists, also in those that agents get in their instructions. */
const TITLE_LENGTH = 300;

export type WikiMarkdown = {
  /** Without the front matter. */
  body: string;
  title: string;
  aliases: string[];
  tags: string[];
  freshness: string | null;
  excerpt: string;
  links: WikiLink[];
};

/** What a page says about itself. A page without a title is called by the last name of its path. */
export function parseWikiMarkdown(markdown: string, path: string): WikiMarkdown {
  const { frontMatter, body } = splitFrontMatter(markdown);
  const { title, aliases, tags, freshness } = readFrontMatter(frontMatter);
  const named = inOneLine(title) || inOneLine(headingOf(body)) || path.split("/").at(-1) || "Untitled";
  return {
    body,
    title: cutText(named, TITLE_LENGTH),
    aliases,
    tags,
    freshness,
    excerpt: excerptOf(body),
    links: extractWikiLinks(body),
  };
}

/** The first heading of the first level. */
function headingOf(body: string): string {
  const { 0: found, 1: heading, index } = /^#\s+([^\]\s].*)$/m.exec(withCodeHidden(body)) ?? { 0: "", 1: "", index: 0 };
  const end = index + found.length;
  return body.slice(end - heading!.length, end);
}

const inOneLine = (text: string | null | undefined): string => (text ?? "").replace(/\s+/g, " ").trim();

type FrontMatter = Pick<WikiMarkdown, "aliases" | "tags" | "freshness"> & { title: string | null };

function readFrontMatter(block: string): FrontMatter {
  // Each line of dashes would begin a document of its own. The first leaves an empty line, which keeps the line numbers.
  // Looking for keys that stand there twice takes minutes for a long one.
  const document = parseDocument(block.replace(/^---/, "").replace(/---\n$/, ""), { uniqueKeys: false });
  const problem = document.errors[0]?.message.split(/:?\n/)[0];
  if (problem) throw new WikiHierarchyError(`The page's front matter cannot be read: ${problem}.`);
  const mapping = isMap(document.contents) ? document.contents : null;
  const meant = new Map<unknown, Node | undefined>();
  const anchored = new Map<string, Node>();
  visit(document, (_, node) => {
    if (isAlias(node)) meant.set(node, anchored.get(node.source));
    else if (isNode(node) && "anchor" in node && node.anchor) anchored.set(node.anchor as string, node);
  });
  const resolved = (node: unknown) => (isAlias(node) ? meant.get(node) : node);
  const text = (key: string) => {
    const node = resolved(mapping?.get(key, true));
    return node && !(isScalar(node) && !node.value) ? textOf(node) : null;
  };
  const texts = (key: string) => {
    const list = resolved(mapping?.get(key, true));
    return isSeq(list) ? list.items.map((item) => textOf(resolved(item))) : [];
  };
  return {
    title: text("title"),
    aliases: texts("aliases"),
    tags: texts("tags"),
    freshness: text("freshness"),
  };
}

/** As it is written: the name 1.10 is not the number 1.1. */
function textOf(node: unknown): string {
  return isScalar(node) ? (node.source ?? String(node.value ?? "")) : String(node ?? "").trim();
}

function excerptOf(body: string): string {
  const text = withoutLinks(body.replace(/```[\s\S]*?```/g, " "));
  return cutText(
    text
      .replace(/[#>*_`~-]/g, "")
      .replace(/\s+/g, " ")
      .trim(),
    EXCERPT_LENGTH,
  );
}

function withoutLinks(text: string): string {
  const rest = replaceStretches(text, blanks(bracketLinks(text)));
  return replaceStretches(rest, blanks(anyMarkdownLinks(rest)));
}

function* blanks(links: Iterable<{ start: number; end: number }>) {
  for (const { start, end } of links)
    yield {
      start,
      end,
      by: " ",
    };
}
