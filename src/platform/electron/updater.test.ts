import { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import { loadUpdater } from "./updater.ts";

const { autoUpdater } = vi.hoisted(() => ({
  autoUpdater: {} as EventEmitter & Record<string, ReturnType<typeof vi.fn>>,
}));
vi.mock("electron", () => ({ autoUpdater }));

test("an update is downloaded once, and looked for again after it failed", async () => {
  const checkForUpdates = vi.fn();
  let feed = "";
  Object.assign(autoUpdater, EventEmitter.prototype, {
    checkForUpdates,
    getFeedURL: () => feed,
    setFeedURL: ({ url }: { url: string }) => {
      feed = url;
    },
  });
  const updater = await loadUpdater("https://example.com/feed.json");
  const downloaded = vi.fn();
  updater.on("downloaded", downloaded);
  await updater.check();
  expect(feed).toBe("https://example.com/feed.json");
  autoUpdater.emit("update-downloaded", {}, "Notes", "1.2.0");
  expect(downloaded).toHaveBeenCalledExactlyOnceWith({ version: "1.2.0" });
  await updater.check();
  expect(checkForUpdates).toHaveBeenCalledTimes(1);
  autoUpdater.emit("error", new Error("The disk is full."));
  await updater.check();
  expect(checkForUpdates).toHaveBeenCalledTimes(2);
});
