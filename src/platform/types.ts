/**
 * What the application needs of a desktop, and nothing else: main speaks to this interface only.
 * `electron/` meets it with the desktop shell, `loopback/` with Chromium windows that Node serves.
 */
export interface Platform {
  readonly os: NodeJS.Platform;
  readonly packaged: boolean;
  readonly version: string;
  /** The launch arguments without the program and its script. */
  readonly argv: readonly string[];
  readonly resourcesDir: string;
  /** The folder of the built application: `main/`, `controller/`, `renderer/` and `icon.png`. */
  readonly appDir: string;
  /** What this desktop lacks. Ask this, never which implementation runs. */
  readonly missing: ReadonlySet<MissingFeature>;

  /** Names the application and its data folder, which is made when it does not exist. Before anything reads a path. */
  setIdentity(name: string, dataDir: string): void;
  paths(): { appData: string; userData: string; home: string };
  ready(): Promise<void>;
  /** Asks to quit: raises `onBeforeQuit`. */
  quit(): void;
  /** Ends at once, with the controller, and asks nobody. */
  exit(code: number): void;
  /** Starts the application again, with these launch arguments, once this process has ended. */
  relaunch(argv: readonly string[]): void;
  onBeforeQuit(listener: (event: { veto(): void }) => void): void;
  on(event: "all-windows-closed" | "activate" | "before-quit-for-update", listener: () => void): void;
  onOpenUrl(listener: (url: string) => void): void;
  /** The person opens a file or folder with the application: from a terminal, or on its icon. */
  onOpenFile(listener: (path: string) => void): void;
  /**
   * False when another instance runs; that one then hears of this process's arguments. It answers false when it is about
   * to end: the application then starts anew after it, so that no start is lost.
   */
  singleInstance(onSecond: (argv: readonly string[]) => boolean): Promise<boolean>;
  registerLinkScheme(scheme: string): void;

  /** Declares the scheme of the window app: standard, secure, with fetch, CORS and streaming. Before `ready`. */
  registerScheme(scheme: string): void;
  /** An address of that scheme as other pages see it: those in frames need the origin of the window around them. */
  addressInPages(url: string): string;
  /**
   * The `origin` header of a request is the platform's word, not the page's: "null" for a document that has no origin, and
   * absent when no page asked.
   */
  serveScheme(scheme: string, handler: (request: Request) => Promise<Response>): void;
  /** The file with its content type, as a response that streams. */
  loadFile(path: string): Promise<Response>;
  /** Always hidden at first. */
  createWindow(options: WindowOptions): AppWindow;
  handle(channel: string, handler: (sender: Sender, request: unknown) => Promise<unknown>): void;
  allowPermission(rule: PermissionRule): void;
  /** Writes what pages keep in their own storage to disk. */
  flushStorage(): Promise<void>;
  /**
   * True accepts a certificate; false leaves it to the desktop's own verdict. Setting it anew drops remembered verdicts.
   * The port comes where the certificate had to be asked for once more: who serves it could show another one then.
   */
  verifyCertificates(rule: (host: string, certificate: PresentedCertificate, port?: number) => Promise<boolean>): void;

  spawnController(entry: string, args: string[], options: { env: NodeJS.ProcessEnv; name: string }): Child;
  channel(): [Port, Port];

  setMenu(template: MenuItem[]): void;
  setAbout(panel: { name: string; version: string; credits?: string }): void;
  tray?(options: { icon?: string; title: string; onClick(): void }): {
    setMenu(items: MenuItem[]): void;
    destroy(): void;
  };
  dock?: { icon(path: string): void; badge(count: number): void; menu(items: MenuItem[]): void; bounce(): void };
  notifications: {
    /** Whether the desktop shows any. After a failure the answer is no until one is shown, so go on trying. */
    supported(): boolean;
    /** A Mac asks the person with the first one whether it may show any, and that one is lost: give it one to lose. */
    askWith?(notification: { title: string; body: string }): void;
    show(notification: {
      title: string;
      body: string;
      sticky: boolean;
      onClick(): void;
      /** With the reason when it could not be shown. */
      onGone(failure?: string): void;
    }): void;
  };
  /** Only an installed build can be updated. */
  loadUpdater?(feed?: string): Promise<Updater>;
  keychain: Keychain;
  chooseFolder(options: {
    window?: AppWindow;
    title: string;
    message?: string;
    button?: string;
    create: boolean;
    /** A zip archive will do as well. */
    archive?: boolean;
  }): Promise<string | null>;
  /** Shows a message and answers the index of the pressed button. */
  message(options: {
    type: "info" | "question" | "warning" | "error";
    message: string;
    detail?: string;
    buttons: string[];
    default: number;
    cancel: number;
  }): Promise<number>;
  openExternal(url: string): Promise<void>;
  reveal(path: string): void;
  setTheme(source: "system" | "light" | "dark"): void;
  cursor(): Point;
  workArea(at: Point): Rect;
}

/** Whether a page gets what it asks for, by the desktop shell's names, but with `microphone` and `camera` apart. */
export type PermissionRule = (permission: string, page: { url: string; mainFrame: boolean }) => boolean;

export type MissingFeature = "tray" | "dock" | "osNotifications" | "updater" | "linkScheme" | "keychain" | "opacity";

export type Point = { x: number; y: number };
export type Size = { width: number; height: number };
export type Rect = Point & Size;

export type MenuItem = {
  label?: string;
  role?: string;
  shortcut?: string;
  enabled?: boolean;
  separator?: boolean;
  click?(): void;
  items?: MenuItem[];
};

export type WindowOptions = Size & {
  minWidth: number;
  minHeight: number;
  title: string;
  /** Gives the page the bridge script. Pages of other parties never get it. */
  bridge: boolean;
  /** Passes the click that activates the window on to its page. */
  firstClick: boolean;
};

/** "crashed": the process of the page has died, and the window shows nothing until a page is loaded. */
export type WindowEvent = "painted" | "focus" | "closed" | "leaving-page" | "crashed";

export interface AppWindow {
  load(url: string): Promise<void>;
  /** Loads the page anew at the address where it is, or was when it crashed. */
  reload(): void;
  /** Runs a script in the page's main frame, once it is loaded. Fails when the page has crashed. */
  run<T>(script: string): Promise<T>;
  post(channel: string, data: unknown, ports: Port[]): void;
  show(activate: boolean): void;
  hide(): void;
  focus(): void;
  restore(): void;
  close(): void;
  setTitle(title: string): void;
  state(): { destroyed: boolean; visible: boolean; minimised: boolean; focused: boolean; zoom: number; content: Size };
  bounds(): Rect;
  setBounds(bounds: Rect): void;
  /** Fully transparent and letting clicks through, yet on screen. */
  setGhost(on: boolean): void;
  /** A desktop may have to encode the picture elsewhere: await it. */
  capture(area: Rect): Promise<{
    empty: boolean;
    png(): Uint8Array;
    jpeg(quality: number): Uint8Array | Promise<Uint8Array>;
  }>;
  /**
   * With a click or a key the person asked for a new window, which is never opened by itself. Each asks for one; what a
   * page wants of its own accord goes nowhere.
   */
  onOpenWindow(listener: (url: string) => void): void;
  /** The page itself is about to leave for another one; false cancels. Frames within it cannot make it leave. */
  onNavigate(rule: (url: string) => boolean): void;
  on(event: WindowEvent, listener: () => void): void;
  onPageTitle(listener: (title: string) => void): void;
}

/** Who sent a request, as the platform knows it and never as the page says. */
export type Sender = { window: AppWindow | null; mainFrame: boolean; url: string };

/** One end of a message channel. Messages are structured values: dates and bytes arrive as they left. */
export interface Port {
  post(message: unknown): void;
  start(): void;
  close(): void;
  onMessage(listener: (message: unknown) => void): void;
  onClose(listener: () => void): void;
}

export interface Child {
  readonly pid: number | undefined;
  post(message: unknown, ports?: Port[]): void;
  /** At once: a child that hangs would not heed a polite signal. */
  kill(): void;
  onMessage(listener: (message: unknown) => void): void;
  onExit(listener: (code: number | null) => void): void;
}

/** The controller's end of the link to the process that started it. */
export interface ParentChannel {
  /** Throws when the message holds what the link cannot carry. */
  post(message: unknown): void;
  /** Messages that came before the first listener reach it as well. */
  onMessage(listener: (message: unknown, ports: Port[]) => void): void;
  /** The process that started this one is gone without a word. Where the desktop ends both together, nobody hears it. */
  onGone(listener: () => void): void;
}

/** A desktop may ask the person first, and answer later. */
export interface Keychain {
  available(): boolean | Promise<boolean>;
  /** The storage behind the encryption, where the desktop tells. */
  backend?(): string;
  encrypt(text: string): Uint8Array | Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): string | Promise<string>;
}

export type PresentedCertificate = {
  /** PEM text of the leaf certificate. */
  data: string;
  issuer?: PresentedCertificate;
  fingerprint: string;
};

/** Downloads by itself what it finds. */
export interface Updater {
  onEvent(listener: (event: UpdaterEvent) => void): void;
  /** Fails when it could not look; the "error" that follows says so as well. */
  check(): Promise<void>;
  quitAndInstall(): void;
}

export type UpdaterEvent =
  | { kind: "checking" }
  | { kind: "none" }
  | { kind: "available" | "downloaded"; version?: string }
  | { kind: "progress"; percent: number }
  | { kind: "error"; message: string };
