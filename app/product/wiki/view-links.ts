import { wikiPageHref } from "#lib/wiki/addresses.ts";
import { resolveWikiLink, type WikiPageIdentity, WikiPageNames } from "#lib/wiki/links.ts";
import { anyMarkdownLinks, bracketLinks, replaceStretches } from "#lib/wiki/scan.ts";

export const BROKEN_LINK = "#broken-wiki-link";
const AMBIGUOUS_LINK = "#ambiguous-wiki-link";

type Pages = readonly WikiPageIdentity[];
type Names = { all: WikiPageNames; paths: ReadonlyMap<string, string> };
type Stretch = { start: number; end: number };
type SpaceQuery = { project: string } | { scope: "org" };

/** Thousands of names are sorted once for a space, not for each of its pages. */
const known = new WeakMap<Pages, Names>();

function namesOf(pages: Pages): Names {
  let names = known.get(pages);
  if (!names) {
    names = { all: new WikiPageNames(pages), paths: new Map(pages.map(({ path }) => [path.toLowerCase(), path])) };
    known.set(pages, names);
  }
  return names;
}

/** A page's text with its links to other pages as links that the window follows. Code stays as it is. */
export function rewriteWikiLinksForView(
  markdown: string,
  currentPath: string,
  pages: Pages,
  space: SpaceQuery = { scope: "org" },
): string {
  const names = namesOf(pages);
  const plain = outsideCode(markdown, anyMarkdownLinks(markdown)).flatMap(({ start, end, label, address }) => {
    const [target = "", hash = ""] = address.split(/(?=#)/, 2);
    const path = markdown[start] === "!" ? undefined : names.paths.get(plainPath(target));
    return path === undefined ? [] : [{ start, end, by: `[${label}](${wikiPageHref(path, space)}${hash})` }];
  });
  const followed = replaceStretches(markdown, plain);

  const links = outsideCode(followed, bracketLinks(followed)).map(({ start, end, embed, target, heading, label }) => {
    const name = target.trim();
    if (embed && name.startsWith("assets/")) return { start, end, by: `![${label ?? ""}](../${name})` };
    const { resolvedPath, ambiguous, anchor } = resolveWikiLink(
      { raw: followed.slice(start, end), embed, target: name, heading, label },
      currentPath,
      names.all,
    );
    const text = (label?.trim() || name || heading?.trim() || "").replace(/[\\[\]]/g, "\\$&");
    const missing = ambiguous ? AMBIGUOUS_LINK : BROKEN_LINK;
    const href = resolvedPath === null ? missing : wikiPageHref(resolvedPath, space) + (anchor ? `#${anchor}` : "");
    return { start, end, by: `[${text}](${href})` };
  });
  return replaceStretches(followed, links);
}

function plainPath(target: string): string {
  try {
    return decodeURIComponent(target)
      .replace(/^\/+/, "")
      .replace(/(?<!\/)\/+$/, "")
      .toLowerCase();
  } catch {
    return ""; // no page is called so
  }
}

function outsideCode<Link extends Stretch>(markdown: string, links: Iterable<Link>): Link[] {
  const code = codeStretches(markdown);
  let next = 0;
  return [...links].filter(({ start, end }) => {
    while (code[next] && code[next]!.end <= start) next++;
    return !code[next] || code[next]!.start >= end;
  });
}

/** Code blocks between fences, and code within lines. */
function codeStretches(markdown: string): Stretch[] {
  const stretches: Stretch[] = [];
  let fence: { mark: string; start: number } | null = null;
  let paragraph = 0;
  let at = 0;
  for (const line of markdown.split(/(?<=\n)/)) {
    const mark = /^[ \t>]*(?:[-*+] +)?(`{3,}(?=[^`]*$)|~{3,})/.exec(line)?.[1];
    if (fence) {
      if (mark?.startsWith(fence.mark) && line.trim().endsWith(mark)) {
        stretches.push({ start: fence.start, end: at + line.length });
        fence = null;
        paragraph = at + line.length;
      }
    } else if (mark || !line.trim()) {
      stretches.push(...codeSpans(markdown, paragraph, at));
      paragraph = at + line.length;
      if (mark) fence = { mark, start: at };
    }
    at += line.length;
  }
  return stretches.concat(fence ? { start: fence.start, end: at } : codeSpans(markdown, paragraph, at));
}

function codeSpans(markdown: string, from: number, to: number): Stretch[] {
  const runs = [...markdown.slice(from, to).matchAll(/`+/g)].map(({ 0: { length }, index }) => ({
    length,
    at: from + index,
  }));
  const last = new Map(runs.map(({ length }, index) => [length, index]));
  const spans: Stretch[] = [];
  for (let open = 0; open < runs.length; open++) {
    const { length, at } = runs[open]!;
    if (last.get(length) === open) continue;
    let close = open + 1;
    while (runs[close]!.length !== length) close++;
    spans.push({ start: at, end: runs[close]!.at + length });
    open = close;
  }
  return spans;
}
