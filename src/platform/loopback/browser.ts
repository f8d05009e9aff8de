import type { ChildProcess } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { Size } from "../types.ts";
import { APP_HOST, APP_ORIGIN } from "./app-origin.ts";
import { type Chromium, type ChromiumOptions, openOnScreen, startChromium } from "./chromium.ts";
import { BrowserGone, type DevToolsSession } from "./devtools.ts";

/** The header with which Chromium proves itself to the server of the window app. */
export const BROWSER_HEADER = "x-tarnwick-browser";

/** The permissions that pages can ask for, by the names that the desktop shell gives them. */
const PERMISSIONS = {
  "clipboard-read": ["clipboard-read"],
  "clipboard-sanitized-write": ["clipboard-write"],
  "display-capture": ["display-capture"],
  geolocation: ["geolocation"],
  "idle-detection": ["idle-detection"],
  "local-fonts": ["local-fonts"],
  media: ["camera", "microphone"],
  midi: ["midi"],
  notifications: ["notifications"],
  "persistent-storage": ["persistent-storage"],
  "window-management": ["window-management"],
};

const HAND_OVER_MS = 100;

/** What a new window on the screen shows until it loads its page. */
const EMPTY_PAGE = [{ name: "content-type", value: "text/html" }];

/** A page that was opened for a window. */
export type BrowserPage = { id: string; session: DevToolsSession; windowId: number };

/** What the browser asks and tells the owner of a page. */
export type PageOwner = {
  /** Whether the page may leave for the address. */
  mayLoad(url: string): boolean;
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
  readonly #popups = new Set<string>();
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
    await delay(HAND_OVER_MS);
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
      this.#popups.clear();
      for (const id of [...this.#owners.keys()]) this.#closed(id);
      for (const [url, window] of this.#awaited) window.reject(new BrowserGone(url));
    });
    browser.on("Target.targetDestroyed", ({ targetId }) => this.#closed(targetId));
    browser.on("Target.targetCreated", ({ targetInfo: { targetId, type, openerId } }) => {
      // A page asked for a window. Its owner hears the address; the window itself never loads anything.
      if (type !== "page" || !openerId) return;
      this.#popups.add(targetId);
      browser.send("Target.closeTarget", { targetId }).catch(() => {});
    });
    browser.on("Target.targetInfoChanged", ({ targetInfo: { targetId, url } }) =>
      this.#awaited.get(url)?.resolve(targetId),
    );
    browser.on("Fetch.requestPaused", ({ requestId, request, resourceType, frameId }) => {
      const owner = this.#owners.get(frameId);
      const refused = resourceType === "Document" && (owner ? !owner.mayLoad(request.url) : this.#popups.has(frameId));
      const answer = refused
        ? browser.send("Fetch.failRequest", { requestId, errorReason: "Aborted" })
        : this.#awaited.has(request.url)
          ? browser.send("Fetch.fulfillRequest", { requestId, responseCode: 200, responseHeaders: EMPTY_PAGE })
          : browser.send("Fetch.continueRequest", { requestId, ...this.#credentials(request) });
      // A request whose page is gone by now needs no answer.
      answer.catch(() => {});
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

  #credentials({ url, headers }: { url: string; headers: Record<string, string> }) {
    if (!url.startsWith(`${APP_ORIGIN}/`)) return {};
    const entries = Object.entries({ ...headers, [BROWSER_HEADER]: this.secret });
    return { headers: entries.map(([name, value]) => ({ name, value })) };
  }

  #closed(id: string): void {
    this.#popups.delete(id);
    const owner = this.#owners.get(id);
    this.#owners.delete(id);
    owner?.gone();
  }

  async #openHeadless(size: Size): Promise<string> {
    const { devTools } = await this.#start();
    const target = { url: "about:blank", newWindow: true, width: size.width, height: size.height };
    return (await devTools.browser.send("Target.createTarget", target)).targetId;
  }

  async #openOnScreen(): Promise<string> {
    const url = `${APP_ORIGIN}/.window/${++this.#opened}`;
    const opened = new Promise<string>((resolve, reject) => this.#awaited.set(url, { resolve, reject }));
    try {
      const [id] = await Promise.all([opened, openOnScreen(this.#chromium, url)]);
      return id;
    } finally {
      this.#awaited.delete(url);
    }
  }
}
