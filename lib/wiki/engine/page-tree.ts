import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join, relative, sep } from "node:path";
import { mapConcurrent } from "#shared/map-concurrent.ts";
import { WIKI_PATH_MAX } from "#shared/wiki/limits.ts";
import { WikiHierarchyError } from "../hierarchy-error.ts";
import type { WikiPageFile } from "../index-rows.ts";
import type { WikiLinkScope } from "../links.ts";
import { extractWikiLinks, isWikiLinkInScope, resolveWikiLink, rewriteWikiTargets, WikiPageNames } from "../links.ts";
import { parseWikiMarkdown } from "../markdown.ts";
import { isWikiSubtree, pageFilePath, wikiAncestorPaths } from "../paths.ts";

const FILES_AT_ONCE = 32;

export async function hasPage(folder: string, path: string): Promise<boolean> {
  try {
    await stat(join(folder, pageFilePath(path)));
    return true;
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

export async function writePage(folder: string, path: string, markdown: string): Promise<void> {
  const file = join(folder, pageFilePath(path));
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, markdown);
}

/** Makes the pages that are missing above a page, and answers their paths, the topmost first. */
export async function ensureWikiAncestors(folder: string, path: string): Promise<string[]> {
  const created = [];
  for (const ancestor of wikiAncestorPaths(path)) {
    if (await hasPage(folder, ancestor)) continue;
    await writePage(folder, ancestor, `# ${titleFromPath(ancestor)}\n`);
    created.push(ancestor);
  }
  return created;
}

export function titleFromPath(path: string): string {
  const [first = "", ...rest] = path.slice(path.lastIndexOf("/") + 1).replace(/[-_]/g, " ");
  return first.toUpperCase() + rest.join("");
}

/** Every page of a working folder, or those with the given paths. */
export async function readPageFiles(folder: string, paths?: readonly string[]): Promise<WikiPageFile[]> {
  return mapConcurrent(paths ?? (await pagePaths(join(folder, "pages"))), FILES_AT_ONCE, async (pagePath) => ({
    pagePath,
    markdown: await readFile(join(folder, "pages", `${pagePath}.md`), "utf8"),
  }));
}

async function pagePaths(pages: string): Promise<string[]> {
  try {
    const entries = await readdir(pages, { recursive: true, withFileTypes: true });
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
  const files = await readPageFiles(folder);
  const pages = files.map(({ pagePath, markdown }) => ({ path: pagePath, ...parseWikiMarkdown(markdown, pagePath) }));
  return { files, names: new WikiPageNames(pages) };
}

export type WikiMove = { from: string; to: string; linkScope: WikiLinkScope };

/** Moves a page with its subpages, and has every link to them lead to their new places. */
export async function moveWikiSubtree(folder: string, { from, to, linkScope }: WikiMove): Promise<void> {
  if (from === to) return;
  if (isWikiSubtree(to, from))
    throw new WikiHierarchyError("A page cannot be moved beneath itself or one of its subpages.");
  const { files, names } = await readTree(folder);
  if (!files.some(({ pagePath }) => pagePath === from))
    throw new WikiHierarchyError("The page to move does not exist.");
  if (files.some(({ pagePath }) => isWikiSubtree(pagePath, to)))
    throw new WikiHierarchyError("A page already exists at that destination. Choose a different name or parent.");
  const moved = files.map(({ pagePath }) => pagePath).filter((path) => isWikiSubtree(path, from));
  const targets = new Map(moved.map((path) => [path, to + path.slice(from.length)]));
  if ([...targets.values()].some((path) => path.length > WIKI_PATH_MAX))
    throw new WikiHierarchyError(`Moving these subpages would exceed the ${WIKI_PATH_MAX}-character page path limit.`);

  await ensureWikiAncestors(folder, to);
  await mapConcurrent(files, FILES_AT_ONCE, async ({ pagePath, markdown }) => {
    const rewritten = rewriteWikiTargets(markdown, {
      currentPath: pagePath,
      pages: names,
      targets,
      scope: linkScope,
    });
    const path = targets.get(pagePath) ?? pagePath;
    if (path !== pagePath || rewritten !== markdown) await writePage(folder, path, rewritten);
  });
  await removePages(folder, moved);
}

export type WikiRemoval = { path: string; replacementPath: string | null; linkScope: WikiLinkScope };

/** Deletes a page with its subpages. Links to them lead to the replacement, and without one there may be none. */
export async function removeWikiSubtree(
  folder: string,
  { path, replacementPath, linkScope }: WikiRemoval,
): Promise<void> {
  const { files, names } = await readTree(folder);
  if (!files.some(({ pagePath }) => pagePath === path))
    throw new WikiHierarchyError("The page to archive does not exist.");
  const removed = files.map(({ pagePath }) => pagePath).filter((page) => isWikiSubtree(page, path));
  const remaining = files.filter(({ pagePath }) => !isWikiSubtree(pagePath, path));
  if (replacementPath !== null && !remaining.some(({ pagePath }) => pagePath === replacementPath))
    throw new WikiHierarchyError("Choose an existing replacement page outside the archived section.");

  const leadsToRemoved = ({ pagePath, markdown }: WikiPageFile) =>
    extractWikiLinks(markdown).some((link) => {
      const { resolvedPath } = resolveWikiLink(link, pagePath, names);
      return resolvedPath !== null && isWikiSubtree(resolvedPath, path) && isWikiLinkInScope(link, linkScope);
    });
  const linking = remaining.filter(leadsToRemoved);
  if (replacementPath === null && linking.length > 0)
    throw new WikiHierarchyError(
      "This page or its subpages have inbound links. Choose a replacement page before archiving the section.",
    );

  await removePages(folder, removed);
  const targets = new Map(removed.map((page) => [page, replacementPath ?? ""]));
  for (const { pagePath, markdown } of linking) {
    const rewritten = rewriteWikiTargets(markdown, {
      currentPath: pagePath,
      pages: names,
      targets,
      scope: linkScope,
    });
    await writePage(folder, pagePath, rewritten);
  }
}

async function removePages(folder: string, paths: readonly string[]): Promise<void> {
  await mapConcurrent(paths, FILES_AT_ONCE, (path) => rm(join(folder, pageFilePath(path))));
}
