import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { autoUpdater } from "electron";
import type { Updater } from "../types.ts";

/** In the resources of an installed build: the address of its feed. */
const FEED_FILE = "update-feed.txt";

/**
 * The shell's own updater. It always downloads what it finds, tells the version only once that is done, and never how
 * far a download is.
 */
export async function loadUpdater(feed?: string): Promise<Updater> {
  const url = feed ?? (await readFile(join(process.resourcesPath, FEED_FILE), "utf8")).trim();
  let downloaded = false;
  autoUpdater.on("update-downloaded", () => {
    downloaded = true;
  });
  autoUpdater.on("error", () => {
    downloaded = false;
  });
  return {
    autoDownload: true,
    on(event, listener) {
      if (event === "checking") autoUpdater.on("checking-for-update", () => listener({}));
      if (event === "available") autoUpdater.on("update-available", () => listener({}));
      if (event === "none") autoUpdater.on("update-not-available", () => listener({}));
      if (event === "downloaded") {
        autoUpdater.on("update-downloaded", (_event, _notes, version) => listener({ version }));
      }
      if (event === "error") autoUpdater.on("error", listener);
    },
    async check() {
      // Another check would download the same update again.
      if (downloaded) return;
      if (!autoUpdater.getFeedURL()) autoUpdater.setFeedURL({ url, serverType: "json" });
      autoUpdater.checkForUpdates();
    },
    quitAndInstall: () => autoUpdater.quitAndInstall(),
  };
}
