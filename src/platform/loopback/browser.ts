import type { ChildProcess } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { sleep } from "#shared/waiting.ts";
import type { Size } from "../types.ts";
import { APP_HOST, APP_ORIGIN } from "./app-origin.ts";
import { type Chromium, type ChromiumOptions, openOnScreen, startChromium } from "./chromium.ts";
import { BrowserGone, type DevToolsSession, type Events } from "./devtools.ts";

/** The header with which Chromium proves itself to the server of the window app. */
export const BROWSER_HEADER = "x-tarnwick-browser";

/** The permissions that pages can ask for, by the names that the desktop shell gives them. */
const PERMISSIONS = {
  camera: ["camera"],
  "clipboard-read": ["clipboard-read"],
  "clipboard-sanitized-write": ["clipboard-write"],
  "display-capture": ["display-capture"],
  geolocation: ["geolocation"],
  "idle-detection": ["idle-detection"],
  "local-fonts": ["local-fonts"],
  microphone: ["microphone"],
  midi: ["midi"],
  notifications: ["notifications"],
  "persistent-storage": ["persistent-storage"],
  "window-management": ["window-management"],
};

const HAND_OVER_MS = 100;

/** What a new window shows until it loads its page. */
export const EMPTY_PAGE = "about:blank";
/** The same on the screen, where Chromium opens no window for that address. */
const HTML = [{ name: "content-type", value: "text/html" }];

/** A page that was opened for a window. */
export type BrowserPage = { id: string; session: DevToolsSession; windowId: number };

/** What the browser asks and tells the owner of a page. */
export type PageOwner = {
  /** Whether the page may leave for the address. */
  mayLoad(url: string): boolean;
  /** Chromium opened a tab at the address, as it does only when the person wants it. It is closed again. */
  openedTab(url: string): void;
  gone(): void;
};

export type BrowserOptions = Omit<ChromiumOptions, "appHost"> & {
  serverPort: number;
  /** Whether a page may have a permission; asked with the address of a page. */
  allows(permission: string, url: string): boolean;
};

/** Chromium, started when a window needs it, and anew after it ended. */
export class Browser {
  /** Known to Chromium's network side and to the server. Pages never see it. */
  readonly secret = randomBytes(32).toString("base64url");
  readonly #options: BrowserOptions;
  readonly #chromium: ChromiumOptions;
  readonly #owners = new Map<string, PageOwner>();
  /** Pages that no window was opened for. They load nothing, and are closed. */
  readonly #strangers = new Set<string>();
  #running: Promise<Chromium> | null = null;
  #process: ChildProcess | null = null;
  /** Windows on the screen that were asked for, by the address of their empty page. */
  readonly #awaited = new Map<string, { resolve(id: string): void; reject(error: Error): void }>();
  #opened = 0;

  constructor(options: BrowserOptions) {
    this.#options = options;
    this.#chromium = { ...options, appHost: { name: APP_HOST, port: options.serverPort } };
  }

  /** Opens an empty page in a window of its own. */
  async open(size: Size, owner: PageOwner): Promise<BrowserPage> {
    const { devTools } = await this.#start();
    const id = await (this.#options.headless ? this.#openHeadless(size) : this.#openOnScreen());
    this.#strangers.delete(id);
    this.#owners.set(id, owner);
    const { sessionId } = await devTools.browser.send("Target.attachToTarget", { targetId: id, flatten: true });
    const { windowId } = await devTools.browser.send("Browser.getWindowForTarget", { targetId: id });
    return { id, session: devTools.session(sessionId), windowId };
  }

  async start(): Promise<void> {
    await this.#start();
  }

  /** Asks the rule of permissions anew. */
  async applyPermissions(): Promise<void> {
    const running = await this.#running;
    if (running) await this.#permit(running);
  }

  /** Has Chromium write out what it holds back. The rest it writes when it ends, which it does in good order. */
  async flushStorage(): Promise<void> {
    const running = await this.#running;
    if (!running) return;
    // Pages hand over what they store in the background, and nothing tells when they have.
    await sleep(HAND_OVER_MS);
    await running.devTools.browser.send("Memory.simulatePressureNotification", { level: "critical" });
  }

  /** The address for a test's own DevTools connection, when that port was asked for. */
  async devToolsAddress(): Promise<string> {
    await this.#start();
    const [port, path] = readFileSync(join(this.#options.profile, "DevToolsActivePort"), "utf8").split("\n");
    return `ws://127.0.0.1:${port}${path}`;
  }

  /**
   * Ends Chromium by its pipe, as the end of this process does. It then writes what its pages keep; a signal on top of
   * that would cut it short.
   */
  async stop(): Promise<void> {
    const child = this.#process;
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    const ended = once(child, "exit");
    for (const pipe of child.stdio) pipe?.destroy();
    await ended;
  }

  #start(): Promise<Chromium> {
    this.#running ??= this.#launch().catch((error) => {
      this.#running = null;
      throw error;
    });
    return this.#running;
  }

  async #launch(): Promise<Chromium> {
    const chromium = await startChromium(this.#chromium);
    this.#process = chromium.process;
    const { browser } = chromium.devTools;
    chromium.process.once("exit", () => {
      this.#running = null;
      this.#strangers.clear();
      for (const id of [...this.#owners.keys()]) this.#closed(id);
      for (const [url, window] of this.#awaited) window.reject(new BrowserGone(url));
    });
    browser.on("Target.targetDestroyed", ({ targetId }) => this.#closed(targetId));
    const close = (targetId: string) => browser.send("Target.closeTarget", { targetId }).catch(() => {});
    browser.on("Target.targetCreated", ({ targetInfo: { targetId, type, url, openerId } }) => {
      if (type !== "page" || this.#owners.has(targetId)) return;
      this.#strangers.add(targetId);
      // A page asked for it. That page's window hears the address.
      if (openerId) close(targetId);
      else for (const owner of this.#owners.values()) owner.openedTab(url);
    });
    browser.on("Target.targetInfoChanged", ({ targetInfo: { targetId, url } }) => {
      const awaited = this.#awaited.get(url);
      if (awaited) awaited.resolve(targetId);
      // The person asked for it: with a key held over a link, a file that was dropped, a shortcut of the browser.
      else if (this.#strangers.has(targetId) && url && url !== EMPTY_PAGE) close(targetId);
    });
    browser.on("Fetch.requestPaused", (paused) => {
      // A request whose page is gone by now needs no answer.
      this.#letThrough(browser, paused).catch(() => {});
    });
    await browser.send("Target.setDiscoverTargets", { discover: true });
    await browser.send("Fetch.enable", {
      patterns: [{ urlPattern: `${APP_ORIGIN}/*` }, { urlPattern: "*", resourceType: "Document" }],
    });
    await this.#permit(chromium);
    return chromium;
  }

  /** Refuses every site every permission, then gives the window app what the rule allows it. */
  async #permit({ devTools: { browser } }: Chromium): Promise<void> {
    for (const [permission, names] of Object.entries(PERMISSIONS)) {
      const allowed = this.#options.allows(permission, `${APP_ORIGIN}/`);
      for (const name of names) {
        await browser.send("Browser.setPermission", { permission: { name }, setting: "denied" });
        if (!allowed) continue;
        await browser.send("Browser.setPermission", { permission: { name }, setting: "granted", origin: APP_ORIGIN });
      }
    }
  }

  /** Decides about a request to the application, and about each document that a page loads. */
  async #letThrough(browser: DevToolsSession, paused: Events["Fetch.requestPaused"]): Promise<void> {
    const { requestId, request, resourceType, frameId } = paused;
    const owner = this.#owners.get(frameId);
    if (this.#awaited.has(request.url)) {
      await browser.send("Fetch.fulfillRequest", { requestId, responseCode: 200, responseHeaders: HTML });
    } else if (resourceType === "Document" && (owner ? !owner.mayLoad(request.url) : this.#strangers.has(frameId))) {
      await browser.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      if (!owner) await browser.send("Target.closeTarget", { targetId: frameId });
    } else {
      await browser.send("Fetch.continueRequest", { requestId, ...this.#credentials(request) });
    }
  }

  #credentials({ url, headers }: { url: string; headers: Record<string, string> }) {
    if (!url.startsWith(`${APP_ORIGIN}/`)) return {};
    const entries = Object.entries({ ...headers, [BROWSER_HEADER]: this.secret });
    return { headers: entries.map(([name, value]) => ({ name, value })) };
  }

  #closed(id: string): void {
    this.#strangers.delete(id);
    const owner = this.#owners.get(id);
    this.#owners.delete(id);
    owner?.gone();
  }

  async #openHeadless(size: Size): Promise<string> {
    const { devTools } = await this.#start();
    const target = { url: EMPTY_PAGE, newWindow: true, width: size.width, height: size.height };
    return (await devTools.browser.send("Target.createTarget", target)).targetId;
  }

  async #openOnScreen(): Promise<string> {
    const url = `${APP_ORIGIN}/.window/${++this.#opened}`;
    const opened = new Promise<string>((resolve, reject) => this.#awaited.set(url, { resolve, reject }));
    const opening = new AbortController();
    try {
      const [id] = await Promise.all([opened, openOnScreen(this.#chromium, url, opening.signal)]);
      return id;
    } finally {
      this.#awaited.delete(url);
      opening.abort();
    }
  }
}
