import { BrowserWindow, type DownloadItem, type Event, type IpcMainInvokeEvent, type WebContents } from "electron";
import { isRendererOrigin, isSandboxedFile } from "#shared/links/app-origin.ts";
import type { AppWindow, Port, Rect, Sender, WindowEvent, WindowOptions } from "../types.ts";
import { showContextMenus } from "./context-menu.ts";
import { InputPass } from "./input-pass.ts";
import { NOTE_PRESSES, TAKE_PRESS } from "./page-presses.ts";
import { handOver } from "./ports.ts";
import { shellWindowOptions } from "./window-options.ts";

/** Scripts there see the page's document, and its own scripts cannot pretend anything to them. */
const OWN_WORLD = 1_001;

/** The open windows, by the pages that they show. */
export class ShellWindows {
  readonly #bridgeScript: string;
  readonly #windows = new Map<WebContents, ShellWindow>();

  constructor(bridgeScript: string) {
    this.#bridgeScript = bridgeScript;
  }

  create(options: WindowOptions): AppWindow {
    const window = new BrowserWindow(
      shellWindowOptions(options, { os: process.platform, bridgeScript: this.#bridgeScript }),
    );
    const page = window.webContents;
    const shellWindow = new ShellWindow(window);
    this.#windows.set(page, shellWindow);
    window.on("closed", () => this.#windows.delete(page));
    return shellWindow;
  }

  senderOf({ sender, senderFrame }: IpcMainInvokeEvent): Sender {
    return {
      window: this.#windows.get(sender) ?? null,
      // There is no frame any more when the page was left since.
      mainFrame: senderFrame !== null && senderFrame === sender.mainFrame,
      url: senderFrame?.url ?? "",
    };
  }
}

export class ShellWindow implements AppWindow {
  readonly native: BrowserWindow;
  /** The window itself no longer tells it once it is closed. */
  readonly #page: WebContents;
  #onOpenWindow: (url: string) => void = () => {};

  constructor(native: BrowserWindow) {
    this.native = native;
    this.#page = native.webContents;
    // The shell does not say whether the person caused it.
    const input = new InputPass();
    let maySave = true;
    const renew = () => {
      input.renew();
      maySave = true;
    };
    this.#page.on("before-mouse-event", (_event, { type }) => type === "mouseUp" && renew());
    this.#page.on("before-input-event", (_event, { type, key, control, meta }) => {
      // What the person writes in our own page must not open windows for a frame in it.
      const isWriting = key.length === 1 && !control && !meta && this.#page.focusedFrame === this.#page.mainFrame;
      if (type === "keyDown" && !isWriting) renew();
    });
    const { session } = this.#page;
    // The person is asked where to save each file, which a page in a frame could have go on without end.
    const onDownload = (event: Event, item: DownloadItem, page: WebContents) => {
      const url = item.getURL().replace(/^blob:/, "");
      if (page !== this.#page || (isRendererOrigin(url) && !isSandboxedFile(url))) return;
      if (!maySave) event.preventDefault();
      maySave = false;
    };
    session.on("will-download", onDownload);
    native.on("closed", () => session.off("will-download", onDownload));
    this.#page.setWindowOpenHandler(({ url }) => {
      if (input.take()) this.#onOpenWindow(url);
      else void input.takeUnseen(() => this.#runApart(TAKE_PRESS)).then((taken) => taken && this.#onOpenWindow(url));
      return { action: "deny" };
    });
    this.#page.on("dom-ready", () => void this.#runApart(NOTE_PRESSES));
    showContextMenus(native);
    this.#page.on("will-attach-webview", (event) => event.preventDefault());
  }

  /** Runs a script where the page's own can't reach it, and gives whether its answer is true. */
  async #runApart(code: string): Promise<boolean> {
    try {
      return (await this.#page.executeJavaScriptInIsolatedWorld(OWN_WORLD, [{ code }])) === true;
    } catch {
      return false; // The page is gone.
    }
  }

  async load(url: string): Promise<void> {
    await this.native.loadURL(url);
  }

  reload(): void {
    this.#page.reload();
  }

  async run<T>(script: string): Promise<T> {
    // The shell would wait for an answer for ever.
    if (this.#page.isCrashed()) throw new Error("The page has crashed.");
    return this.#page.executeJavaScript(script);
  }

  post(channel: string, data: unknown, ports: Port[]): void {
    handOver(ports, (transfer) => this.#page.postMessage(channel, data, transfer));
  }

  show(activate: boolean): void {
    if (activate) this.native.show();
    else this.native.showInactive();
  }

  hide(): void {
    this.native.hide();
  }

  focus(): void {
    this.native.focus();
  }

  restore(): void {
    this.native.restore();
  }

  close(): void {
    this.native.close();
  }

  setTitle(title: string): void {
    this.native.setTitle(title);
  }

  state() {
    const { native } = this;
    if (native.isDestroyed()) {
      const content = { width: 0, height: 0 };
      return { destroyed: true, visible: false, minimised: false, focused: false, zoom: 1, content };
    }
    const { width, height } = native.getContentBounds();
    return {
      destroyed: false,
      visible: native.isVisible(),
      minimised: native.isMinimized(),
      focused: native.isFocused(),
      zoom: this.#page.getZoomFactor(),
      content: { width, height },
    };
  }

  bounds(): Rect {
    return this.native.getBounds();
  }

  setBounds(bounds: Rect): void {
    this.native.setBounds(bounds);
  }

  setGhost(on: boolean): void {
    this.native.setOpacity(on ? 0 : 1);
    this.native.setIgnoreMouseEvents(on);
  }

  async capture(area: Rect) {
    const image = await this.#page.capturePage(area, { stayHidden: true, stayAwake: false });
    return {
      empty: image.isEmpty(),
      png: () => image.toPNG(),
      jpeg: (quality: number) => image.toJPEG(quality),
    };
  }

  onOpenWindow(listener: (url: string) => void): void {
    this.#onOpenWindow = listener;
  }

  onNavigate(rule: (url: string) => boolean): void {
    this.#page.on("will-navigate", (event) => {
      if (event.initiator !== this.#page.mainFrame || !rule(event.url)) event.preventDefault();
    });
    // An address that was allowed may still answer with another one.
    this.#page.on("will-redirect", (event) => {
      if (event.isMainFrame && !rule(event.url)) event.preventDefault();
    });
  }

  on(event: WindowEvent, listener: () => void): void {
    if (event === "painted") {
      this.native.once("ready-to-show", listener);
    } else if (event === "focus") {
      this.native.on("focus", () => listener());
    } else if (event === "closed") {
      this.native.on("closed", listener);
    } else if (event === "crashed") {
      // Whoever hears it may load a page, so the shell has to be done with the dead one.
      this.#page.on("render-process-gone", () => void setImmediate(listener));
    } else {
      this.#page.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
        if (isMainFrame && !isSameDocument) listener();
      });
    }
  }

  onPageTitle(listener: (title: string) => void): void {
    this.native.on("page-title-updated", (event, title) => {
      event.preventDefault();
      listener(title);
    });
  }
}
