import type { DevToolsSession } from "./devtools.ts";

const ROW_MAX = 3;
const ROW_PAUSE_MS = 1_000;

/**
 * Ends the page of a frame that tells or asks the person something again as soon as they have answered. It could go on
 * without end, and nobody can use the window meanwhile.
 */
export function endFramesThatNag(session: DevToolsSession, mainFrame: string): void {
  let row = 0;
  let closedAt = 0;
  session.on("Page.javascriptDialogClosed", () => {
    closedAt = Date.now();
  });
  session.on("Page.javascriptDialogOpening", ({ frameId }) => {
    row = Date.now() - closedAt < ROW_PAUSE_MS ? row + 1 : 1;
    if (row <= ROW_MAX || frameId === mainFrame) return;
    // Whatever of it is gone by now needs no end.
    session.send("Page.navigate", { url: "about:blank", frameId }).catch(() => {});
    session.send("Page.handleJavaScriptDialog", { accept: false }).catch(() => {});
  });
}
