import type { WikiPageIdentity } from "./links.ts";
import { resolveWikiLink, WikiPageNames } from "./links.ts";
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

/** What the index says of these pages. `indexed` are the other pages that their links may reach. */
export function wikiPageIndexRows(
  files: readonly WikiPageFile[],
  indexed: readonly WikiPageIdentity[] = [],
): WikiIndexRow[] {
  const pages = files.map(({ pagePath, markdown }) => ({
    path: pagePath,
    size: new TextEncoder().encode(markdown).length,
    ...parseWikiMarkdown(markdown, pagePath),
  }));
  const renewed = new Set(pages.map(({ path }) => path));
  const names = new WikiPageNames([...indexed.filter(({ path }) => !renewed.has(path)), ...pages]);
  return pages.map(({ path, title, aliases, tags, excerpt, body, size, links, freshness }) => {
    const row: WikiIndexRow = {
      path,
      title,
      aliases,
      tags,
      excerpt,
      search_text: body,
      size_bytes: size,
      outgoing_links: [],
      broken_links: [],
      freshness_date: freshness,
    };
    for (const link of links) {
      const { resolvedPath, ambiguous, target, heading, embed } = resolveWikiLink(link, path, names);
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
  });
}

type Linking = Pick<WikiIndexRow, "outgoing_links">;

export function wikiBacklinksOf<Row extends Linking & { path: string; title: string }>(
  rows: readonly Row[],
  target: string,
): { path: string; title: string }[] {
  return rows
    .filter(({ outgoing_links }) => outgoing_links.some(({ path }) => path === target))
    .map(({ path, title }) => ({ path, title }));
}

/** The results that no page links to. */
export function withoutInboundLinks<Result extends { path: string }>(
  results: readonly Result[],
  rows: readonly Linking[],
): Result[] {
  const linked = new Set(rows.flatMap(({ outgoing_links }) => outgoing_links.map(({ path }) => path)));
  return results.filter(({ path }) => !linked.has(path));
}
