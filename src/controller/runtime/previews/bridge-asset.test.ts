/*
 * Shows a previewed page in a frame of a desktop window and checks the bridge script from both
 * sides: it answers the window's message with the page's title, and a click that leads to another
 * site reaches the window's `onOpenWindow`. The script is built into a temporary folder first,
 * then Caddy serves a small local HTTP server under the preview's host name. The window's own page
 * comes from a scheme handler that frames that address. What is opened is closed again through
 * `onTestFinished`.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { LocalPreviews } from "#sandbox/previews/local-previews.ts";
import { unusedLoopbackPort } from "#sandbox/previews/preview-port.ts";
import { previewSite } from "#sandbox/sandboxes/preview-site.ts";
import { LOCAL_APP_ORIGIN } from "#shared/links/app-origin.ts";
import { onDesktop } from "#test/desktop-tester.ts";
import { openTestPlatform } from "#test/loopback-platform.ts";
import { describeWith } from "#test/machine.ts";
import { connectToPage } from "#test/page-connection.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { buildPreviewBridge } from "../../../../scripts/build.ts";
import { loadPreviewBridge } from "./bridge-asset.ts";

/**
 * The handler sits on the body, so the click need not hit a particular element.
 */
const PAGE = `<title>Shop</title><body onclick="location.href = 'https://login.example/'">Sign in`;
const HOST = "env-1a2b3c4d.shop.localhost";

describeWith("Caddy", "the script in previewed pages", () => {
  describeWith("Chromium", "of a window", () => {
    test("answers the application's own window, which hands a sign-in elsewhere to the person's browser", async () => {
      const folder = await temporaryFolder();
      await buildPreviewBridge(join(folder, "scripts"));
      const { folder: desktop, platform, close } = await openTestPlatform();
      onTestFinished(close);
      const previews = new LocalPreviews({
        binary: "caddy",
        dataDir: folder,
        env: process.env,
        settings: { get: () => undefined, set: () => {} },
        log: () => {},
        defaultPort: await unusedLoopbackPort(),
        bridge: loadPreviewBridge(join(folder, "scripts"), platform.addressInPages(LOCAL_APP_ORIGIN), () => {}),
      });
      onTestFinished(() => previews.close());
      const app = createServer((_request, response) => {
        response.setHeader("content-type", "text/html").end(PAGE);
      }).listen(0, "127.0.0.1");
      // Port 0 lets the system choose, so the address can be read only once the server listens.
      await once(app, "listening");
      // `close` only stops new connections; those kept alive have to be ended too, or the server
      // stays open.
      onTestFinished(() => void app.close().closeAllConnections());
      const { port: hostPort } = app.address() as AddressInfo;
      const web = { name: "web", port: 3_000, hmrPort: null, routes: [] };
      // Pairs the container's port 3000 with the port that the local server got, as if a container
      // had published it.
      const { target } = previewSite([web], [{ containerPort: 3_000, hostPort }], HOST).hosts[0]!;
      const port = await previews.ensure("w:1", target);

      // The frame loads over https, and only the certificate for the preview's host name is
      // accepted.
      platform.verifyCertificates(async (host) => host === HOST);
      const page = `<iframe src="https://${HOST}:${port}/"></iframe>`;
      platform.serveScheme("tarn-local", async () => new Response(page, { headers: { "content-type": "text/html" } }));
      const size = { width: 600, height: 400, minWidth: 1, minHeight: 1 };
      const window = platform.createWindow({ ...size, title: "Window", bridge: false, firstClick: true });
      // Registered before the page loads and awaited at the very end, so the click's request
      // cannot be missed.
      const opened = new Promise((open) => window.onOpenWindow(open));
      await window.load(`${LOCAL_APP_ORIGIN}/index.html`);
      // The message is repeated every 100 ms because the frame may not listen yet when the first
      // one is sent. Further answers change nothing, as the promise settles once.
      const title = window.run(`new Promise((answered) => {
        addEventListener("message", ({ data }) => data.type === "tarn:navigation" && answered(data.title));
        setInterval(() => frames[0].postMessage({ type: "tarn:bridge-init" }, "*"), 100);
      })`);
      expect(await title).toBe("Shop");

      const person = await connectToPage(await onDesktop<string>(join(desktop, "test.sock"), { do: "devtools" }));
      onTestFinished(() => person.close());
      await person.click(40, 30);
      expect(await opened).toBe("https://login.example/");
    });
  });
});
