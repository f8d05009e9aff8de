/*
 * Stores values in one window, kills Chromium before it has to have written them to the disk, and
 * reads them in a second window of the same platform. The platform outlives the browser, so what
 * it noted of the changes can reach the new one.
 */
import { readlinkSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestPlatform, type PlatformFixture } from "#test/loopback-platform.ts";
import { describeWith } from "#test/machine.ts";

describeWith("Chromium", "what pages store", () => {
  let fixture: PlatformFixture;
  beforeAll(async () => {
    fixture = await openTestPlatform();
    fixture.platform.serveScheme("tarn-local", async () => {
      return new Response("<title>Own</title>", { headers: { "content-type": "text/html" } });
    });
  });
  afterAll(() => fixture?.close());

  async function open() {
    const size = { width: 500, height: 400, minWidth: 1, minHeight: 1 };
    const window = fixture.platform.createWindow({ ...size, title: "", bridge: true, firstClick: true });
    await window.load("tarn-local://app/index.html");
    return window;
  }

  test("outlives a crash of the browser right after, and is put back once", async () => {
    const window = await open();
    // Chromium tells of it after the script has ended: main, and then the page's other frames.
    await window.run(`new Promise((resolve) => {
      const other = document.body.appendChild(document.createElement("iframe")).contentWindow;
      other.addEventListener("storage", ({ key, newValue }) => key === "gone" && newValue === null && resolve());
      other.localStorage.length;
      localStorage.tabs = "one"; localStorage.tabs = "one two"; localStorage.gone = 1; delete localStorage.gone;
    })`);
    let isClosed = false;
    window.on("closed", () => {
      isClosed = true;
    });
    // The lock is a symbolic link whose target ends in the process id. A host name may hold
    // hyphens itself, so the last part counts: `my-host-1234` gives 1234.
    const holder = readlinkSync(join(fixture.folder, "data/chromium/SingletonLock"));
    // SIGKILL cannot be caught, so Chromium gets no chance to save anything on its way out.
    process.kill(Number(holder.split("-").at(-1)), "SIGKILL");
    await expect.poll(() => isClosed).toBe(true);

    const next = await open();
    const read = () => next.run("[localStorage.tabs, localStorage.gone ?? null]");
    expect(await read()).toEqual(["one two", null]);
    await next.run(`localStorage.tabs = "three"`);
    // The script that puts changes back runs again in this document. It finds its own id noted in
    // the storage and leaves "three" alone, where a second mending would bring back "one two".
    await next.load("tarn-local://app/index.html?again");
    expect(await read()).toEqual(["three", null]);
  });
});
