import type { AppWindow, Sender } from "#platform/types.ts";
import { isAppPage } from "../windows/app-page.ts";

/** Lets only the window app itself pass: not another page in its window, and no frame within its page. */
export function assertTrusted(sender: Sender, window: AppWindow | null): void {
  const isAppWindow = window !== null && sender.window === window && !window.state().destroyed;
  if (!isAppWindow || !sender.mainFrame || !isAppPage(sender.url)) throw new Error("Untrusted desktop request.");
}
