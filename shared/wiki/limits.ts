export const WIKI_PATH_MAX = 300;
/** Holds for the page's file in bytes, and for its Markdown in characters while it travels. */
export const WIKI_PAGE_MAX_BYTES = 512_000;
export const WIKI_PAGE_TOO_LARGE = "Wiki pages are limited to 500 KB";

export const WIKI_ASSET_NAME_MAX = 200;
export const WIKI_ASSET_MAX_BYTES = 10 * 1_024 * 1_024;
/** The largest image in base64. */
export const MAX_ASSET_BASE64_CHARS = 4 * Math.ceil(WIKI_ASSET_MAX_BYTES / 3);

export const WIKI_SEARCH_QUERY_MAX = 200;
export const WIKI_SEARCH_TAGS_MAX = 20;
export const WIKI_HISTORY_LIMIT = 1_000;

/** How many results a search gives. */
export function wikiSearchLimit(asked = 30): number {
  return Math.min(asked, 100);
}
