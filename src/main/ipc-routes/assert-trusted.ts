import type { AppWindow, Sender } from "#platform/types.ts";
import { RENDERER_URL } from "#shared/links/app-origin.ts";

/** Lets only the window app itself pass: not another page in its window, and no frame within its page. */
export function assertTrusted(sender: Sender, window: AppWindow | null): void {
  const isAppWindow = window !== null && sender.window === window && !window.state().destroyed;
  if (!isAppWindow || !sender.mainFrame || !isAppPage(sender.url)) throw new Error("Untrusted desktop request.");
}

function isAppPage(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const page = new URL(url);
  page.hash = "";
  return page.href === RENDERER_URL;
}
