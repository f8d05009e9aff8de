import { wikiPageHref } from "#lib/wiki/addresses.ts";
import { resolveWikiLink, type WikiPageIdentity, WikiPageNames } from "#lib/wiki/links.ts";
import { normalizeWikiPath, titleFromPath, wikiPageName, wikiParentPath } from "#lib/wiki/paths.ts";
import { anyMarkdownLinks, bracketLinks, replaceStretches } from "#lib/wiki/scan.ts";

const BROKEN_LINK = "#broken-wiki-link";
const AMBIGUOUS_LINK = "#ambiguous-wiki-link";

type Pages = readonly WikiPageIdentity[];
type Names = { all: WikiPageNames; paths: ReadonlyMap<string, string> };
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
  const plain = [...anyMarkdownLinks(markdown)].flatMap(({ start, end, label, address }) => {
    const [target = "", hash = ""] = address.split(/(?=#)/, 2);
    const path = markdown[start] === "!" ? undefined : names.paths.get(plainPath(target));
    return path === undefined ? [] : [{ start, end, by: `[${label}](${wikiPageHref(path, space)}${hash})` }];
  });
  const followed = replaceStretches(markdown, plain);

  const links = [...bracketLinks(followed)].map(({ start, end, embed, target, heading, label }) => {
    const name = target.trim();
    if (embed && name.startsWith("assets/")) return { start, end, by: `![${label ?? ""}](../${name})` };
    const { resolvedPath, ambiguous, anchor } = resolveWikiLink(
      { raw: followed.slice(start, end), embed, target: name, heading, label },
      currentPath,
      names.all,
    );
    const text = (label?.trim() || name || heading?.trim() || "").replace(/[\\[\]]/g, "\\$&");
    const missing = ambiguous ? AMBIGUOUS_LINK : brokenLink(name);
    const href = resolvedPath === null ? missing : wikiPageHref(resolvedPath, space) + (anchor ? `#${anchor}` : "");
    return { start, end, by: `[${text}](${href})` };
  });
  return replaceStretches(followed, links);
}

/** Carries the name along. A bracket in it would end the address. */
function brokenLink(name: string): string {
  const encoded = encodeURIComponent(name.toWellFormed()).replaceAll("(", "%28").replaceAll(")", "%29");
  return `${BROKEN_LINK}/${encoded}`;
}

/** What a link's address says that a page is to be called which does not exist yet; null for other links. */
export function missingName(address: string): string | null {
  return address.startsWith(`${BROKEN_LINK}/`) ? decodeURIComponent(address.slice(BROKEN_LINK.length + 1)) : null;
}

/** The page that a link of another one is waiting for. One that is called by a name can stand anywhere. */
export function pageToBegin(name: string, currentPath: string): { title: string; parentPath: string | null } {
  const path = pathOf(name);
  if (!path || (path !== name && !name.includes("/"))) return { title: name, parentPath: wikiParentPath(currentPath) };
  const title = titleFromPath(path);
  const last = path.split("/").at(-1)!;
  return { title: wikiPageName(title) === last ? title : last, parentPath: wikiParentPath(path) };
}

function pathOf(name: string): string | null {
  try {
    return normalizeWikiPath(name);
  } catch {
    return null; // a title
  }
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
