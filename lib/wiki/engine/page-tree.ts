/*
 * Reads, writes, moves and removes the pages of a working folder, which are Markdown files below
 * "pages". A move or removal first reads the whole tree and makes all its checks, so a refusal
 * leaves the folder untouched. Then the links are rewritten in the pages that stay or move, and
 * the old files go last. Links are resolved against the names of the tree as it was before the
 * change.
 */
import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join, relative, sep } from "node:path";
import { mapConcurrent } from "#shared/map-concurrent.ts";
import { WIKI_PATH_MAX } from "#shared/wiki/limits.ts";
import { TimeSlices } from "../../runtime/time-slices.ts";
import { WikiHierarchyError } from "../hierarchy-error.ts";
import type { WikiPage, WikiPageFile } from "../index-rows.ts";
import { parsePages } from "../index-rows.ts";
import type { WikiLinkScope } from "../links.ts";
import { extractWikiLinks, isWikiLinkInScope, resolveWikiLink, rewriteWikiTargets, WikiPageNames } from "../links.ts";
import { isWikiSubtree, pageFilePath, titleFromPath, wikiAncestorPaths } from "../paths.ts";

/**
 * Reading, rewriting and removing pages share this limit.
 */
const FILES_AT_ONCE = 32;

export async function hasPage(folder: string, path: string): Promise<boolean> {
  try {
    await stat(join(folder, pageFilePath(path)));
    return true;
  } catch (error) {
    // Only a missing file means that there is no page. Other failures, such as denied access, must
    // not pass for one, or ensureWikiAncestors would write over a page it could not see.
    if (isMissing(error)) return false;
    throw error;
  }
}

/**
 * Replaces the file if there is one, so callers that must keep a page check with hasPage first.
 */
export async function writePage(folder: string, path: string, markdown: string): Promise<void> {
  const file = join(folder, pageFilePath(path));
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, markdown);
}

/** Makes the pages that are missing above a page, and answers their paths, the topmost first. */
export async function ensureWikiAncestors(folder: string, path: string): Promise<string[]> {
  const created = [];
  for (const ancestor of wikiAncestorPaths(path)) {
    // A page that exists keeps its text; only gaps get a page with nothing but a heading.
    if (await hasPage(folder, ancestor)) continue;
    await writePage(folder, ancestor, `# ${titleFromPath(ancestor)}\n`);
    created.push(ancestor);
  }
  return created;
}

/** Every page of a working folder. */
export async function readPageFiles(folder: string): Promise<WikiPageFile[]> {
  return mapConcurrent(await pagePaths(join(folder, "pages")), FILES_AT_ONCE, async (pagePath) => ({
    pagePath,
    markdown: await readFile(join(folder, "pages", `${pagePath}.md`), "utf8"),
  }));
}

async function pagePaths(pages: string): Promise<string[]> {
  try {
    const entries = await readdir(pages, { recursive: true, withFileTypes: true });
    // A file "guides/start.md" becomes "guides/start", with "/" on every platform. Sorting makes
    // the result independent of the order in which the file system lists its entries.
    return entries
      .filter((entry) => entry.isFile() && entry.name.endsWith(".md"))
      .map(({ name, parentPath }) =>
        relative(pages, join(parentPath, name)).split(sep).join("/").slice(0, -".md".length),
      )
      .sort();
  } catch (error) {
    // A space without pages has no such folder.
    if (isMissing(error)) return [];
    throw error;
  }
}

function isMissing(error: unknown): boolean {
  return error instanceof Error && "code" in error && error.code === "ENOENT";
}

/** The pages of a working folder, and by what links reach them. */
async function readTree(folder: string) {
  // The names cover every page, including those about to move or go; without them, links to these
  // pages would no longer resolve and could not be redirected.
  const pages = await parsePages(await readPageFiles(folder));
  return { pages, names: new WikiPageNames(pages) };
}

export type WikiMove = { from: string; to: string; linkScope: WikiLinkScope };

/** Moves a page with its subpages, and has every link to them lead to their new places. */
export async function moveWikiSubtree(folder: string, { from, to, linkScope }: WikiMove): Promise<void> {
  // This must come before the next check, which would refuse a page as lying beneath itself.
  if (from === to) return;
  if (isWikiSubtree(to, from))
    throw new WikiHierarchyError("A page cannot be moved beneath itself or one of its subpages.");
  const { pages, names } = await readTree(folder);
  if (!pages.some(({ path }) => path === from)) throw new WikiHierarchyError("The page to move does not exist.");
  // Pages below the destination count too, even if it has no page itself. This also refuses moving
  // "a/b" to "a", so no new path can be among the old ones that are deleted at the end.
  if (pages.some(({ path }) => isWikiSubtree(path, to)))
    throw new WikiHierarchyError("A page already exists at that destination. Choose a different name or parent.");
  const moved = pages.map(({ path }) => path).filter((path) => isWikiSubtree(path, from));
  // Moving "a" to "b/a" maps "a" to "b/a" and "a/x" to "b/a/x".
  const targets = new Map(moved.map((path) => [path, to + path.slice(from.length)]));
  // The destination may fit while a subpage does not, since each path grows by the same length.
  if ([...targets.values()].some((path) => path.length > WIKI_PATH_MAX))
    throw new WikiHierarchyError(`Moving these subpages would exceed the ${WIKI_PATH_MAX}-character page path limit.`);

  await ensureWikiAncestors(folder, to);
  // Goes over all pages: those that move are written at their new paths, and others only if a link
  // in them changed.
  await redirectLinks(folder, { pages, names, targets, linkScope, newPath: (path) => targets.get(path) ?? path });
  // Comes last, so that a failure while writing leaves the old files in place.
  await removePages(folder, moved);
}

export type WikiRemoval = { path: string; replacementPath: string | null; linkScope: WikiLinkScope };

/** Deletes a page with its subpages. Links to them lead to the replacement, and without one there may be none. */
export async function removeWikiSubtree(
  folder: string,
  { path: root, replacementPath, linkScope }: WikiRemoval,
): Promise<void> {
  const { pages, names } = await readTree(folder);
  if (!pages.some(({ path }) => path === root)) throw new WikiHierarchyError("The page to archive does not exist.");
  const removed = pages.map(({ path }) => path).filter((path) => isWikiSubtree(path, root));
  // Links from within the removed section neither block the removal nor get rewritten, as those
  // pages go anyway.
  const remaining = pages.filter(({ path }) => !isWikiSubtree(path, root));
  if (replacementPath !== null && !remaining.some(({ path }) => path === replacementPath))
    throw new WikiHierarchyError("Choose an existing replacement page outside the archived section.");
  if (replacementPath === null && (await hasLinkInto(root, { pages: remaining, names, linkScope })))
    throw new WikiHierarchyError(
      "This page or its subpages have inbound links. Choose a replacement page before archiving the section.",
    );
  if (replacementPath !== null) {
    // Every removed page, at whatever depth, leads to the same replacement.
    const targets = new Map(removed.map((path) => [path, replacementPath]));
    await redirectLinks(folder, { pages: remaining, names, targets, linkScope, newPath: (path) => path });
  }
  await removePages(folder, removed);
}

/**
 * The names may cover more pages than the list: a removal looks through the remaining pages only,
 * but resolves their links among all.
 */
type LinkedPages = { pages: readonly WikiPage[]; names: WikiPageNames; linkScope: WikiLinkScope };

async function hasLinkInto(root: string, { pages, names, linkScope }: LinkedPages): Promise<boolean> {
  const slices = new TimeSlices();
  for (const { path, markdown } of pages) {
    for (const link of extractWikiLinks(markdown)) {
      const { resolvedPath } = resolveWikiLink(link, path, names);
      // A link that resolves to no page cannot block a removal, nor can one outside the scope.
      if (resolvedPath !== null && isWikiSubtree(resolvedPath, root) && isWikiLinkInScope(link, linkScope)) return true;
    }
    await slices.pause();
  }
  return false;
}

/**
 * The targets say where links lead, and newPath says where a page is written. A move changes both;
 * a removal changes only the links, and the remaining pages stay where they are.
 */
type Redirection = LinkedPages & { targets: ReadonlyMap<string, string>; newPath: (path: string) => string };

/** Leads the links of these pages to their new targets, and writes those pages that change or move. */
async function redirectLinks(
  folder: string,
  { pages, names, targets, linkScope, newPath }: Redirection,
): Promise<void> {
  const slices = new TimeSlices();
  await mapConcurrent(pages, FILES_AT_ONCE, async ({ path, markdown }) => {
    // The page goes by its old path here, matching the names and the keys of the targets, which
    // are from before the move.
    const rewritten = rewriteWikiTargets(markdown, {
      currentPath: path,
      pages: names,
      targets,
      scope: linkScope,
    });
    // A page that moves is written even if its text is the same, because its old file will be
    // deleted.
    if (newPath(path) !== path || rewritten !== markdown) await writePage(folder, newPath(path), rewritten);
    await slices.pause();
  });
}

/**
 * Removes files only. Folders left empty stay, and pagePaths passes over them. A file that is
 * already gone makes this fail.
 */
async function removePages(folder: string, paths: readonly string[]): Promise<void> {
  await mapConcurrent(paths, FILES_AT_ONCE, (path) => rm(join(folder, pageFilePath(path))));
}
