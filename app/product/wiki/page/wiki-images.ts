import type { WikiRead } from "#ipc/wiki.ts";

/** Where the window finds an image that a page names: the wiki's own come with the page. */
export function wikiImageAddress(source: string, assets: WikiRead["assets"]): string {
  const path = /(?:^|\/)(assets\/[^?#]+)/.exec(source)?.[1];
  return assets.find((asset) => asset.path === path)?.url ?? source;
}
