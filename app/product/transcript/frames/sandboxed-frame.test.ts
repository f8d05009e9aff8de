/*
 * Checks in Chromium that an agent's document in its frame can talk with the window but cannot
 * bring the frame to a server on the same machine. Each test gets a real server that notes what it
 * is asked, and a built page that runs under the application's own policy. Documents come from the
 * real store, with the application's origin exchanged for that of the test page on the way.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { LOCAL_APP_ORIGIN } from "#shared/links/app-origin.ts";
import type { SandboxedFrameKind } from "#shared/transcript/sandboxed-frames.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { RENDERER_CSP } from "../../../../src/main/protocol/window-policy.ts";
import { SandboxedFrames } from "../../../../src/main/side-windows/sandboxed-frames.ts";

describeWith("Chromium", "a document of an agent in its frame", () => {
  const built = builtPage("product/transcript/frames/fixtures/frame.html");
  /** An app of a thread, which any page on this machine could ask. */
  let app: Server;
  const asked: string[] = [];
  beforeEach(async () => {
    // The list is shared by the tests, so it is emptied before each.
    asked.length = 0;
    app = createServer((request, response) => {
      asked.push(request.url!);
      response.end("taken");
    });
    // Port 0 lets the system choose a free port, which the test reads from the server's address
    // later.
    await new Promise<void>((listening) => app.listen(0, "127.0.0.1", listening));
  });
  afterEach(() => void app.close());

  /** The window's page under the window's own policy, with main's store of documents behind it. */
  async function open(): Promise<Page> {
    const frames = new SandboxedFrames();
    return built.open({
      async prepare(page) {
        // Cuts the application's origin off the address, leaving a path that the page can ask of
        // its own origin.
        await page.exposeFunction("address", (kind: SandboxedFrameKind, document: string) =>
          frames.register(kind, document).slice(LOCAL_APP_ORIGIN.length),
        );
        await page.route("**/frame.html", async (route) => {
          const response = await route.fetch();
          // The policy names the application's origin, but this page is served from another, so
          // the name is exchanged or the policy would not match the page.
          const policy = RENDERER_CSP.replaceAll(LOCAL_APP_ORIGIN, new URL(route.request().url()).origin);
          await route.fulfill({ response, headers: { ...response.headers(), "content-security-policy": policy } });
        });
        await page.route("**/api/sandboxed-frames/**", async (route) => {
          const { origin, pathname } = new URL(route.request().url());
          // The store knows its documents by the application's origin, so the path is put back
          // behind it; the headers of the answer are turned the other way.
          const response = frames.response(LOCAL_APP_ORIGIN + pathname, "GET")!;
          const headers = Object.fromEntries(
            [...response.headers].map(([name, value]) => [name, value.replaceAll(LOCAL_APP_ORIGIN, origin)]),
          );
          await route.fulfill({ status: response.status, headers, body: await response.text() });
        });
      },
    });
  }
  // The markup is passed as an argument and so needs no escaping.
  const show = (page: Page, markup: string) =>
    page.evaluate((document) => (window as unknown as { show(document: string): void }).show(document), markup);

  test("speaks with the window, and with nobody else", async () => {
    const page = await open();
    await show(page, "<script>onmessage = ({ data }) => parent.postMessage({ origin, said: data.say }, '*')</script>");
    const heard = () => page.evaluate("heard");
    // Waits for the document to load, since a message sent earlier could find no listener.
    await expect.poll(heard).toEqual(["loaded"]);
    await page.evaluate("post({ say: 'hello' })");
    // An origin of "null" is how an opaque origin reads, so the document does not share the
    // window's.
    await expect.poll(heard).toEqual(["loaded", { origin: "null", said: "hello" }]);
  });

  test.each([
    ["goes there", (url: string) => `<script>location = "${url}"</script>`],
    ["is led there", (url: string) => `<meta http-equiv="refresh" content="0;url=${url}">`],
    ["is clicked there", (url: string) => `<a href="${url}">x</a><script>document.links[0].click()</script>`],
  ])("takes nothing to the apps on this machine when it %s", async (_, markup) => {
    const page = await open();
    // The browser complains of each refusal, which is what is wanted here.
    page.removeAllListeners("console");
    // The port is known only once the server listens, so the cases give functions that build the
    // markup here.
    await show(page, markup(`http://127.0.0.1:${(app.address() as AddressInfo).port}/?secret`));
    // The browser puts a page of its own in the place of what may not be shown.
    await expect
      .poll(() => page.frames().map((frame) => frame.url()))
      .toContainEqual(expect.stringMatching(/^chrome-error:/));
    // Checked after the error page has appeared; before that, an empty list could mean only that
    // nothing had been tried yet.
    expect(asked).toEqual([]);
  });
});
