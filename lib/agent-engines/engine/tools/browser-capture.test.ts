/*
 * Tests the browser tools against a real Chromium and small web servers on this machine. Most
 * tests go through toolRun and read what the model gets as text and what the transcript gets as
 * tool.media events; the proxy and the page script are also driven directly. Servers and browsers
 * are closed by onTestFinished, so helpers may be called only while a test runs. Calls within one
 * test share a page, which makes their order matter.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type RequestListener } from "node:http";
import { type AddressInfo, connect } from "node:net";
import type { Duplex } from "node:stream";
import { type Browser, chromium } from "playwright-core";
import { expect, onTestFinished, test, vi } from "vitest";
import { describeWith } from "#test/machine.ts";
import { PATIENCE_MS } from "#test/patience.ts";
import { toolRun } from "#test/tool-calls.ts";
import { findChromium } from "../../../../src/platform/loopback/find-chromium.ts";
import { openGuardedProxy } from "./browser/guarded-proxy.ts";
import { runPageScript } from "./browser/page-script.ts";
import type { ReachableAddresses } from "./reachable-addresses.ts";

async function serve(
  answer: RequestListener,
  upgrade?: (request: IncomingMessage, socket: Duplex) => void,
): Promise<string> {
  const server = createServer(answer);
  if (upgrade) server.on("upgrade", upgrade);
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  // A browser keeps connections open between requests, and close alone would wait for them.
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://localhost:${(server.address() as AddressInfo).port}`;
}

/**
 * Answers the WebSocket handshake by hand: the client's key with the fixed GUID of the protocol is
 * hashed with SHA-1 and sent back in base64, without which the browser refuses the connection. The
 * two empty entries make the blank line that ends the headers. The socket ends right after, which
 * is enough for a page that waits only for onopen.
 */
function openWebSocket({ headers }: IncomingMessage, socket: Duplex): void {
  const key = `${headers["sec-websocket-key"]}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`;
  const accepted = createHash("sha1").update(key).digest("base64");
  const lines = ["HTTP/1.1 101 Switching Protocols", "Upgrade: websocket", "Connection: Upgrade"];
  socket.end([...lines, `Sec-WebSocket-Accept: ${accepted}`, "", ""].join("\r\n"));
}

/**
 * The greeting appears 200 ms after the click, so a check passes only if it waits. The script's
 * console error has to show up among the complaints, the link opens a popup, and the two inputs
 * are what a later script counts.
 */
const SHOP = `<title>Shop</title><label>Name <input></label>
  <button onclick="setTimeout(() => { result.textContent = 'Hello ' + document.querySelector('input').value }, 200)">Greet</button>
  <p id=result></p><label><input type=checkbox> News</label><a href="/" target=_blank>Again</a>
  <script>console.error("broken")</script>`;

const isPicture = (content: { type: string }[]) => content.some(({ type }) => type === "image");

describeWith("Chromium", "the browser of a run", () => {
  test("steps drive a page that stays, and their checks and a clip reach the transcript", async () => {
    const shop = await serve((_, response) => void response.setHeader("content-type", "text/html").end(SHOP));
    // The address keeps the first four letters of the filename, so the picture and the recording
    // can be told apart below as "shot" and "reco".
    const keepMedia = vi.fn(async ({ filename }: { filename: string }) => `/api/artifacts/${filename.slice(0, 4)}`);
    const { call, events } = await toolRun({ channel: { keepMedia } });
    const look = await call("BrowserScreenshot", { url: shop });
    // The s flag lets the dots run over line breaks: title and address come first, then the
    // complaint, then the outline.
    expect(look.text).toMatch(/^Shop \(http:.*console error: broken.*button "Greet"/s);
    // The ref comes from the outline of this call and is used in the next one, which gives no url
    // and so has to find the same page.
    const [, name] = /textbox "Name" \[ref=(\w+)\]/.exec(look.text)!;

    const flow = await call("BrowserCapture", {
      steps: [
        { kind: "type", selector: `ref=${name}`, value: "Ann" },
        { kind: "click", selector: 'text="greet"' },
        { kind: "assert", text: "Hello Ann" },
        { kind: "wait", selector: "title, [type=checkbox]" },
        { kind: "check", selector: 'role=checkbox[name="News"]' },
        { kind: "assert_state", selector: "[type=checkbox]", checked: true },
        { kind: "evaluate", expression: "document.title" },
      ],
      record: true,
      segment: "Greeting",
      summary: "It greets by name.",
    });
    // Only the seventh step gives back a value, and it is listed under its place among the steps.
    expect(flow).toMatchObject({ ok: true, text: expect.stringContaining("7. evaluate: Shop") });
    expect(isPicture(flow.content)).toBe(true);
    expect(flow.text).toContain("[Picture: /api/artifacts/shot]\n[Recording: /api/artifacts/reco]");
    expect(events.some(({ kind }) => kind === "tool.frame")).toBe(true);
    const media = events.findLast((event) => event.kind === "tool.media")!.data.result;
    expect(media).toMatchObject({
      ok: true,
      segment: "Greeting",
      summary: "It greets by name.",
      recordingFormat: "webm",
      screenshotJpegB64: expect.stringMatching(/^\/9j\//),
      steps: expect.arrayContaining([{ kind: "assert", ok: true, detail: '"Hello Ann" is shown' }]),
    });
    // A precision of -1 allows a difference of just under 5 seconds, so this tells a clip with a
    // sound duration from one without, not an exact length.
    expect(await playedSeconds(media.recordingB64!)).toBeCloseTo(media.recordingDurationMs! / 1_000, -1);

    // The page still shows "Hello Ann" from the flow before, so the check for "Bye" runs out after
    // its 100 ms and the reload is never reached.
    const failed = await call("BrowserCapture", {
      steps: [{ kind: "assert_state", selector: "#result", text: "Bye", ms: 100 }, { kind: "reload" }],
    });
    expect(failed).toMatchObject({ ok: false });
    expect(failed.text).toContain(
      'Step 1 (assert_state): the text of #result is "Hello Ann" after 100 ms. The 1 after it did not run.',
    );
    // The transcript tells by these words which later picture settles it.
    await call("BrowserCapture", {
      script: "await expect(page.locator('#result')).toHaveText('Hello Ann'); await expect(1).toBe(2)",
    });
    // The last two media events belong to the failed step and to the script, in this order.
    const [stateCheck, scriptChecks] = events.filter((event) => event.kind === "tool.media").slice(-2);
    expect(stateCheck!.data.result["steps"]).toMatchObject([
      { ok: false, detail: expect.stringContaining("Bye"), error: expect.stringContaining("Hello Ann") },
    ]);
    // Each expect in the script leaves an entry of its own. The failure of the second one also
    // ends the script, which adds the third entry.
    expect(scriptChecks!.data.result["steps"]).toMatchObject([
      { kind: "assert", ok: true },
      { kind: "assert", ok: false, detail: "1 toBe(2)" },
      { kind: "script", ok: false },
    ]);
  });

  test("a script uses the page and nothing else", async () => {
    const shop = await serve((_, response) => void response.setHeader("content-type", "text/html").end(SHOP));
    const { call } = await toolRun();
    // The loop fills the field twice, so "Bob" is what remains to be greeted. The popup is awaited
    // together with the click, since waiting only afterwards could miss it. The typeof checks show
    // that Node's globals are absent, and the second argument of evaluateAll has to reach the page
    // for "2 inputs" to come out.
    const script = `
      for (const name of ["Ann", "Bob"]) await page.getByLabel("Name").fill(name);
      await page.getByRole("button", { name: /greet/i }).click();
      await expect(page.locator("#result")).toHaveText("Hello Bob");
      const [popup] = await Promise.all([page.waitForEvent("popup"), page.locator("a").click()]);
      console.log(await popup.title(), typeof process, typeof require);
      await popup.close();
      return page.locator("input").evaluateAll((inputs, unit) => inputs.length + unit, " inputs");`;
    const { text } = await call("BrowserCapture", { url: shop, script });
    expect(text).toContain("assert: locator('#result') toHaveText(\"Hello Bob\")");
    expect(text).toContain('Shop undefined undefined\n"2 inputs"');
    for (const attack of ["page.screenshot({ path: 'x' })", "page.constructor('x')", "page.context().storageState()"])
      expect((await call("BrowserCapture", { script: `await ${attack}` })).text).toMatch(
        /The script: Scripts cannot use \w+/,
      );
    // Four spellings of a file address, each tried on the page and on its main frame, give eight
    // refusals. The script returns whether each one was refused for the expected reason, so
    // another kind of failure would show as false.
    const reading = `
      const addresses = ["file:///etc/passwd", " FILE:/etc/passwd", "view-source:file:///etc/passwd", "/etc/passwd"];
      const gos = [page, page.mainFrame()].flatMap((target) => addresses.map((address) => target.goto(address)));
      return (await Promise.allSettled(gos)).map(({ reason }) => /only to web addresses/.test(reason)).join();`;
    expect((await call("BrowserCapture", { script: reading })).text).toContain(Array(8).fill("true").join());
    // Here goto is handed on as a value instead of being called, which would let it run without
    // the check of its address.
    const handedOn = 'await page.frames().fill("file:///etc/passwd").filter(page.goto, page); return page.content();';
    expect((await call("BrowserCapture", { script: handedOn })).text).toContain("Scripts can only call goto");
  });

  test("a page that breaks off a connection, and a server that refuses one, end no run", async () => {
    const lookedUp = Promise.withResolvers<void>();
    // A plain request is resolved to this machine at once. Any other protocol reports that the
    // lookup has begun and then never ends, which holds the tunnel at that point.
    const find = (url: URL) => {
      if (url.protocol === "http:") return Promise.resolve({ addresses: [{ address: "127.0.0.1", family: 4 }] });
      lookedUp.resolve();
      return new Promise(() => {});
    };
    await using proxy = await openGuardedProxy({ find } as unknown as ReachableAddresses);
    const ask = (line: string) => {
      const socket = connect(Number(new URL(proxy.url).port), "127.0.0.1");
      socket.write(`${line} HTTP/1.1\r\nHost: localhost:1\r\n\r\n`);
      return socket;
    };
    const tunnel = ask("CONNECT localhost:1");
    // The reset must come while the proxy is still looking up the address; sent earlier, it might
    // arrive before the proxy has read the request.
    await lookedUp.promise;
    tunnel.resetAndDestroy();
    // An error that nobody takes fails the test, as it would end the engine.
    await once(ask("GET http://localhost:1/").resume(), "close");
  });

  test("a script ends with its signal, also when that was stopped before", async () => {
    const browser = await launchBrowser();
    // The script never ends by itself, so only the signal can end it. It is aborted before the
    // start, when no abort event will follow any more.
    const run = { browser, page: await browser.newPage(), script: "await new Promise(() => {});", onCheck() {} };
    const stopped = AbortSignal.abort(new Error("Stopped."));
    await expect(runPageScript({ ...run, signal: stopped })).rejects.toThrow("Stopped.");
  });

  test("a page reaches the thread's own apps, and nothing else of this machine", async () => {
    const seen: string[] = [];
    // The header lets a page of any origin read the answer. If the fetch yields "nothing", that is
    // because the request was stopped on its way and not because the browser hid the answer.
    const secret = await serve((request, response) => {
      seen.push(request.url!);
      response.setHeader("access-control-allow-origin", "*").end("secret");
    });
    // The three results are written together, joined by commas: the fetch from the other server, a
    // socket to the app itself and a socket to the other server. Only the second may succeed,
    // hence "nothing,live,dead".
    const script = `
      const answer = fetch("${secret}/fetched").then((r) => r.text(), () => "nothing");
      const live = (url) => new Promise((end) => {
        const socket = new WebSocket(url.replace("http", "ws"));
        socket.onopen = () => end("live");
        socket.onerror = () => end("dead");
      });
      Promise.all([answer, live(location.href), live("${secret}/live")]).then((got) => document.write("Got " + got))`;
    const app = await serve((_, response) => {
      response.setHeader("content-type", "text/html").end(`<img src="${secret}/picture"><script>${script}</script>`);
    }, openWebSocket);
    const { call } = await toolRun({ input: { mode: "asking", localPreviews: { origins: [app] } } });
    const steps = [{ kind: "assert", text: "Got" }];
    expect((await call("BrowserCapture", { url: app, steps })).text).toContain("Got nothing,live,dead");
    expect((await call("BrowserCapture", { url: secret })).text).toContain(`own apps can be opened there: ${app}.`);
    // Neither the picture, the fetch nor the attempt to open the address directly has reached the
    // server.
    expect(seen).toEqual([]);

    // A check in the person's folder sees what the run saw that it checks.
    const check = await toolRun({ input: { mode: "asking", toolSurface: "verify" } });
    expect((await check.call("BrowserCapture", { url: secret })).text).toContain("secret");
  });
});

/** How long a player finds a video to be. */
async function playedSeconds(base64: string): Promise<number> {
  // The browser's own video element reads the clip. A readyState above 0 means that its metadata
  // is loaded, before which the duration is not a number.
  const page = await (await launchBrowser()).newPage();
  page.setDefaultTimeout(PATIENCE_MS);
  await page.setContent(`<video src="data:video/webm;base64,${base64}"></video>`);
  await page.waitForFunction("document.querySelector('video').readyState > 0");
  return page.evaluate("document.querySelector('video').duration");
}

async function launchBrowser(): Promise<Browser> {
  const browser = await chromium.launch({ executablePath: findChromium()! });
  onTestFinished(() => browser.close());
  return browser;
}
