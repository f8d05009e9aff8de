import { sleep } from "#shared/waiting.ts";
import type { Rect, Size } from "../types.ts";
import { type Browser, type BrowserPage, EMPTY_PAGE } from "./browser.ts";
import { captureArea } from "./capture.ts";
import type { DevToolsSession } from "./devtools.ts";
import { endFramesThatNag } from "./frame-dialogs.ts";
import type { PageDocument } from "./link-server.ts";
import { type LeavingReport, type PageReport, REPORT, REPORTER, REPORTER_WORLD } from "./page-reporter.ts";

/** What a page tells its window. Addresses are those that Chromium loads. */
export type PageEvents = {
  /** Whether the page may leave for the address. */
  mayLeave(url: string): boolean;
  /** The document is about to go. */
  leaving(): void;
  /** The person had the page ask for a new window. */
  opensWindow(url: string): void;
  painted(): void;
  crashed(): void;
  reports(report: PageReport): void;
  gone(): void;
};

export type WindowPageOptions = {
  browser: Browser;
  size: Size;
  events: PageEvents;
  /** Prepares the page before it loads anything. */
  prepare(session: DevToolsSession): Promise<void>;
};

/** The page of one window, steered through the DevTools protocol. */
export class WindowPage {
  readonly #browser: Browser;
  readonly #events: PageEvents;
  readonly #opened: Promise<BrowserPage>;
  #document: PageDocument | null = null;
  /** The address that the application itself loads, which the page's rules do not bind. */
  #ownLoad: string | null = null;
  /** Where the page itself wants to go, or the person who loads it anew. */
  #wanted: string | null = null;
  /** The address of the last link that was to open in a new tab. */
  #newTab: string | null = null;
  #lastLoaded = "";
  #awaited: { loaderId: string; resolve(): void; reject(error: Error): void } | null = null;
  #settled: Promise<unknown> = Promise.resolve();
  #painted = false;
  #crashed = false;

  constructor({ browser, size, events, prepare }: WindowPageOptions) {
    this.#browser = browser;
    this.#events = events;
    this.#opened = this.#open(size, prepare);
    // Each use of the page meets the failure again.
    this.#opened.catch(() => events.gone());
  }

  /** The DevTools id of the page. */
  async id(): Promise<string> {
    return (await this.#opened).id;
  }

  /** The document in the main frame, as the browser told it last. */
  get document(): PageDocument | null {
    return this.#document;
  }

  /** Asks the browser which document the main frame has now. */
  async readDocument(): Promise<PageDocument> {
    const { session } = await this.#opened;
    const { frame } = (await session.send("Page.getFrameTree")).frameTree;
    this.#document = { loaderId: frame.loaderId, url: frame.url + (frame.urlFragment ?? "") };
    return this.#document;
  }

  /** Ends once the page and what it names are loaded. The script runs ahead of those of this page and all that follow. */
  load(url: string, script?: string): Promise<void> {
    const load = this.#load(url, script);
    this.#settled = load.catch(() => {});
    return load;
  }

  async reload(): Promise<void> {
    const { session } = await this.#opened;
    await session.send("Page.reload");
  }

  async run<T>(script: string): Promise<T> {
    await this.#settled;
    const { session } = await this.#opened;
    // Chromium would answer only once another page is loaded.
    if (this.#crashed) throw new Error("The page has crashed.");
    const { result, exceptionDetails } = await session.send("Runtime.evaluate", {
      expression: script,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as T;
  }

  /** The part of the screen that windows may cover. */
  measureScreen(): Promise<Rect> {
    return this.run(
      "({ x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight })",
    );
  }

  async capture(area: Rect) {
    const { session, id } = await this.#opened;
    return captureArea(session, id, area);
  }

  async emulateTheme(theme: "system" | "light" | "dark"): Promise<void> {
    const { session } = await this.#opened;
    await emulateTheme(session, theme);
  }

  async place(bounds: Rect | "minimized" | "normal"): Promise<void> {
    const { windowId, session } = await this.#opened;
    await session.devTools.browser.send("Browser.setWindowBounds", {
      windowId,
      bounds:
        typeof bounds === "string"
          ? { windowState: bounds }
          : { left: bounds.x, top: bounds.y, width: bounds.width, height: bounds.height },
    });
  }

  async isMinimised(): Promise<boolean> {
    const { windowId, session } = await this.#opened;
    const { bounds } = await session.devTools.browser.send("Browser.getWindowBounds", { windowId });
    return bounds.windowState === "minimized";
  }

  /** Shows a minimised window at its place. Some desktops forget a place that they are told while they restore it. */
  async bringBack(bounds: Rect): Promise<void> {
    const { windowId, session } = await this.#opened;
    await this.place("normal");
    for (let tries = 0; tries < 5; tries += 1) {
      await this.place(bounds);
      await sleep(50);
      const { bounds: found } = await session.devTools.browser.send("Browser.getWindowBounds", { windowId });
      if (found.width === bounds.width && found.height === bounds.height) return;
    }
  }

  async bringToFront(): Promise<void> {
    const { session } = await this.#opened;
    await session.send("Page.bringToFront");
  }

  async close(): Promise<void> {
    const { session, id } = await this.#opened;
    await session.devTools.browser.send("Target.closeTarget", { targetId: id });
  }

  async #open(size: Size, prepare: WindowPageOptions["prepare"]): Promise<BrowserPage> {
    const page = await this.#browser.open(size, {
      mayLoad: (url) => this.#mayLoad(url),
      openedTab: (url) => {
        if (url === this.#newTab) this.#events.opensWindow(url);
      },
      gone: () => {
        this.#awaited?.reject(new Error("The window closed."));
        this.#events.gone();
      },
    });
    const { session, id } = page;
    session.on("Inspector.targetCrashed", () => {
      this.#crashed = true;
      this.#awaited?.reject(new Error("The page has crashed."));
      this.#events.crashed();
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== id) return;
      this.#crashed = false;
      if (this.#document && this.#lastLoaded && !frame.unreachableUrl && !/^https?:/.test(frame.url)) {
        // A frame can send its window to an address that no request tells of. A window that closed needs no page.
        return void this.load(this.#document.url).catch(() => {});
      }
      this.#document = { loaderId: frame.loaderId, url: frame.url + (frame.urlFragment ?? "") };
      if (this.#awaited?.loaderId !== frame.loaderId) this.#awaited?.reject(new Error("Another page was loaded."));
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === id && this.#document) this.#document = { ...this.#document, url };
    });
    session.on("Page.lifecycleEvent", ({ frameId, loaderId, name }) => {
      if (frameId === id) this.#reached(name, loaderId);
    });
    session.on("Page.frameStartedNavigating", ({ frameId, url, navigationType }) => {
      // The person may load the page anew or go back, of which the page itself knows nothing.
      const byPerson = navigationType.startsWith("reload") || navigationType === "historyDifferentDocument";
      if (frameId === id && byPerson) this.#wanted = withoutFragment(url);
    });
    session.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name === REPORT) this.#heard(JSON.parse(payload) as PageReport | LeavingReport);
    });
    endFramesThatNag(session, id);
    await session.send("Inspector.enable");
    await session.send("Runtime.enable");
    await session.send("Runtime.addBinding", { name: REPORT, executionContextName: REPORTER_WORLD });
    await session.send("Page.addScriptToEvaluateOnNewDocument", { source: REPORTER, worldName: REPORTER_WORLD });
    await this.#watchFrames(session);
    await session.send("Page.setLifecycleEventsEnabled", { enabled: true });
    await prepare(session);
    return page;
  }

  /** Frames of other sites live in processes of their own and ask for windows there. */
  async #watchFrames(session: DevToolsSession): Promise<void> {
    session.on("Page.windowOpen", async ({ url, userGesture }) => {
      if (userGesture && (await hasOrigin(session))) this.#events.opensWindow(url);
    });
    // A link that is followed with a key held, and what the person drops on a page that does not take it. A script can
    // pretend either, but then Chromium opens no tab.
    session.on("Page.frameRequestedNavigation", ({ url, disposition }) => {
      if (disposition === "newTab" || disposition === "newWindow") this.#newTab = url;
    });
    session.on("Target.attachedToTarget", ({ sessionId }) => {
      // A frame that is gone by now opens nothing.
      this.#watchFrames(session.devTools.session(sessionId)).catch(() => {});
    });
    await session.send("Page.enable");
    await session.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter: [{ type: "iframe" }],
    });
  }

  #heard(report: PageReport | LeavingReport): void {
    if (!("leaving" in report)) this.#events.reports(report);
    // The request that follows is decided about; of other addresses no request tells.
    else if (/^https?:/.test(report.leaving)) this.#wanted = withoutFragment(report.leaving);
    else this.#events.mayLeave(report.leaving);
  }

  #mayLoad(url: string): boolean {
    if (url !== this.#ownLoad) {
      const wanted = url === this.#wanted;
      this.#wanted = null;
      if (!wanted || !this.#events.mayLeave(url)) return false;
    }
    this.#events.leaving();
    return true;
  }

  async #load(url: string, script?: string): Promise<void> {
    const { session } = await this.#opened;
    if (script) await session.send("Page.addScriptToEvaluateOnNewDocument", { source: script });
    this.#ownLoad = withoutFragment(url);
    const { loaderId, errorText } = await session.send("Page.navigate", { url });
    this.#ownLoad = null;
    if (errorText) throw new Error(`${errorText} (${url})`);
    // A new fragment alone loads nothing.
    if (!loaderId || loaderId === this.#lastLoaded) return;
    await new Promise<void>((resolve, reject) => (this.#awaited = { loaderId, resolve, reject }));
  }

  /** The window opened with it. The person must not come back there. */
  async #forgetEmptyPage(): Promise<void> {
    const { session } = await this.#opened;
    // A page that is gone by now has no history.
    await session.send("Page.resetNavigationHistory").catch(() => {});
  }

  #reached(stage: string, loaderId: string): void {
    if (this.#document === null || this.#document.url === EMPTY_PAGE) return;
    if (stage === "load") {
      if (!this.#lastLoaded) this.#forgetEmptyPage();
      this.#lastLoaded = loaderId;
      if (this.#awaited?.loaderId === loaderId) this.#awaited.resolve();
    }
    // An empty page paints nothing, but it is ready all the same.
    if (this.#painted || (stage !== "firstPaint" && stage !== "load")) return;
    this.#painted = true;
    this.#events.painted();
  }
}

/**
 * Whether the frames of this session can have asked for a window. In a sandbox that takes their origin they can't, but the
 * browser tells of their tries as well. A frame that is gone needs none.
 */
async function hasOrigin(session: DevToolsSession): Promise<boolean> {
  try {
    const { frame } = (await session.send("Page.getFrameTree")).frameTree;
    // The page's own scripts could pretend another one to theirs.
    const world = await session.send("Page.createIsolatedWorld", { frameId: frame.id });
    const found = { contextId: world.executionContextId, expression: "origin" };
    const { result } = await session.send("Runtime.evaluate", found);
    return result.value !== "null";
  } catch {
    return false;
  }
}

/** As requests name it. */
function withoutFragment(url: string): string {
  return url.split("#")[0]!;
}

/** Has the page see the theme that the application chose in place of the machine's. */
export async function emulateTheme(session: DevToolsSession, theme: "system" | "light" | "dark"): Promise<void> {
  const value = theme === "system" ? "" : theme;
  await session.send("Emulation.setEmulatedMedia", { features: [{ name: "prefers-color-scheme", value }] });
}
