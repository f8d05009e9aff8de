/*
 * Turns the Markdown of pages into the rows of the wiki index. All pages are parsed first, because
 * a link can lead to a page that comes later in the list; only then are the names collected and
 * the links of each page resolved against them. Both passes pause through `TimeSlices` after each
 * page, so a caller has to expect other work to run before the rows are complete.
 */
import { TimeSlices } from "../runtime/time-slices.ts";
import type { WikiLinkScope, WikiPageIdentity } from "./links.ts";
import { isWikiLinkInScope, resolveWikiLink, WikiPageNames } from "./links.ts";
import type { WikiMarkdown } from "./markdown.ts";
import { parseWikiMarkdown } from "./markdown.ts";

export type WikiPageFile = { pagePath: string; markdown: string };

export type WikiIndexRow = {
  path: string;
  title: string;
  aliases: string[];
  tags: string[];
  excerpt: string;
  search_text: string;
  size_bytes: number;
  outgoing_links: { path: string; heading: string | null; embed: boolean }[];
  broken_links: { target: string; ambiguous: boolean }[];
  freshness_date: string | null;
};

/** What the index says of these pages of a space. `indexed` are the other pages that their links may reach. */
export async function wikiPageIndexRows(
  files: readonly WikiPageFile[],
  { space, indexed = [] }: { space: WikiLinkScope; indexed?: readonly WikiPageIdentity[] },
): Promise<WikiIndexRow[]> {
  const pages = await parsePages(files);
  const renewed = new Set(pages.map(({ path }) => path));
  // A page that is being indexed anew counts with its new title and aliases only. If its old entry
  // stayed, links by a former title would still resolve.
  const names = new WikiPageNames([...indexed.filter(({ path }) => !renewed.has(path)), ...pages]);
  const slices = new TimeSlices();
  const rows = [];
  for (const page of pages) {
    rows.push(indexRow(page, names, space));
    await slices.pause();
  }
  return rows;
}

export type WikiPage = WikiMarkdown & { path: string; markdown: string };

/** Reads the texts of pages. Thousands of them do not hold up what else there is to do. */
export async function parsePages(files: readonly WikiPageFile[]): Promise<WikiPage[]> {
  const slices = new TimeSlices();
  const pages = [];
  for (const { pagePath, markdown } of files) {
    pages.push({ path: pagePath, markdown, ...parseWikiMarkdown(markdown, pagePath) });
    await slices.pause();
  }
  return pages;
}

function indexRow(page: WikiPage, names: WikiPageNames, space: WikiLinkScope): WikiIndexRow {
  const { path, title, aliases, tags, excerpt } = page;
  const row: WikiIndexRow = {
    path,
    title,
    aliases,
    tags,
    excerpt,
    search_text: page.body,
    size_bytes: new TextEncoder().encode(page.markdown).length,
    outgoing_links: [],
    broken_links: [],
    freshness_date: page.freshness,
  };
  for (const link of page.links) {
    // Links into another space are left out altogether; they are not counted as broken.
    if (!isWikiLinkInScope(link, space)) continue;
    const { resolvedPath, ambiguous, target, heading, embed } = resolveWikiLink(link, path, names);
    // Null covers both no match and several. `ambiguous` keeps them apart, so a later change of
    // names can settle either.
    if (resolvedPath === null)
      row.broken_links.push({
        target,
        ambiguous,
      });
    else
      row.outgoing_links.push({
        path: resolvedPath,
        heading,
        embed,
      });
  }
  return row;
}
