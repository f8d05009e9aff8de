import { randomBytes } from "node:crypto";
import { Emitter } from "#shared/emitter.ts";
import type { Port, Rect, Size, WindowEvent, WindowOptions } from "../types.ts";
import type { AppAddresses } from "./app-origin.ts";
import { bridgeScript } from "./bridge-script.ts";
import type { Browser } from "./browser.ts";
import type { DevToolsSession } from "./devtools.ts";
import type { LinkedWindow, LinkServer, PageDocument, WindowLink } from "./link-server.ts";
import type { PageReport } from "./page-reporter.ts";
import type { Screen } from "./screen.ts";
import { WindowPage } from "./window-page.ts";

/** How long the first window on the screen waits for its `show` before it is put away, so that it does not blink. */
const HIDE_AFTER_MS = 1_000;

export type WindowDeps = {
  browser: Browser;
  links: LinkServer;
  addresses: AppAddresses;
  screen: Screen<LoopbackWindow>;
  /** The built script that gives pages their road to main. */
  readBridge(): string;
  prepare(session: DevToolsSession): Promise<void>;
};

/** A window of Chromium. Without a screen it is shown and focused in name only, and its page works all the same. */
export class LoopbackWindow implements LinkedWindow {
  readonly #deps: WindowDeps;
  readonly #page: WindowPage;
  /** The page's pass to the link; null in a window that has none. */
  readonly #secret: string | null;
  #revoke = () => {};
  /** The link that was opened last, with the document it belongs to. */
  #link: { to: WindowLink; loaderId: string } | null = null;
  /** What waits for the link of a new document. */
  #unsent: { channel: string; data: unknown; ports: Port[] }[] = [];
  /** The pages that the application opened here: they alone have the bridge script. */
  readonly #bridged = new Set<string>();

  readonly #events: Record<WindowEvent, Emitter<[]>> = {
    painted: new Emitter(),
    focus: new Emitter(),
    closed: new Emitter(),
    "leaving-page": new Emitter(),
    crashed: new Emitter(),
  };
  readonly #wantedWindows = new Emitter<[url: string]>();
  readonly #titles = new Emitter<[title: string]>();
  #mayNavigate: (url: string) => boolean = () => true;

  #title: string;
  #bounds: Rect;
  #content: Size;
  #zoom = 1;
  #destroyed = false;
  #visible = false;
  #minimised = false;
  #ghost = false;
  /** Whether the window is put away on the screen; null until it was decided. */
  #away: boolean | null = null;

  constructor(options: WindowOptions, deps: WindowDeps) {
    const size = {
      width: Math.max(options.width, options.minWidth),
      height: Math.max(options.height, options.minHeight),
    };
    this.#deps = deps;
    this.#title = options.title;
    this.#content = size;
    this.#bounds = deps.screen.middle(size);
    this.#secret = options.bridge ? randomBytes(32).toString("base64url") : null;
    if (this.#secret) this.#revoke = deps.links.admit(this.#secret, this);
    this.#page = new WindowPage({
      browser: deps.browser,
      size,
      prepare: deps.prepare,
      events: {
        mayLeave: (url) => this.#mayNavigate(deps.addresses.fromPage(url)),
        leaving: () => this.#events["leaving-page"].tell(),
        opensWindow: (url) => this.#wantedWindows.tell(deps.addresses.fromPage(url)),
        painted: () => this.#events.painted.tell(),
        crashed: () => this.#events.crashed.tell(),
        reports: (report) => this.#heard(report),
        gone: () => this.#gone(),
      },
    });
    this.#touch(this.#placeFirst(size));
    // A window that opens while the person works in another may be one that waits unseen for long.
    if (deps.screen.focused) this.#settleOnScreen();
    else setTimeout(() => this.#settleOnScreen(), HIDE_AFTER_MS).unref();
  }

  get title(): string {
    return this.#title;
  }

  get ghost(): boolean {
    return this.#ghost;
  }

  get document(): PageDocument | null {
    const document = this.#page.document;
    return document && { ...document, url: this.#deps.addresses.fromPage(document.url) };
  }

  async readDocument(): Promise<PageDocument> {
    await this.#page.readDocument();
    return this.document!;
  }

  targetId(): Promise<string> {
    return this.#page.id();
  }

  linked(link: WindowLink, { loaderId }: PageDocument): void {
    this.#link = { to: link, loaderId };
    for (const { channel, data, ports } of this.#unsent.splice(0)) link.post(channel, data, ports);
  }

  async load(url: string): Promise<void> {
    const address = this.#deps.addresses.toPage(url);
    const page = address.split(/[?#]/)[0]!;
    if (!this.#secret || this.#bridged.has(page)) return this.#page.load(address);
    this.#bridged.add(page);
    const script = bridgeScript({ source: this.#deps.readBridge(), secret: this.#secret, page });
    await this.#page.load(address, script);
  }

  reload(): void {
    this.#touch(this.#page.reload());
  }

  run<T>(script: string): Promise<T> {
    return this.#page.run<T>(script);
  }

  post(channel: string, data: unknown, ports: Port[]): void {
    if (this.#link && this.#link.loaderId === this.document?.loaderId) this.#link.to.post(channel, data, ports);
    else if (this.#secret && !this.#destroyed) this.#unsent.push({ channel, data: structuredClone(data), ports });
    else for (const port of ports) port.close();
  }

  show(activate: boolean): void {
    this.#visible = true;
    this.#minimised = false;
    this.#settleOnScreen();
    if (activate) this.focus();
  }

  hide(): void {
    this.#visible = false;
    this.#settleOnScreen();
    this.#blurred();
  }

  focus(): void {
    if (this.#destroyed) return;
    if (!this.#deps.screen.headless) this.#touch(this.#page.bringToFront());
    this.#focused();
  }

  restore(): void {
    this.#minimised = false;
    this.#settleOnScreen();
  }

  /** What the person's minimise button does. */
  minimise(): void {
    this.#minimised = true;
    this.#settleOnScreen();
    this.#blurred();
  }

  close(): void {
    this.#touch(this.#page.close());
  }

  /** Chromium itself writes the page's title on the window. */
  setTitle(title: string): void {
    this.#title = title;
  }

  emulateTheme(theme: "system" | "light" | "dark"): void {
    this.#touch(this.#page.emulateTheme(theme));
  }

  state() {
    return {
      destroyed: this.#destroyed,
      visible: this.#visible && !this.#destroyed,
      minimised: this.#minimised,
      focused: this.#deps.screen.focused === this,
      zoom: this.#zoom,
      content: this.#content,
    };
  }

  bounds(): Rect {
    return this.#bounds;
  }

  setBounds(bounds: Rect): void {
    this.#bounds = bounds;
    // A minimised window cannot be moved; it goes there when it comes back.
    if (!this.#away) this.#touch(this.#page.place(bounds));
  }

  setGhost(on: boolean): void {
    this.#ghost = on;
    this.#settleOnScreen();
  }

  capture(area: Rect) {
    return this.#page.capture(area);
  }

  onOpenWindow(listener: (url: string) => void): void {
    this.#wantedWindows.on(listener);
  }

  onNavigate(rule: (url: string) => boolean): void {
    this.#mayNavigate = rule;
  }

  on(event: WindowEvent, listener: () => void): void {
    this.#events[event].on(listener);
  }

  onPageTitle(listener: (title: string) => void): void {
    this.#titles.on(listener);
  }

  /** The first window has to measure the screen before it can stand in its middle. */
  async #placeFirst(size: Size): Promise<void> {
    const { screen } = this.#deps;
    const given = this.#bounds;
    if (!screen.headless && !screen.measuredArea) {
      screen.workArea = await this.#page.measureScreen();
      if (this.#bounds === given) this.#bounds = screen.middle(size);
    }
    await this.#page.place(this.#bounds);
  }

  #heard(report: PageReport): void {
    const { screen } = this.#deps;
    if ("title" in report) {
      this.#titles.tell(report.title);
    } else if ("cursor" in report) {
      screen.cursorSeen(report.cursor);
    } else if ("focused" in report) {
      // Without a screen the focus goes where the application or a test puts it.
      if (screen.headless) return;
      if (report.focused && !this.#away) this.#focused();
      else this.#blurred();
      this.#touch(this.#page.isMinimised().then((minimised) => this.#foundMinimised(minimised)));
    } else {
      screen.workArea = report.workArea;
      this.#content = report.content;
      this.#zoom = report.zoom;
      if (!screen.headless && !this.#away) this.#bounds = report.bounds;
    }
  }

  #focused(): void {
    const { screen } = this.#deps;
    if (screen.focused === this) return;
    screen.focused = this;
    this.#events.focus.tell();
  }

  #blurred(): void {
    const { screen } = this.#deps;
    if (screen.focused === this) screen.focused = null;
  }

  /** Chromium cannot hide a window of the screen, so one that must not be seen is minimised. */
  #settleOnScreen(): void {
    if (this.#deps.screen.headless || this.#destroyed) return;
    const away = !this.#visible || this.#minimised || this.#ghost;
    if (away === this.#away) return;
    this.#away = away;
    this.#touch(away ? this.#page.place("minimized") : this.#page.bringBack(this.#bounds));
  }

  /** The person may have minimised the window, or brought it back. */
  #foundMinimised(minimised: boolean): void {
    if (minimised === this.#away) return;
    this.#away = minimised;
    this.#minimised = minimised;
  }

  #gone(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#revoke();
    for (const port of this.#unsent.splice(0).flatMap(({ ports }) => ports)) port.close();
    this.#blurred();
    this.#events.closed.tell();
  }

  /** For steps that a window may outlive or not: one that closed meanwhile needs them no more. */
  #touch(step: Promise<void>): void {
    step.catch(() => {});
  }
}
