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

/** The path of an artifact's file. Under a revision it stays what it is, and the viewer's own scripts run in its pages. */
export function artifactFileUrl(slug: string, path: string, revision?: string): string {
  const below = revision === undefined ? "" : `__revision__/${encodeURIComponent(revision)}/`;
  return `/a/${encodeURIComponent(slug)}/files/${below}${path.split("/").map(encodeURIComponent).join("/")}`;
}
