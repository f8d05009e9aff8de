import { shallowReactive } from "vue";
import type { PageRect } from "#shared/preview-element.ts";
import { type PreviewMessage, type PreviewOrder, previewMessageSchema } from "#shared/preview-messages.ts";
import { PAGE_LEFT, PageRecorder } from "../recording/page-recorder.ts";
import { BrowserCommands, PageLeft } from "./browser-commands.ts";
import { addressOn, pathOf } from "./page-address.ts";
import { withNavigation } from "./page-history.ts";
import { joinedLog, NOTHING_TOLD, type PageLog, withConsoleCall, withError, withRequest } from "./page-log.ts";
import { type CaptureFrame, fileOfPicture } from "./page-picture.ts";
import type { StoredPage } from "./stored-page.ts";
import { NOTHING_SHOWN, type PreviewTabState } from "./tab-state.ts";

/** What a preview shows: an app, and the page to begin with. */
export type PreviewTarget = {
  /** `local:<threadId>:<app name>` */
  envId: string;
  envBaseUrl: string;
  /** The origins of the thread's other apps, to which pages may lead. */
  allowedOrigins: readonly string[];
  path?: string | undefined;
};

export type ScreenshotOptions = {
  format?: "jpg" | "png";
  /** All of the page, not only what is in view. */
  fullPage?: boolean;
  /** The person selects a part of it. */
  area?: boolean;
  agent?: boolean;
  signal?: AbortSignal | undefined;
};

type PreviewTabOptions = {
  id: string;
  owner: "user" | "agent";
  /** Takes the picture from the window itself, where the desktop can do so. */
  captureFrame?: CaptureFrame | undefined;
  /** The page asks for a tab of its own. */
  onOpenTab(url: string, background: boolean): void;
  /** A recording ended by itself. */
  onCut?: ((film: File | null, reason: string) => void) | undefined;
  /** What is shown has changed. */
  onMoved?: ((page: StoredPage) => void) | undefined;
};

const INIT_MS = 100;
const RETRY_MS = [1_000, 2_000, 5_000];
/** A page that has loaded may be busy for a while before it answers. */
const MUTE_MS = 5_000;
const AREA_MS = 120_000;
const PICTURE_MS = 30_000;

/** One page of a thread's live preview: what it shows, what the page tells, and how to steer it. */
export class PreviewTab {
  readonly id: string;
  readonly owner: "user" | "agent";
  readonly state: PreviewTabState = shallowReactive({ ...NOTHING_SHOWN });
  readonly recorder = new PageRecorder({
    state: this.state,
    post: (order) => this.post(order),
    onCut: (film, reason) => this.#options.onCut?.(film, reason),
  });
  /** What earlier pages told, while somebody wants to hear of more than the last one. */
  earlier: PageLog | null = null;
  readonly #options: PreviewTabOptions;
  readonly #commands = new BrowserCommands((order) => this.post(order));
  #frame: HTMLIFrameElement | null = null;
  /** A page has been in the frame. What it leads to may be a document without our script, such as a PDF file. */
  #hasCome = false;
  /** The page has said something since it was last waited for. */
  #isHeard = false;
  #background = false;
  /** The next page is the answer to an address that the window asked for, also when it stands at another one. */
  #isOwnLoad = false;
  /** The person was asked to point at something. */
  #maySelect = false;

  constructor(options: PreviewTabOptions) {
    this.id = options.id;
    this.owner = options.owner;
    this.#options = options;
  }

  /** The address that the frame loads. */
  get source(): string {
    return this.state.origin && this.state.origin + this.state.framePath;
  }

  /** The address of the page that is shown. */
  get url(): string {
    return this.state.origin && this.state.origin + this.state.currentPath;
  }

  get canGoBack(): boolean {
    return this.state.historyIndex > 0;
  }

  get canGoForward(): boolean {
    return this.state.historyIndex < this.state.history.length - 1;
  }

  /** Shows an app. A page that is shown already is not loaded again. */
  open({ envId, envBaseUrl, allowedOrigins, path }: PreviewTarget): void {
    const base = URL.parse(envBaseUrl);
    if (!base) return;
    const { state } = this;
    const origins = [...new Set([base.origin, ...allowedOrigins])];
    // An app that came back at another port shows the page that it was on.
    const latest = origins.includes(state.origin) ? this.url : state.currentPath;
    const wanted = path ?? (state.envId === envId ? latest : pathOf(base));
    const page = addressOn(wanted, base.href, origins) ?? base;
    const isShown = state.envId === envId && this.url === page.href && this.#frame !== null;
    if (!isShown) {
      this.#leavePage();
      this.#beginDocument();
      state.origin = page.origin;
      state.framePath = state.currentPath = pathOf(page);
      state.history = [page.href];
      state.historyIndex = 0;
    }
    state.envId = envId;
    state.envBaseUrl = envBaseUrl;
    state.allowedOrigins = origins;
    state.isOpen = true;
    this.#moved();
  }

  /** Loads a path of the app, or a whole address that lies in one of the thread's apps. */
  navigate(address: string): void {
    const { state } = this;
    const page = addressOn(address, this.url, state.allowedOrigins);
    if (!page) {
      const { host } = new URL(this.url);
      throw new Error(`The preview stays on ${host}. Enter a path such as /settings.`);
    }
    const history = [...state.history.slice(0, state.historyIndex + 1), page.href];
    this.#load(page, history, history.length - 1);
  }

  goBack(): void {
    this.#traverse(-1);
  }

  goForward(): void {
    this.#traverse(1);
  }

  refresh(): void {
    const { history, historyIndex } = this.state;
    if (this.url) this.#load(new URL(this.url), history, historyIndex);
  }

  close(): void {
    this.#leavePage();
    this.state.isOpen = false;
  }

  /** Asks the script in the page to do something; see its commands. */
  executeCommand(
    command: string,
    args?: Record<string, unknown>,
    timeoutMs?: number,
    signal?: AbortSignal,
  ): Promise<unknown> {
    return this.#commands.run(command, args, timeoutMs, signal);
  }

  async takeScreenshot({ format = "jpg", fullPage = false, area = false, ...options }: ScreenshotOptions = {}) {
    const { state } = this;
    const { agent = false, signal } = options;
    if (!state.bridgeReady) throw new Error("The page is not ready for a screenshot yet. Try again in a moment.");
    const frame = this.#frame;
    const { generation } = state;
    const page = frame?.contentWindow;
    const stay = () => {
      signal?.throwIfAborted();
      if (this.#frame?.contentWindow !== page || state.generation !== generation) throw new Error("iframe navigated");
    };
    state.capturing = !area;
    try {
      const { captureFrame } = this.#options;
      let rect: PageRect | undefined;
      // In the size of a device the window shows the page smaller than it is.
      const isScaled = frame && frame.getBoundingClientRect().width < frame.offsetWidth;
      if (captureFrame && frame && !fullPage && !isScaled) {
        if (area) {
          const args = { format, fullPage, agent, selectOnly: true };
          const answer = await this.executeCommand("browser_screenshot_area", args, AREA_MS, signal);
          rect = (answer as { rect: PageRect }).rect;
        }
        const picture = await captureFrame(frame, { format, agent, ...(rect && { rect }) }).catch(() => null);
        stay();
        if (picture) return fileOfPicture(picture, format);
        // The page draws itself where the window cannot tell its picture from what lies over it.
      }
      const answer = await this.executeCommand(
        area ? "browser_screenshot_area" : "browser_screenshot",
        { format, fullPage, agent, ...(rect && { rect }) },
        area ? AREA_MS : PICTURE_MS,
        signal,
      );
      const image = (answer as { image?: unknown } | null)?.image;
      if (typeof image !== "string" || !image) throw new Error("screenshot returned no image data");
      return fileOfPicture(image, format);
    } finally {
      state.capturing = false;
    }
  }

  /** Keeps the page from taking the keyboard while the person looks elsewhere. */
  setBackground(background: boolean): void {
    this.#background = background;
    this.post({ type: "tarn:background", background });
  }

  /** Takes the frame that shows the tab, until the returned function is called. */
  attach(frame: HTMLIFrameElement): () => void {
    this.#frame = frame;
    this.state.awaitedSince = Date.now();
    this.#hasCome = false;
    const onMessage = (event: MessageEvent) => this.#receive(event);
    const retries = [...RETRY_MS];
    let retry: ReturnType<typeof setTimeout> | undefined;
    let greetings = 0;
    const greet = () => {
      const { origin, allowedOrigins: apps } = this.state;
      // The page may have led to another of the thread's apps, which says so only once it was greeted.
      const addressees = [origin, ...apps.filter((app) => app !== origin)];
      const hello = { background: this.#background, captureActive: true, apps: [...apps] };
      this.post({ type: "tarn:bridge-init", ...hello }, addressees[greetings++ % addressees.length]);
    };
    const onLoad = () => {
      // The timers of a hidden window may come only once a minute.
      if (this.state.awaitedSince !== null) greet();
      this.state.loading = false;
      clearTimeout(retry);
      // The browser's own page for what it cannot reach ends loading as well. The app's address may only just have begun.
      if (this.#hasCome || !this.source.startsWith("https:") || retries.length === 0) {
        if (this.state.awaitedSince !== null) retry = this.#awaitWord();
        return;
      }
      retry = setTimeout(() => {
        if (!this.#hasCome) frame.src = this.source;
      }, retries.shift());
    };
    window.addEventListener("message", onMessage);
    frame.addEventListener("load", onLoad);
    // The page cannot say when its script begins to listen, and its end of loading may never come.
    const timer = setInterval(() => {
      if (this.state.awaitedSince !== null) greet();
    }, INIT_MS);
    return () => {
      clearInterval(timer);
      clearTimeout(retry);
      window.removeEventListener("message", onMessage);
      frame.removeEventListener("load", onLoad);
      if (this.#frame !== frame) return;
      this.#frame = null;
      this.state.framePath = this.state.currentPath;
      this.state.bridgeReady = false;
      this.#endWork();
    };
  }

  /** Finds out whether a document that has loaded can be asked anything. */
  #awaitWord(): ReturnType<typeof setTimeout> {
    this.#isHeard = false;
    // The page before may have loaded only now, while its server still works on the next one. It answers.
    const step = { kind: "wait", for: "quiet", ms: 1 };
    this.executeCommand("browser_agent_step", { step }, MUTE_MS).catch(() => {});
    return setTimeout(() => {
      if (this.#isHeard) return;
      this.state.isMute = true;
      this.#beginDocument();
      this.#endWork();
    }, MUTE_MS);
  }

  /** Lets the person point at elements of the page, or ends that. */
  async setPicker(active: boolean): Promise<void> {
    this.#maySelect = active;
    await this.executeCommand("browser_set_picker", { active }, 8_000);
  }

  /** Where a rectangle of the page stands in the window. */
  placeOf({ x, y, w, h }: PageRect): DOMRect {
    if (!this.#frame) return new DOMRect();
    const { left, top, width } = this.#frame.getBoundingClientRect();
    const scale = width / this.#frame.offsetWidth || 1;
    return new DOMRect(left + x * scale, top + y * scale, w * scale, h * scale);
  }

  /** The person works in the page, not elsewhere in the window. */
  get hasFocus(): boolean {
    return this.#frame !== null && document.activeElement === this.#frame;
  }

  /** Whether the person just pressed something in the page, without which it may not open anything in the window. */
  get #isPressed(): boolean {
    return this.hasFocus && navigator.userActivation.isActive;
  }

  /** False when there is no page to tell. */
  post(order: PreviewOrder, origin = this.state.origin): boolean {
    const page = this.#frame?.contentWindow;
    if (!page || !origin) return false;
    page.postMessage(order, origin);
    return true;
  }

  /** Says to which apps the page may lead. */
  allow(origins: readonly string[]): void {
    this.state.allowedOrigins = origins;
    this.post({ type: "tarn:apps", apps: [...origins] });
  }

  #traverse(by: number): void {
    const { history, historyIndex } = this.state;
    const address = history[historyIndex + by];
    if (address) this.#load(new URL(address), history, historyIndex + by);
  }

  #load(page: URL, history: readonly string[], historyIndex: number): void {
    this.#leavePage();
    Object.assign(this.state, {
      origin: page.origin,
      framePath: pathOf(page),
      currentPath: pathOf(page),
      history,
      historyIndex,
    });
    this.#moved();
  }

  #endWork(): void {
    this.#commands.rejectAll(new PageLeft("The preview went on to another page."));
    void this.recorder.fail(PAGE_LEFT);
  }

  #leavePage(): void {
    this.#endWork();
    this.#isOwnLoad = true;
    this.#maySelect = false;
    Object.assign(this.state, {
      generation: this.state.generation + 1,
      loading: true,
      awaitedSince: Date.now(),
      bridgeReady: false,
      isMute: false,
      pickedSelection: null,
      pickerActive: false,
      pickerSelectionCount: 0,
      contextMenu: null,
      domMutationCount: 0,
    });
  }

  #receive({ source, origin, data }: MessageEvent): void {
    const { state } = this;
    if (!state.origin || source === null || source !== this.#frame?.contentWindow) return;
    if (!state.allowedOrigins.includes(origin)) return;
    const message = previewMessageSchema.safeParse(data);
    if (!message.success) return;
    this.#isHeard = true;
    state.isMute = false;
    this.#take(message.data, origin);
  }

  #take(message: PreviewMessage, origin: string): void {
    const { state } = this;
    switch (message.type) {
      case "tarn:bridge-ready":
        // It speaks for a new document: what the last one was asked stays unanswered.
        if (state.bridgeReady) this.#endWork();
        // So does the person's wish to point at something in it.
        this.#maySelect = false;
        this.#endPick();
        this.#beginDocument();
        this.#hasCome = true;
        state.awaitedSince = null;
        state.bridgeReady = true;
        break;
      case "tarn:loading":
        // Where it ends in the same document, as with the routers of most apps, no other one will say that it is ready.
        state.awaitedSince = message.loading ? Date.now() : null;
        state.loading = message.loading;
        break;
      case "tarn:navigation":
        this.#follow(message, origin);
        break;
      case "tarn:open-tab":
        if (!this.#isPressed && state.agentStep === null) break;
        if (state.isOpen && state.allowedOrigins.includes(URL.parse(message.url)?.origin ?? "")) {
          this.#options.onOpenTab(message.url, message.background);
        }
        break;
      case "tarn:browser-result":
        this.#commands.answer(message.commandId, message.success, message.data);
        break;
      case "tarn:error": {
        const { message: text, source, path } = message;
        const error = {
          message: text || "Unknown error",
          source,
          path: path || state.currentPath,
          timestamp: Date.now(),
        };
        state.pageErrors = withError(state.pageErrors, error);
        break;
      }
      case "tarn:console":
        state.consoleEntries = withConsoleCall(state.consoleEntries, message);
        break;
      case "tarn:network":
        state.networkEntries = withRequest(state.networkEntries, message, this.url);
        break;
      case "tarn:dom-mutated":
        state.domMutationCount += message.count;
        break;
      case "tarn:element-picked": {
        // A page that was not asked must not open anything in the window.
        if (!this.#maySelect) break;
        this.#maySelect = false;
        const { element, elements = [element], region = null } = message;
        state.pickedSelection = { element, elements, region };
        state.devtoolsTab = "elements";
        this.#endPick();
        break;
      }
      case "tarn:picker-selection":
        state.pickerSelectionCount = Math.max(0, message.count);
        break;
      case "tarn:picker-state":
        // While it is active the page gets keys that were meant for the window.
        if (!message.active) this.#endPick();
        else if (this.#maySelect) state.pickerActive = true;
        break;
      case "tarn:picker-cancelled":
        state.pickerCancelledAt = message.ts;
        this.#endPick();
        break;
      case "tarn:picker-shortcut":
        state.pickerShortcutPresses++;
        break;
      case "tarn:context-menu": {
        if (!this.#isPressed) break;
        const { element, x, y } = message;
        state.contextMenu = { element, x, y };
        break;
      }
      case "tarn:context-menu-dismiss":
        state.contextMenu = null;
        break;
      case "tarn:frame-result":
        this.recorder.take(message);
        break;
    }
  }

  /** Nothing that the page before told is so of this one. */
  #beginDocument(): void {
    const { state } = this;
    this.earlier &&= joinedLog(this.earlier, state);
    Object.assign(state, NOTHING_TOLD, { documents: state.documents + 1 });
  }

  #endPick(): void {
    this.state.pickerActive = false;
    this.state.pickerSelectionCount = 0;
  }

  /** The page went somewhere by itself. */
  #follow({ url, title, navigationType }: Extract<PreviewMessage, { type: "tarn:navigation" }>, sender: string): void {
    const { state } = this;
    const page = URL.parse(url);
    if (!page || page.origin !== sender) return;
    state.title = title;
    const type = navigationType === "load" && this.#isOwnLoad ? "replace" : navigationType;
    this.#isOwnLoad = false;
    if (page.href === this.url) return;
    if (page.origin !== state.origin) state.framePath = pathOf(page);
    state.origin = page.origin;
    state.currentPath = pathOf(page);
    Object.assign(state, withNavigation(state, page.href, type));
    this.#moved();
  }

  #moved(): void {
    const { envId, envBaseUrl, currentPath, allowedOrigins } = this.state;
    if (envId !== null)
      this.#options.onMoved?.({ envId, envBaseUrl, currentPath, allowedOrigins: [...allowedOrigins] });
  }
}
