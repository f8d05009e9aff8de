import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { isWikiSubtree, normalizeWikiPath, wikiParentPath } from "#lib/wiki/paths.ts";
import type { WikiScope } from "#shared/wiki/inputs.ts";
import { wikiSearchLimit } from "#shared/wiki/limits.ts";
import type { PageIndex, SearchedPage, WikiSearchResult } from "./page-index.ts";

export type WikiSearch = {
  /** Without one, every space is searched. */
  scope?: WikiScope | undefined;
  query?: string | undefined;
  pathPrefix?: string | undefined;
  /** The page right above; null for the topmost pages. */
  parentPath?: string | null | undefined;
  tags?: readonly string[] | undefined;
  brokenOnly?: boolean | undefined;
  orphanedOnly?: boolean | undefined;
  limit?: number | undefined;
};

/** What a page must have to be found. */
export type PageFilter = (page: SearchedPage) => boolean;

/** Fails for paths that no page can have. */
export function pageFilter({ parentPath, pathPrefix, query = "", tags = [], brokenOnly }: WikiSearch): PageFilter {
  const parent = parentPath && normalizeWikiPath(parentPath);
  const root = pathPrefix && normalizeWikiPath(pathPrefix);
  const text = query.trim().toLowerCase();
  const words = text.match(/[\p{L}\p{N}]+/gu) ?? [];
  return (page) => {
    if (parent !== undefined && wikiParentPath(page.path) !== parent) return false;
    if (root && !isWikiSubtree(page.path, root)) return false;
    if (brokenOnly && !page.isBroken) return false;
    if (tags.length > 0 && !tags.every((tag) => page.tags().includes(tag))) return false;
    if (!text) return true;
    const names = [page.title, page.excerpt, page.path, page.aliases().join(" ")];
    if (names.some((name) => name.toLowerCase().includes(text))) return true;
    if (words.length === 0) return false;
    const body = page.text().toLowerCase();
    return words.every((word) => hasWord(body, word));
  };
}

const ENDS_IN_WORD = /[\p{L}\p{N}]$/u;
const BEGINS_WITH_WORD = /^[\p{L}\p{N}]/u;
/** Written without blanks between words, or with particles behind them. */
const RUNS_ON =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u;

/** Whether the word stands in a text by itself, and not as a part of a longer one, where its script shows that. */
function hasWord(text: string, word: string): boolean {
  if (RUNS_ON.test(word)) return text.includes(word);
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + word.length)) {
    const end = at + word.length;
    const before = text.slice(Math.max(0, at - 2), at);
    if (!ENDS_IN_WORD.test(before) && !BEGINS_WITH_WORD.test(text.slice(end, end + 2))) return true;
  }
  return false;
}

/** The latest changed pages that the search finds, without holding up what else there is to do. */
export async function searchPages(
  index: PageIndex,
  spaceIds: readonly string[],
  { search, filter }: { search: WikiSearch; filter: PageFilter },
): Promise<WikiSearchResult[]> {
  const linked = search.orphanedOnly ? index.linkedPaths(spaceIds) : null;
  const limit = wikiSearchLimit(search.limit);
  const found: string[] = [];
  const slices = new TimeSlices();
  for (const page of index.searchedPages(spaceIds)) {
    if (found.length === limit) break;
    if (!linked?.has(page.path) && filter(page)) found.push(page.id);
    await slices.pause();
  }
  return index.searchResults(found);
}
