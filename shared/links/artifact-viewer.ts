import { isRendererOrigin, LOCAL_APP_ORIGIN } from "./app-origin.ts";

const VIEWER_PATH = /^\/a\/([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\/?$/i;

/** The artifact that an address on the app origin shows in the artifact viewer, or null. */
export function artifactViewerSlug(url: string): string | null {
  if (!isRendererOrigin(url)) return null;
  return VIEWER_PATH.exec(new URL(url).pathname)?.[1]?.toLowerCase() ?? null;
}

/** Where the artifact viewer shows the artifact, in its newest revision unless one is named. */
export function artifactUrl(slug: string, revision?: string): string {
  return `${LOCAL_APP_ORIGIN}/a/${slug}${revision === undefined ? "" : `?revision=${revision}`}`;
}
