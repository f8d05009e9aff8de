/*
 * Shows HTML in a real Chromium the way a preview does, and lets a test talk with the script
 * injected into it. Opening a page starts two local servers on ports of their own, which gives the
 * outer window and the framed app different origins. Messages from the app gather in a list inside
 * the window, where tests read them, while orders are posted into the frame. The browser and the
 * built scripts last as long as the host; pages and servers go whenever pages are closed.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { createServer, type RequestListener, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, type BrowserContextOptions, chromium, type Frame, type Page } from "playwright-core";
import type { PreviewMessage, PreviewOrder } from "#shared/preview-messages.ts";
import { buildPreviewBridge } from "../../scripts/build.ts";
import { findChromium } from "../../src/platform/loopback/find-chromium.ts";
import { PATIENCE_MS } from "./patience.ts";

type Told<Type> = Extract<PreviewMessage, { type: Type }>;
type Init = Omit<Extract<PreviewOrder, { type: "tarn:bridge-init" }>, "type">;

export type PreviewedPageOptions = BrowserContextOptions & {
  /** What the window says first; null leaves the script waiting. */
  init?: Init | null;
  /** How the tag names the window; null leaves out the script. */
  parentOrigin?: string | null;
  /** What the app answers beside its page. */
  answer?: RequestListener;
};

/** The window's side of a page that carries the built script, in a frame of another origin. */
export class PreviewedPage {
  readonly window: Page;
  readonly frame: Frame;

  constructor(window: Page, frame: Frame) {
    this.window = window;
    this.frame = frame;
  }

  /** Everything of one type that the page has told so far. */
  async told<Type extends PreviewMessage["type"]>(type: Type): Promise<Told<Type>[]> {
    // A script's top-level const is no property of the window, but an evaluated expression can
    // still name it. What comes back is a copy, so later messages need another call.
    const told = (await this.window.evaluate("told")) as PreviewMessage[];
    return told.filter((message): message is Told<Type> => message.type === type);
  }

  async send(order: PreviewOrder): Promise<void> {
    await this.window.evaluate(`frames[0].postMessage(${JSON.stringify(order)}, "*")`);
  }

  /** Runs a command, and waits for its answer. */
  async run(command: string, args: Record<string, unknown> = {}): Promise<Told<"tarn:browser-result">> {
    const commandId = crypto.randomUUID();
    await this.send({ type: "tarn:browser-command", commandId, command, args });
    // An answer that arrives before this wait begins is already in the list, so it is not missed.
    const answer = await this.window.waitForFunction(`told.find((message) => message.commandId === "${commandId}")`);
    return (await answer.jsonValue()) as Told<"tarn:browser-result">;
  }
}

/** Shows pages as a preview does. */
export class PreviewHost implements AsyncDisposable {
  readonly #browser: Browser;
  readonly #scripts: string;
  readonly #servers: Server[] = [];

  private constructor(browser: Browser, scripts: string) {
    this.#browser = browser;
    this.#scripts = scripts;
  }

  static async start(): Promise<PreviewHost> {
    const scripts = mkdtempSync(join(tmpdir(), "tarn-preview-bridge-"));
    await buildPreviewBridge(scripts);
    const browser = await chromium.launch({ executablePath: findChromium()!, args: ["--no-sandbox"] });
    return new PreviewHost(browser, scripts);
  }

  async open(
    html: string,
    { init = {}, parentOrigin, answer, ...options }: PreviewedPageOptions = {},
  ): Promise<PreviewedPage> {
    // The window's markup needs the app's address, so the app is served first. Its listener reads
    // this variable at each request, and the first comes when the window loads, after it is set.
    let windowOrigin = "";
    const app = await this.#serve((request, response) => {
      const path = request.url!.split("?", 1)[0]!;
      if (path.startsWith("/_tarn/")) {
        response.setHeader("content-type", "application/javascript; charset=utf-8");
        return response.end(readFileSync(join(this.#scripts, path.slice("/_tarn/".length))));
      }
      if (path !== "/" && answer) return answer(request, response);
      response.setHeader("content-type", "text/html; charset=utf-8");
      // Left undefined, the origin is the window's real one; a given text is used as it is, even
      // where it differs.
      const origin = parentOrigin ?? windowOrigin;
      const attributes = `data-tarn-parent-origin="${origin}" data-tarn-dom-image-url="/_tarn/snapdom.js"`;
      const tag = parentOrigin === null ? "" : `<script src="/_tarn/main.js" ${attributes}></script>`;
      // The pattern also matches without a doctype, as empty text at the start. A doctype must
      // stay first for standards mode, so the tag follows it, ahead of the app's own scripts.
      response.end(html.replace(/^(?:<!doctype[^>]*>)?/i, (doctype) => doctype + tag));
    });
    const sandbox = "allow-scripts allow-same-origin allow-forms allow-popups allow-modals allow-downloads";
    windowOrigin = await this.#serve((_request, response) => {
      response.setHeader("content-type", "text/html");
      // The listener stands above the frame, so what the app says while it loads is kept too.
      response.end(`<script>
        const told = [];
        addEventListener("message", ({ data }) => told.push(data));
      </script><iframe sandbox="${sandbox}" src="${app}/" width="800" height="600"></iframe>`);
    });
    const context = await this.#browser.newContext(options);
    const window = await context.newPage();
    window.setDefaultTimeout(PATIENCE_MS);
    await window.goto(windowOrigin);
    // Index 0 is the window's own frame. The app's exists by now, since the window's load event
    // waits for it.
    const page = new PreviewedPage(window, window.frames()[1]!);
    if (init) {
      await page.send({ type: "tarn:bridge-init", ...init });
      await window.waitForFunction(`told.some(({ type }) => type === "tarn:bridge-ready")`);
    }
    return page;
  }

  async closePages(): Promise<void> {
    for (const context of this.#browser.contexts()) await context.close();
    // Taking the servers out of the list lets this run again, as it does on disposal after the
    // last test. Connections still open would keep a closed server alive, so they are ended too.
    for (const server of this.#servers.splice(0)) {
      server.close();
      server.closeAllConnections();
    }
  }

  /**
   * The scripts go last, because the servers read them from disk at each request.
   */
  async [Symbol.asyncDispose](): Promise<void> {
    await this.closePages();
    await this.#browser.close();
    rmSync(this.#scripts, { recursive: true });
  }

  async #serve(listener: RequestListener): Promise<string> {
    const server = createServer(listener);
    this.#servers.push(server);
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  }
}
