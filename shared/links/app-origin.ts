/** The scheme of the window app's page; its host `thread` carries thread links. */
export const RENDERER_SCHEME = "tarn-local";
const RENDERER_HOST = "app";
export const LOCAL_APP_ORIGIN = `${RENDERER_SCHEME}://${RENDERER_HOST}`;
export const RENDERER_URL = `${LOCAL_APP_ORIGIN}/index.html`;

/** Whether an address belongs to the window app. The `origin` of such a URL reads "null" outside of pages. */
export function isRendererOrigin(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const { protocol, host } = new URL(url);
  return `${protocol}//${host}` === LOCAL_APP_ORIGIN;
}

/**
 * All that is there for documents without an origin, which the application frames in a sandbox. Any other page can frame
 * one too, so that it is no proof of anything.
 */
const SANDBOXED_FILES = /^\/(?:a\/[^/]+\/files|api\/workspace\/artifacts|api\/sandboxed-frames|frame-runtime)\//;

/** Whether an address belongs to the window app but is for what others wrote. */
export function isSandboxedFile(url: string): boolean {
  return isRendererOrigin(url) && SANDBOXED_FILES.test(new URL(url).pathname);
}
