/*
 * Feeds the dialog events by hand through a plain event emitter whose `send` only records, then
 * checks which commands go out and in what order.
 */
import { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import type { DevToolsSession } from "./devtools.ts";
import { endFramesThatNag } from "./frame-dialogs.ts";

test("a page in a frame may tell the person three things in a row, and the window's own page as many as it likes", () => {
  const send = vi.fn(async (_method: string, _params: object) => ({}));
  const session = Object.assign(new EventEmitter(), { send });
  endFramesThatNag(session as unknown as DevToolsSession, "main");
  const ask = (frameId: string) => {
    session.emit("Page.javascriptDialogOpening", { frameId });
    session.emit("Page.javascriptDialogClosed");
  };
  for (let count = 0; count < 5; count++) ask("main");
  expect(send).not.toHaveBeenCalled();
  // The clock now stands still a minute ahead, past the pause of 1000 ms, so the main page's row
  // of five ends: the frame's dialogs count 1, 2, 3, and the fourth exceeds the limit.
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 60_000);
  for (let count = 0; count < 3; count++) ask("frame");
  expect(send).not.toHaveBeenCalled();
  ask("frame");
  expect(send.mock.calls).toEqual([
    ["Page.navigate", { url: "about:blank", frameId: "frame" }],
    ["Page.handleJavaScriptDialog", { accept: false }],
  ]);
  vi.restoreAllMocks();
});
