/*
 * Runs the application with Chromium as its screen: this process serves the pages, opens the
 * windows and answers the calls that pages make over their link. Set up in order: scheme and data
 * folder first, then the claim to be the single instance, then `ready()`, which starts the server
 * and the browser; windows and handlers for the scheme need both. A test socket in the environment
 * swaps the person's desktop for a recorded one, and dialogs, links, menus, tray and dock then go
 * there. Every end passes through the process's exit handler, which releases what was started and
 * may start a successor.
 */
import { spawn } from "node:child_process";
import { mkdirSync, readFileSync, rmSync } from "node:fs";
import type { Server } from "node:net";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { Emitter } from "#shared/emitter.ts";
import type {
  AppWindow,
  Child,
  Keychain,
  MenuItem,
  MissingFeature,
  PermissionRule,
  Platform,
  Point,
  Port,
  Rect,
  Sender,
  Updater,
  WindowOptions,
} from "../types.ts";
import { AppAddresses } from "./app-origin.ts";
import { AppServer } from "./app-server.ts";
import { LoopbackWindow } from "./app-window.ts";
import { Browser } from "./browser.ts";
import { type CertificateRule, verifyCertificates } from "./certificates.ts";
import { ControllerProcess } from "./controller-process.ts";
import { findChromium } from "./find-chromium.ts";
import { KeptStorage } from "./kept-storage.ts";
import { noKeychain, systemKeychain, testKeychain } from "./keychain.ts";
import { LinkServer } from "./link-server.ts";
import { loadFile } from "./load-file.ts";
import { openLink, revealFile } from "./open-outside.ts";
import { chooseFolder, showMessage } from "./person-dialogs.ts";
import { createChannel } from "./ports.ts";
import { RecordedDesktop } from "./recorded-desktop.ts";
import { Screen } from "./screen.ts";
import { SingleInstance } from "./single-instance.ts";
import { openTestSocket } from "./test-socket.ts";
import { emulateTheme } from "./window-page.ts";

type Theme = Parameters<Platform["setTheme"]>[0];
type PlatformEvent = Parameters<Platform["on"]>[0];

export type LoopbackOptions = { argv: readonly string[]; env: NodeJS.ProcessEnv; appDir: string; version: string };

/**
 * The application in windows of Chromium, with this process as its server. The environment may say more:
 * `TARN_LOCAL_CHROMIUM` names the browser's program, `TARN_LOCAL_HEADLESS=1` keeps the windows off the screen.
 * For tests, `TARN_LOCAL_TEST_SOCKET` names the socket on which a test takes the person's place, `TARN_LOCAL_TEST_OS`
 * the system that the application believes to run on, `TARN_LOCAL_TEST_KEYCHAIN=1` gives it a keychain, and
 * `TARN_LOCAL_TEST_UPDATER=1` updates.
 */
export async function createLoopbackPlatform(options: LoopbackOptions): Promise<LoopbackPlatform> {
  return new LoopbackPlatform(options);
}

export class LoopbackPlatform implements Platform {
  readonly os: NodeJS.Platform;
  readonly packaged = false;
  readonly version: string;
  readonly argv: readonly string[];
  readonly resourcesDir: string;
  readonly appDir: string;
  /**
   * What this platform cannot do on this machine, settled once in the constructor. The optional
   * members `tray`, `dock` and `loadUpdater` are set just where their feature is not listed.
   */
  readonly missing: ReadonlySet<MissingFeature>;
  readonly keychain: Keychain;
  readonly notifications: Platform["notifications"];
  readonly tray?: NonNullable<Platform["tray"]>;
  readonly dock?: NonNullable<Platform["dock"]>;
  readonly loadUpdater?: NonNullable<Platform["loadUpdater"]>;

  readonly #env: NodeJS.ProcessEnv;
  /** What a test uses in place of the person's desktop; null for a person. */
  readonly #recorded: RecordedDesktop | null;
  readonly #screen: Screen<LoopbackWindow>;
  readonly #links = new LinkServer();
  readonly #keptStorage = new KeptStorage();
  readonly #windows = new Set<LoopbackWindow>();
  readonly #controllers = new Set<ControllerProcess>();
  /**
   * Aborted once by `release()`. It takes away a dialog that a desktop program still shows and
   * marks that the release has run.
   */
  readonly #ended = new AbortController();
  readonly #events: Record<PlatformEvent, Emitter<[]>> = {
    "all-windows-closed": new Emitter(),
    activate: new Emitter(),
    "before-quit-for-update": new Emitter(),
  };
  readonly #beforeQuit = new Emitter<[event: { veto(): void }]>();
  readonly #openedUrls = new Emitter<[url: string]>();
  readonly #openedFiles = new Emitter<[path: string]>();

  /**
   * Empty until `setIdentity`; the profile, the lock and the keychain of tests lie in this folder,
   * so it has to be set before they are used.
   */
  #userData = "";
  #addresses = new AppAddresses("app");
  /**
   * This and the browser are null until `ready()` has made them.
   */
  #server: AppServer | null = null;
  #browser: Browser | null = null;
  #instance: SingleInstance | null = null;
  #testServer: Server | null = null;
  #theme: Theme = "system";
  /**
   * Until the application sets its rules, no permission is given and no certificate is accepted by
   * this one or the next.
   */
  #allows: PermissionRule = () => false;
  #acceptsCertificate: CertificateRule = async () => false;
  /** The arguments of the next start; null when this end is the last. */
  #nextArgv: readonly string[] | null = null;

  constructor({ argv, env, appDir, version }: LoopbackOptions) {
    const testSocket = env["TARN_LOCAL_TEST_SOCKET"];
    const testKeys = env["TARN_LOCAL_TEST_KEYCHAIN"] === "1";
    // Only Linux is asked for a display, either X11 or Wayland; other systems are taken to have a
    // screen.
    const hasScreen = process.platform !== "linux" || Boolean(env["DISPLAY"] || env["WAYLAND_DISPLAY"]);
    this.argv = argv;
    this.version = version;
    this.appDir = appDir;
    this.resourcesDir = appDir;
    this.#env = env;
    // The other system is believed only together with a test socket; without one the variable has
    // no effect.
    this.os = (testSocket && (env["TARN_LOCAL_TEST_OS"] as NodeJS.Platform)) || process.platform;
    // Windows stay unseen by wish or for lack of a screen. `ready()` asks `staysUnseen` again to
    // tell these apart, since only the second deserves a message.
    this.#screen = new Screen(staysUnseen(env) || !hasScreen);
    // The test keychain gets a function because the data folder is still unknown while this
    // constructor runs.
    this.keychain = testKeys ? testKeychain(() => this.#userData) : (systemKeychain(env) ?? noKeychain);

    const recorded = testSocket ? new RecordedDesktop() : null;
    this.#recorded = recorded;
    this.notifications = {
      supported: () => recorded !== null,
      show: (notification) => void recorded?.notifications.push(notification),
    };
    // Starts with what is absent by default; the lines below add to it or, for the updater of a
    // test, take away.
    const missing = new Set<MissingFeature>(["updater", "linkScheme", "opacity"]);
    if (this.keychain === noKeychain) missing.add("keychain");
    if (recorded) this.tray = (tray) => recorded.openTray(tray);
    else missing.add("tray").add("osNotifications");
    if (recorded && this.os === "darwin") this.dock = dockOf(recorded);
    else missing.add("dock");
    if (recorded && env["TARN_LOCAL_TEST_UPDATER"] === "1") {
      missing.delete("updater");
      this.loadUpdater = async () => this.#testUpdater(recorded);
    }
    this.missing = missing;

    // Without a tray or a menu, the terminal is where a person ends the application.
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, this.#quitOnSignal);
    // The handler runs for every end by `process.exit`, also one that passes `quit()` by.
    process.once("exit", this.#onExit);
  }

  setIdentity(_name: string, dataDir: string): void {
    // Made absolute at once, so that a later change of the working directory cannot move the
    // folder. The mode keeps other users out, but applies only to folders made here.
    this.#userData = resolve(dataDir);
    mkdirSync(this.#userData, { recursive: true, mode: 0o700 });
  }

  paths() {
    const home = this.#env["HOME"] || homedir();
    // The real system decides here and not `os`, which a test may have set to another.
    const appData =
      process.platform === "darwin"
        ? join(home, "Library/Application Support")
        : this.#env["XDG_CONFIG_HOME"] || join(home, ".config");
    return { appData, userData: this.#userData, home };
  }

  async ready(): Promise<void> {
    if (this.#screen.headless && !staysUnseen(this.#env)) {
      console.error(
        "This machine has no screen, so Tarnwick runs without showing its window. Start it where you can see it.",
      );
    }
    const program = findChromium(this.#env);
    // Checked before anything is opened, so a machine without Chromium leaves no server or socket
    // behind.
    if (!program) throw new Error("Tarnwick needs Chromium. Install it, or name its program in TARN_LOCAL_CHROMIUM.");
    await this.#openTestSocket();
    this.#server = new AppServer({
      addresses: this.#addresses,
      // A function, because the two need each other: the browser is made below with the port that
      // this server listens on, and its secret exists only after that.
      browserSecret: () => this.#openBrowser().secret,
      links: this.#links,
      // A missing or unreadable icon is answered with an empty 204 and not as an error.
      icon: () => loadFile(join(this.appDir, "icon.png")).catch(() => new Response(null, { status: 204 })),
    });
    // The rule is looked up at each question through `#allows`, so one set later by
    // `allowPermission` holds for this browser too.
    this.#browser = new Browser({
      program,
      profile: join(this.#userData, "chromium"),
      headless: this.#screen.headless,
      devToolsPort: this.#recorded !== null,
      env: this.#env,
      serverPort: await this.#server.listen(),
      // Chromium keeps frames from what their page may do, unless that page hands it on.
      allows: (permission, url) => this.#allows(permission, { url: this.#addresses.fromPage(url), mainFrame: true }),
    });
    await this.#browser.start();
  }

  quit(): void {
    let vetoed = false;
    const veto = () => {
      vetoed = true;
    };
    // A veto counts only while the listeners are being told, because the flag is read right
    // afterwards; one that comes later, after an await, has no effect.
    this.#beforeQuit.tell({ veto });
    if (!vetoed) this.exit(0);
  }

  exit(code: number): void {
    // Asks no listener for a veto. The exit handler still releases everything and starts the
    // successor if there is one.
    process.exit(code);
  }

  relaunch(argv: readonly string[]): void {
    // Only remembered here: the new start happens when this process exits, so the caller still has
    // to quit.
    this.#nextArgv = argv;
  }

  onBeforeQuit(listener: (event: { veto(): void }) => void): void {
    this.#beforeQuit.on(listener);
  }

  on(event: PlatformEvent, listener: () => void): void {
    this.#events[event].on(listener);
  }

  onOpenUrl(listener: (url: string) => void): void {
    this.#openedUrls.on(listener);
  }

  onOpenFile(listener: (path: string) => void): void {
    this.#openedFiles.on(listener);
  }

  singleInstance(onSecond: (argv: readonly string[]) => boolean): Promise<boolean> {
    // The claim is made on the data folder, so call `setIdentity` first.
    this.#instance = new SingleInstance(this.#userData);
    return this.#instance.claim(this.argv, onSecond);
  }

  /** Links come as launch arguments here. */
  registerLinkScheme(): void {}

  registerScheme(scheme: string): void {
    // The server and each window get the addresses when they are made, so a scheme set after that
    // would not reach them. Call this before `ready()`.
    this.#addresses = new AppAddresses(scheme);
  }

  addressInPages(url: string): string {
    return this.#addresses.toPage(url);
  }

  serveScheme(_scheme: string, handler: (request: Request) => Promise<Response>): void {
    // The server exists only after `ready()`, and the handler is given straight to it; the
    // scheme's name is not looked at here.
    if (!this.#server) throw new Error("Wait until the platform is ready.");
    this.#server.serve(handler);
  }

  loadFile(path: string): Promise<Response> {
    return loadFile(path);
  }

  createWindow(options: WindowOptions): AppWindow {
    const window = new LoopbackWindow(options, {
      browser: this.#openBrowser(),
      links: this.#links,
      addresses: this.#addresses,
      screen: this.#screen,
      // Read when asked for and not at the start of the application.
      readBridge: () => readFileSync(join(this.appDir, "bridge/loopback.js"), "utf8"),
      // Prepares a session before use. The certificate rule is looked up at each question, so a
      // later rule holds for it too; the theme is the one of this moment, and `setTheme` tells
      // open windows of later ones.
      prepare: async (session) => {
        await verifyCertificates(session, (...presented) => this.#acceptsCertificate(...presented));
        await emulateTheme(session, this.#theme);
        await this.#keptStorage.follow(session);
      },
    });
    this.#windows.add(window);
    window.on("closed", () => {
      this.#windows.delete(window);
      // Whoever else follows the window hears of its end first.
      if (this.#windows.size === 0) queueMicrotask(() => this.#lastWindowClosed());
    });
    return window;
  }

  handle(channel: string, handler: (sender: Sender, request: unknown) => Promise<unknown>): void {
    this.#links.handle(channel, handler);
  }

  allowPermission(rule: PermissionRule): void {
    // Stored first, because applying it makes the browser ask through `#allows`. Before `ready()`
    // there is no browser, and storing is enough.
    this.#allows = rule;
    // Chromium that is gone asks the rule when it starts anew.
    this.#browser?.applyPermissions().catch(() => {});
  }

  async flushStorage(): Promise<void> {
    await this.#browser?.flushStorage();
  }

  verifyCertificates(rule: CertificateRule): void {
    this.#acceptsCertificate = rule;
  }

  spawnController(entry: string, args: string[], { env, name }: { env: NodeJS.ProcessEnv; name: string }): Child {
    const controller = new ControllerProcess({ entry, args, env, name });
    this.#controllers.add(controller);
    // Forgotten once it has ended, so that `release()` kills only processes that still run.
    controller.onExit(() => this.#controllers.delete(controller));
    return controller;
  }

  channel(): [Port, Port] {
    return createChannel();
  }

  setMenu(template: MenuItem[]): void {
    // Without a recorded desktop there is no place for a menu, and the call does nothing; the same
    // goes for the about panel.
    if (this.#recorded) this.#recorded.menu = template;
  }

  setAbout(panel: { name: string; version: string; credits?: string }): void {
    if (this.#recorded) this.#recorded.about = panel;
  }

  async chooseFolder(options: Parameters<Platform["chooseFolder"]>[0]): Promise<string | null> {
    // The recorded desktop gets the plain options without the window object.
    const { window: _, ...dialog } = options;
    if (this.#recorded) return (await this.#recorded.ask({ kind: "folder", ...dialog })) as string | null;
    // Nobody could answer a dialog that is not shown, so it counts as cancelled at once instead of
    // waiting forever.
    if (this.#screen.headless) return null;
    return chooseFolder(options, (title, size) => this.#openDialog(title, size), this.#ended.signal);
  }

  async message(options: Parameters<Platform["message"]>[0]): Promise<number> {
    // A test that gives null or nothing as answer has cancelled; any other answer is turned into
    // the button's number.
    if (this.#recorded) return Number((await this.#recorded.ask({ kind: "message", ...options })) ?? options.cancel);
    if (this.#screen.headless) return options.cancel;
    return showMessage(options, (title, size) => this.#openDialog(title, size));
  }

  async openExternal(url: string): Promise<void> {
    if (this.#recorded) this.#recorded.openedLinks.push(url);
    else await openLink(url);
  }

  reveal(path: string): void {
    if (this.#recorded) this.#recorded.revealedPaths.push(path);
    else revealFile(path).catch((error) => console.error("The file manager could not be opened.", error));
  }

  setTheme(source: Theme): void {
    this.#theme = source;
    // Windows made later take the stored theme in `prepare`; those already open have to be told
    // here.
    for (const window of this.#windows) window.emulateTheme(source);
  }

  cursor(): Point {
    return this.#screen.cursor;
  }

  workArea(): Rect {
    return this.#screen.workArea;
  }

  /** Ends everything that was started, as the end of this process does. Resolves once Chromium is gone. */
  async release(): Promise<void> {
    // A second call finds the signal aborted and does nothing.
    if (this.#ended.signal.aborted) return;
    this.#ended.abort();
    for (const controller of this.#controllers) controller.kill();
    this.#instance?.release();
    // Taken off so that the end of the process does not release again. When `release()` is called
    // by itself, this also means that no successor is started.
    process.off("exit", this.#onExit);
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.off(signal, this.#quitOnSignal);
    this.#server?.close();
    this.#testServer?.close();
    // This has to stay the first await. In the exit handler nothing asynchronous runs any more, so
    // only what happens up to here, with the synchronous part of `stop()`, takes effect.
    await this.#browser?.stop();
  }

  /**
   * A field and not a method, because `process.off` needs the very function that was given to
   * `process.on`.
   */
  readonly #quitOnSignal = () => this.quit();

  readonly #onExit = () => {
    this.release();
    if (!this.#nextArgv) return;
    // It waits until this process is gone: its lock on the data folder ends with it.
    const own = process.argv.slice(1, process.argv.length - this.argv.length);
    // Node's own flags come first, then the script, then the new arguments. With process.argv
    // [node, main.js, --a] and `argv` [--a], `own` is slice(1, 2), which is [main.js]; this needs
    // `argv` to be the tail of process.argv.
    const args = [...process.execArgv, ...own, ...this.#nextArgv];
    // Detached and unreferenced, so the successor outlives this process and does not hold it back;
    // it shares the terminal's output.
    spawn(process.execPath, args, { detached: true, stdio: "inherit", env: this.#env }).unref();
  };

  /** Ends the application as the desktop shell does for an update, which then finds nothing to install. */
  #testUpdater(recorded: RecordedDesktop): Updater {
    return {
      onEvent(listener) {
        recorded.tellOfUpdate = listener;
      },
      check: async () => {},
      quitAndInstall: () => {
        this.#events["before-quit-for-update"].tell();
        for (const window of this.#windows) window.close();
        // Added after the loop and still in time, even for a window that closes at once: the event
        // is told in a microtask, after this function has run.
        this.on("all-windows-closed", () => this.quit());
      },
    };
  }

  #openBrowser(): Browser {
    // Guards every use of the browser, so that a window or dialog asked for too early fails with a
    // clear message.
    if (!this.#browser) throw new Error("Wait until the platform is ready.");
    return this.#browser;
  }

  #openDialog(title: string, size: { width: number; height: number }): AppWindow {
    const { width, height } = size;
    // Dialog pages get no bridge: their answer is read by the code that asked, and they have no
    // need to call main.
    return this.createWindow({ width, height, minWidth: 320, minHeight: 200, title, bridge: false, firstClick: false });
  }

  #lastWindowClosed(): void {
    // Goes out first, so a listener that quits here ends the process before the message below is
    // printed.
    this.#events["all-windows-closed"].tell();
    // There is no tray that would show it.
    if (!this.#recorded && !this.#screen.headless) {
      console.error("Tarnwick goes on without a window. Start it again to open one; Ctrl+C ends it.");
    }
  }

  /** Only once this is the one instance: a second start must not take the socket from the first. */
  async #openTestSocket(): Promise<void> {
    const path = this.#env["TARN_LOCAL_TEST_SOCKET"];
    const desktop = this.#recorded;
    if (!path || !desktop) return;
    // A socket file left by an earlier run would keep the new server from listening; `force`
    // accepts that there is none.
    rmSync(path, { force: true });
    this.#testServer = await openTestSocket(path, {
      desktop,
      screen: this.#screen,
      windows: this.#windows,
      // Functions and not values, since the theme changes later and the browser does not exist yet
      // when this socket opens.
      theme: () => this.#theme,
      devToolsAddress: () => this.#openBrowser().devToolsAddress(),
      activate: () => this.#events.activate.tell(),
      openUrl: (url) => this.#openedUrls.tell(url),
      openFile: (path) => this.#openedFiles.tell(path),
      quit: () => this.quit(),
    });
  }
}

/** Nobody is to see a window, not even for the moment that Chromium needs to put one away. */
function staysUnseen(env: NodeJS.ProcessEnv): boolean {
  return env["TARN_LOCAL_HEADLESS"] === "1" || env["TARN_LOCAL_HIDDEN"] === "1";
}

/**
 * Writes what the application does to its dock into the recorded desktop, where a test can read
 * it; bounces are counted, the rest keeps its last value.
 */
function dockOf({ dock }: RecordedDesktop): NonNullable<Platform["dock"]> {
  return {
    icon: (path) => {
      dock.icon = path;
    },
    badge: (count) => {
      dock.badge = count;
    },
    menu: (items) => {
      dock.menu = items;
    },
    bounce: () => {
      dock.bounces += 1;
    },
  };
}
