import { cutText } from "#shared/cut-text.ts";
import { WIKI_PATH_MAX } from "#shared/wiki/limits.ts";
import { WikiHierarchyError } from "./hierarchy-error.ts";

const INVALID = "Invalid wiki page path: name pages with letters, digits, spaces, ., _ and -, with / between them.";
const NO_NAME = `Use a page name in each path segment, up to ${WIKI_PATH_MAX} characters in total.`;
/** Of a long title only the beginning names the page. */
const NAME_LENGTH = 80;
/** What file systems take for one name. */
const FILE_NAME_BYTES = 255;

/**
 * The path of a page from what someone wrote, which may also be the name of its file: lower case, with "-" in place of
 * spaces. A path stays as it is.
 */
export function normalizeWikiPath(text: string): string {
  const name = text.normalize().trim();
  const written = (/\.md$/i.test(name) ? name.replace(/^pages\//, "") : name).replaceAll("\\", "/").replace(/^\/+/, "");
  const path = withoutEnds(written, "/");
  if (!path || path.includes("..") || /[^\p{L}\p{M}\p{N}/ _.-]/u.test(path)) throw new WikiHierarchyError(INVALID);
  const segments = path.split("/").map(normalizeSegment);
  const normalized = segments.join("/");
  if (normalized.length > WIKI_PATH_MAX || !segments.every(isPageName)) throw new WikiHierarchyError(NO_NAME);
  // Git leaves out whatever stands below such a folder.
  if (segments.some((segment) => /^\.git\.*$/.test(segment))) throw new WikiHierarchyError(INVALID);
  return normalized;
}

/** What a page with this title is called in its path; null for a title without a letter or number. */
export function wikiPageName(title: string): string | null {
  const name = title.normalize().replace(/\.{2,}|[^\p{L}\p{M}\p{N}._-]+/gu, "-");
  try {
    return normalizeWikiPath(cutText(name, NAME_LENGTH));
  } catch {
    return null;
  }
}

/** Without ".md" at its end: the folder of the pages below would have the name of another page's file. */
function normalizeSegment(segment: string): string {
  const name = segment
    .trim()
    // A Mac's disk takes "straße" and "strasse" for one name, and one page's file would take the place of the other's.
    .toLowerCase()
    .toUpperCase()
    .toLowerCase()
    .normalize()
    .replace(/[^\p{L}\p{M}\p{N}._-]+/gu, "-")
    .replace(/^-+/, "");
  return withoutEnds(name, "-", ".md");
}

/** A text without these at its end. A pattern for this takes for ever on a row of them. */
function withoutEnds(text: string, ...ends: string[]): string {
  let length = text.length;
  const endNow = () => ends.find((end) => text.endsWith(end, length));
  for (let end = endNow(); end !== undefined; end = endNow()) length -= end.length;
  return text.slice(0, length);
}

function isPageName(segment: string): boolean {
  return /[\p{L}\p{N}]/u.test(segment) && new TextEncoder().encode(`${segment}.md`).length <= FILE_NAME_BYTES;
}

/** Where the page stands in the tree of its space. */
export function pageFilePath(path: string): string {
  return `pages/${normalizeWikiPath(path)}.md`;
}

export function wikiParentPath(path: string): string | null {
  const end = path.lastIndexOf("/");
  return end < 0 ? null : path.slice(0, end);
}

/** What a page is called that nobody has named. */
export function titleFromPath(path: string): string {
  const [first = "", ...rest] = path.slice(path.lastIndexOf("/") + 1).replace(/[-_]/g, " ");
  return first.toUpperCase() + rest.join("");
}

/** The pages above a page, the topmost first. */
export function wikiAncestorPaths(path: string): string[] {
  const names = path.split("/");
  return names.slice(1).map((_, above) => names.slice(0, above + 1).join("/"));
}

/** Whether a page is the root itself or stands below it. */
export function isWikiSubtree(path: string, root: string): boolean {
  return path === root || path.startsWith(`${root}/`);
}

export type InHierarchy = { parentPath: string | null; childCount: number };

export function withWikiHierarchy<Page extends { path: string }>(pages: readonly Page[]): (Page & InHierarchy)[] {
  const parents = pages.map(({ path }) => wikiParentPath(path));
  const children = new Map<string | null, number>();
  for (const parent of parents) children.set(parent, (children.get(parent) ?? 0) + 1);
  return pages.map((page, at) =>
    Object.assign({}, page, {
      parentPath: parents[at] ?? null,
      childCount: children.get(page.path) ?? 0,
    }),
  );
}
