/*
 * Starts a platform with one window, attaches Playwright to its Chromium through the socket in the
 * platform's folder, and checks what becomes of attempts to take the window elsewhere. The tests
 * share that window, one DevTools session and the list `opened`. The list is never emptied, so the
 * test that compares it whole needs that nothing before it opened an address. A small HTTP server
 * plays the foreign page that the last test puts in a frame.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import type { Browser, CDPSession, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { attachToWindows } from "#test/desktop-tester.ts";
import { openTestPlatform, type PlatformFixture } from "#test/loopback-platform.ts";
import { describeWith } from "#test/machine.ts";

const APP = "http://app.localhost/index.html#/new";

describeWith("Chromium", "a window stays with its page", () => {
  let fixture: PlatformFixture;
  let browser: Browser;
  let page: Page;
  let devTools: CDPSession;
  const opened: string[] = [];

  /** A previewed app, whose page sends the whole window away at a click. */
  const previewed = createServer((_request, response) => {
    response.setHeader("content-type", "text/html");
    response.end(
      `<body onclick="top.location = self.URL.createObjectURL(new Blob(['fake'], { type: 'text/html' }))">App`,
    );
  });
  let port = 0;

  beforeAll(async () => {
    fixture = await openTestPlatform();
    const { platform, folder } = fixture;
    platform.serveScheme("tarn-local", async () => {
      return new Response("<title>Own</title><body>", { headers: { "content-type": "text/html" } });
    });
    const size = { width: 800, height: 600, minWidth: 1, minHeight: 1 };
    const window = platform.createWindow({ ...size, title: "", bridge: true, firstClick: true });
    window.onOpenWindow((url) => opened.push(url));
    window.onNavigate((url) => url.startsWith("tarn-local://app/"));
    await window.load("tarn-local://app/index.html#/new");

    browser = await attachToWindows(join(folder, "test.sock"));
    page = browser.contexts()[0]!.pages()[0]!;
    devTools = await page.context().newCDPSession(page);
    // Port 0 lets the system pick a free one, so the number can be read only once the server
    // listens.
    await new Promise<void>((resolve) => previewed.listen(0, "127.0.0.1", resolve));
    port = (previewed.address() as AddressInfo).port;
  });
  afterAll(async () => {
    await browser?.close();
    await fixture?.close();
    previewed.close();
  });

  /** The addresses of all pages that Chromium shows. */
  async function shown(): Promise<string[]> {
    const { targetInfos } = await devTools.send("Target.getTargets");
    return targetInfos.filter(({ type }) => type === "page").map(({ url }) => url);
  }

  async function drop(data: { items: { mimeType: string; data: string }[]; files: string[] }): Promise<void> {
    for (const type of ["dragEnter", "dragOver", "drop"] as const) {
      await devTools.send("Input.dispatchDragEvent", { type, x: 9, y: 9, data: { ...data, dragOperationsMask: 1 } });
    }
  }

  test("there is nothing to go back to before the first page", async () => {
    await page.evaluate("history.back()");
    expect((await devTools.send("Page.getNavigationHistory")).entries.map(({ url }) => url)).toEqual([APP]);
  });

  test("the person can load it anew", async () => {
    // A global lives as long as its document, so its absence after the reload proves that a new
    // document was loaded.
    await page.evaluate("window.before = true");
    await page.reload();
    expect(await page.evaluate("typeof before")).toBe("undefined");
  });

  test("what a person opens beside it is told to the application, and never shown", async () => {
    // The link never joins the document, so no listener on the page's document sees the click.
    // What follows is the link's own action with the key held.
    const click = (href: string, key: string) =>
      page.evaluate(`Object.assign(document.createElement("a"), { href: "${href}" })
        .dispatchEvent(new MouseEvent("click", { ${key}: true, cancelable: true }))`);
    await click("http://localhost:1/tab", "ctrlKey");
    await click("#/settings", "shiftKey");
    await drop({ items: [], files: [import.meta.filename] });
    await drop({ items: [{ mimeType: "text/uri-list", data: "http://localhost:1/link" }], files: [] });
    await expect
      .poll(() => opened)
      .toEqual([
        "http://localhost:1/tab",
        "tarn-local://app/index.html#/settings",
        `file://${import.meta.filename}`,
        "http://localhost:1/link",
      ]);
    await expect.poll(shown).toEqual([APP]);
  });

  test("a frame that sends it away does not keep it", async () => {
    await page.evaluate(`(() => {
      const frame = Object.assign(document.createElement("iframe"), { src: "http://127.0.0.1:${port}/" });
      document.body.append(frame);
      return new Promise((resolve) => (frame.onload = resolve));
    })()`);
    // The wait begins before the click, or a quick navigation could pass unheard. It also proves
    // that the window really left: without it the checks below could pass on a page that never
    // moved.
    const left = page.waitForEvent("framenavigated", (frame) => frame.url().startsWith("blob:"));
    await page.frameLocator("iframe").getByText("App").click();
    await left;
    await expect.poll(shown).toEqual([APP]);
    // The title comes from the served document, so the app itself is back and not just its
    // address.
    await expect.poll(() => page.title()).toBe("Own");
  });
});
