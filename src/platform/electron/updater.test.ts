import { createHash } from "node:crypto";
import { EventEmitter, once } from "node:events";
import { writeFile } from "node:fs/promises";
import { createServer, get, request } from "node:http";
import { createRequire } from "node:module";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { UpdaterEvent } from "../types.ts";
import { loadUpdater } from "./updater.ts";

const require = createRequire(import.meta.url);

/** What the updater uses of the shell. Its own updater fetches what is offered to it, as the system's does. */
function standInForShell(userData: string) {
  const native = Object.assign(new EventEmitter(), {
    quitAndInstall: vi.fn(),
    // `this` is `native` here, so `checkForUpdates` later finds this address and these headers in
    // `feed`.
    setFeedURL(feed: { url: string; headers: Record<string, string> }) {
      this.feed = feed;
    },
    feed: { url: "", headers: {} as Record<string, string> },
    // The feed's address answers JSON whose `url` is fetched next, with the same headers. The body
    // becomes the event's only argument.
    async checkForUpdates() {
      const read = async (url: string) => text((await once(get(url, this.feed), "response"))[0]);
      const { url } = JSON.parse(await read(this.feed.url));
      native.emit("update-downloaded", await read(url));
    },
  });
  const app = Object.assign(new EventEmitter(), {
    isPackaged: true,
    whenReady: async () => {},
    getVersion: () => "0.1.0",
    getName: () => "Tarnwick",
    getPath: () => userData,
  });
  const exports = { app, autoUpdater: native, net: { request }, session: { fromPartition: () => ({}) } };
  // A `require` of Electron finds this entry by its resolved path, so the package itself is not
  // run.
  require.cache[require.resolve("electron")] = { exports } as NodeJS.Module;
  return native;
}

test("a newer version in the feed is downloaded, and handed to the system to install", async () => {
  const folder = await temporaryFolder();
  const archive = "the new application";
  const sha512 = createHash("sha512").update(archive).digest("base64");
  const file = `{ url: Tarnwick-0.2.0-x64.zip, sha512: ${sha512}, size: ${archive.length} }`;
  const feed = createServer(({ url }, answer) => {
    answer.end(url?.startsWith("/latest-mac.yml") ? `{ version: 0.2.0, files: [${file}] }` : archive);
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void feed.close());
  await once(feed, "listening");

  vi.stubEnv("HOME", folder);
  const { platform, resourcesPath } = process;
  Object.assign(process, { resourcesPath: folder });
  // electron-updater chooses its updater by the platform when `autoUpdater` is first read, so this
  // has to come earlier. The property is read-only and can't be assigned like `resourcesPath`.
  Object.defineProperty(process, "platform", { value: "darwin" });
  onTestFinished(() => {
    Object.assign(process, { resourcesPath });
    Object.defineProperty(process, "platform", { value: platform });
  });
  const native = standInForShell(folder);
  // `access` fails before electron-updater is imported, so this call leaves nothing behind for the
  // next one.
  await expect(loadUpdater()).rejects.toThrow("ENOENT");
  await writeFile(join(folder, "app-update.yml"), "updaterCacheDirName: tarnwick-updater\n");

  const updater = await loadUpdater(`http://127.0.0.1:${(feed.address() as AddressInfo).port}/`);
  const events: UpdaterEvent[] = [];
  updater.onEvent((event) => events.push(event));
  // Listening starts before the check, since the event may come before `check` settles.
  const handedOver = once(native, "update-downloaded");
  await updater.check();
  expect(await handedOver).toEqual([archive]);
  expect(events.filter(({ kind }) => kind !== "progress")).toEqual([
    { kind: "checking" },
    { kind: "available", version: "0.2.0" },
    { kind: "downloaded", version: "0.2.0" },
  ]);
  updater.quitAndInstall();
  expect(native.quitAndInstall).toHaveBeenCalledOnce();
});
