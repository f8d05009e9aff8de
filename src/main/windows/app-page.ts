import { RENDERER_URL } from "#shared/links/app-origin.ts";

/** Whether an address is the window app's own page, at whatever route. Other documents of its origin are not. */
export function isAppPage(url: string): boolean {
  return url.split("#")[0] === RENDERER_URL;
}
