import type { WikiScope } from "#shared/wiki/inputs.ts";

/** The window's address of a page, which links between pages carry too. */
export function wikiPageHref(path: string, scope: { project: string } | { scope: "org" }): string {
  return `/app/wiki?${new URLSearchParams(Object.entries({ path, ...scope }))}`;
}

export function wikiPageUrl(path: string, scope: WikiScope): string {
  return wikiPageHref(path, scope.kind === "project" ? { project: scope.projectId } : { scope: "org" });
}
