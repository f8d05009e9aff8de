import { RENDERER_URL } from "#shared/links/app-origin.ts";

/** Whether an address is the window app's own page, at whatever route. Other documents of its origin are not. */
export function isAppPage(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const page = new URL(url);
  page.hash = "";
  return page.href === RENDERER_URL;
}
