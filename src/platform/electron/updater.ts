import { access } from "node:fs/promises";
import { join } from "node:path";
import type { Updater } from "../types.ts";

/** Reads the feed that the packager writes, or another one like it. */
export async function loadUpdater(feed?: string): Promise<Updater> {
  // Only a build that was made with a feed has this, and without it nothing can be downloaded.
  await access(join(process.resourcesPath, "app-update.yml"));
  const { autoUpdater } = await import("electron-updater");
  autoUpdater.logger = null;
  if (feed) autoUpdater.setFeedURL({ provider: "generic", url: feed });
  return {
    onEvent(listener) {
      autoUpdater.on("checking-for-update", () => listener({ kind: "checking" }));
      autoUpdater.on("update-not-available", () => listener({ kind: "none" }));
      autoUpdater.on("update-available", ({ version }) => listener({ kind: "available", version }));
      autoUpdater.on("download-progress", ({ percent }) => listener({ kind: "progress", percent }));
      autoUpdater.on("update-downloaded", ({ version }) => listener({ kind: "downloaded", version }));
      // What follows its first line is for developers.
      autoUpdater.on("error", ({ message }) => listener({ kind: "error", message: message.split("\n")[0]! }));
    },
    async check() {
      await (await autoUpdater.checkForUpdates())?.downloadPromise;
    },
    quitAndInstall: () => autoUpdater.quitAndInstall(),
  };
}
