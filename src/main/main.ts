/*
 * Starts the desktop application's main process and wires its services together. While the module
 * loads, it opens the platform and builds the objects that live as long as the process. `main`
 * then claims the single instance, waits for the platform, serves the page scheme, sets up the
 * controller and opens the first window. Pages reach the services through registered operations,
 * whose context is put together for the window that asked. `controllerApi` and `controllerChild`
 * start out empty and are read through closures at the moment of use. A quit passes the quit
 * question first and the lifecycle after it.
 */
import { join } from "node:path";
import { STREAM_PORT_CHANNEL } from "#ipc/envelope.ts";
import { resourcesArgs } from "#ipc/resources-argument.ts";
import { RUN_MEDIA_DIR } from "#ipc/run-media.ts";
import { WINDOW_ORIGIN } from "#ipc/window-origin.ts";
import { openPlatform } from "#platform/open-platform.ts";
import type { AppWindow, Child, MenuItem, Sender, WindowOptions } from "#platform/types.ts";
import { LOCAL_APP_ORIGIN, RENDERER_SCHEME, RENDERER_URL } from "#shared/links/app-origin.ts";
import manifest from "../../package.json" with { type: "json" };
import { BackupActions } from "./backups/backup-actions.ts";
import { defaultAbout } from "./controller-api/about.ts";
import { type ControllerApi, createControllerApi } from "./controller-api/controller-api.ts";
import { WorkerClient } from "./controller-client/worker-client.ts";
import { applyAppIdentity, PRODUCT_NAME, windowTitle } from "./identity/app-identity.ts";
import { aboutPanelOptions, appMenuTemplate, commandMenuItems } from "./identity/app-menu.ts";
import { log } from "./identity/log.ts";
import { assertTrusted } from "./ipc-routes/assert-trusted.ts";
import { registerOperations } from "./ipc-routes/register-operations.ts";
import type { RouteContext } from "./ipc-routes/route-context.ts";
import { apiKeyVariables, KEYS_FROM_ENVIRONMENT } from "./keychain/api-key-variables.ts";
import { serveKeychainSecrets } from "./keychain/keychain-answers.ts";
import { createKeychainSecrets } from "./keychain/keychain-secrets.ts";
import { createLifecycle } from "./lifecycle/lifecycle.ts";
import { createShutdown } from "./lifecycle/shutdown.ts";
import { OpenedFolders } from "./links/opened-folders.ts";
import { OutsideLinks } from "./links/outside-links.ts";
import {
  createThreadLinkRouter,
  registerThreadLinkScheme,
  threadLinkInArgv,
  withThreadLink,
} from "./links/thread-link-router.ts";
import { Maintenance } from "./maintenance/maintenance.ts";
import { MaintenanceTasks } from "./maintenance/maintenance-tasks.ts";
import { QuitQuestion } from "./maintenance/quit-question.ts";
import { AppDock } from "./presence/app-dock.ts";
import { openAppTray } from "./presence/app-tray.ts";
import { createOsNotifier } from "./presence/os-notifications.ts";
import { ThreadWatch } from "./presence/thread-watch.ts";
import { capturePreview } from "./preview/capture-preview.ts";
import { openExternalWithPreviewTrust } from "./preview/open-with-trust.ts";
import { PreviewHttpsTrust } from "./preview/preview-https.ts";
import { createAppScheme } from "./protocol/app-scheme.ts";
import { keepingLast } from "./protocol/last-attachment.ts";
import { openArtifactWindow } from "./side-windows/artifact-window.ts";
import { openForumAttachmentWindow } from "./side-windows/attachment-window.ts";
import { FolderSelections } from "./side-windows/folder-selections.ts";
import { SandboxedFrames } from "./side-windows/sandboxed-frames.ts";
import { StorageActions } from "./storage/storage-actions.ts";
import { StreamRouter } from "./streams/stream-router.ts";
import { TabTearOff } from "./tear-off/tab-tear-off.ts";
import { TerminalCommand } from "./terminal-command/terminal-command.ts";
import { loadUpdates } from "./updates/load-updates.ts";
import { readyUpdate } from "./updates/update-status.ts";
import type { Updates } from "./updates/updates.ts";
import { AppWindows } from "./windows/app-windows.ts";
import { reviveCrashedPage } from "./windows/crashed-page.ts";
import { chooseFolder } from "./windows/folder-chooser.ts";
import { showRoute } from "./windows/page-route.ts";
import { storePages } from "./windows/store-pages.ts";
import { createWindowOpener } from "./windows/window-opener.ts";
import { denyPermissions, lockDownWindow } from "./windows/window-security.ts";

/**
 * In a hidden run windows are still created and load their pages, but the code here does not show
 * them. The tray, the link scheme, the notifications and the terminal command are left out.
 */
const HIDDEN = process.env["TARN_LOCAL_HIDDEN"] === "1";
/** When the person is asked whether they want the terminal command: not in the middle of the start. */
const COMMAND_OFFER_MS = 8_000;
const COMMAND_OFFERED = "app.cli-command-offered";
/**
 * One level above this module's directory. The renderer, the controller scripts and the icons are
 * looked up beneath it, so moving the built module breaks their paths.
 */
const appDir = join(import.meta.dirname, "..");
/** For the application's other processes. */
const { NODE_OPTIONS: _, ...environment } = process.env;

const platform = await openPlatform({ appDir, version: manifest.version });
/** For a Mac an installed application is another one than what a checkout starts, and they have the same data. */
const NOTIFICATIONS_ASKED = `app.notifications-asked${platform.packaged ? "" : ".checkout"}`;
applyAppIdentity(platform, process.env);
// Declared while the module loads, before `main` waits for `platform.ready()`. The handler that
// answers for the scheme follows in `main`.
platform.registerScheme(RENDERER_SCHEME);
/**
 * The controller gets this directory as its first argument, and this process uses it for run
 * media, backups and storage, so both have to agree on it.
 */
const dataDir = join(platform.paths().userData, "controller");

/**
 * Null until `main` has made the client. Whoever needs it has to read it at the moment of use,
 * since a copy taken earlier would stay null.
 */
let controllerApi: ControllerApi | null = null;
/**
 * Replaced at each spawn, so that `previewHttps` gets the pid of the latest controller.
 */
let controllerChild: Child | undefined;
const about = defaultAbout(platform.version);
const lastAttachment = keepingLast();

const previewHttps = new PreviewHttpsTrust({ dataDir, controllerPid: () => controllerChild?.pid });
/** Only there does the application know where browsers keep whom they trust. */
const hasLoginKeychain = platform.os === "darwin";
/** A desktop that cannot keep API keys leaves them where the person has them. */
const keysFromEnvironment = platform.missing.has("keychain");
/**
 * Shared by the route context and `openInBrowser`, so links from all windows count together: six
 * from one and four from another use up the ten.
 */
const outsideLinks = new OutsideLinks((url) =>
  hasLoginKeychain ? openExternalWithPreviewTrust(url, { platform, previewHttps }) : platform.openExternal(url),
);
const windows = new AppWindows();
const tearOff = new TabTearOff({
  // A spare is not shown once it has painted, as other windows are. `createWindow` reports the
  // painting to `tearOff` instead, and `adopt` below brings the window on screen.
  createSpare: (route) => createWindow({ route, role: "detached", spare: true }),
  navigate: showRoute,
  windows: () => windows.all(),
  cursor: () => platform.cursor(),
  workArea: (point) => platform.workArea(point),
  adopt(window) {
    windows.adopt(window);
    // A hidden run adopts the window all the same, so the bookkeeping does not differ; just
    // showing and focusing are left out.
    if (HIDDEN) return;
    window.show(true);
    window.focus();
  },
  hidden: HIDDEN,
});
const openWindow = createWindowOpener({
  current: () => windows.current(),
  // The role is settled at creation: "main" while there is no main window, "detached" otherwise. A
  // window opened after the main one has gone is therefore the new main one.
  create: (route) => createWindow({ route, role: windows.hasMain() ? "detached" : "main" }),
  hidden: HIDDEN,
});
const threadLinks = createThreadLinkRouter({ openWindow, log });
const openedFolders = new OpenedFolders();
/**
 * Null for an unpackaged or hidden run. Then `commandItems` gives no menu entries and `main` makes
 * no offer.
 */
const terminalCommand =
  platform.packaged && !HIDDEN
    ? new TerminalCommand({
        launcher: join(platform.resourcesDir, "cli/bin/tarn"),
        home: platform.paths().home,
        env: process.env,
        message: (options) => platform.message(options),
      })
    : null;

// This also catches what fails late in `main`, such as `loadUpdates` when a window is open
// already. A step whose failure should not end the application has to catch its own errors.
main().catch((error) => {
  log("Tarnwick failed to start.", error);
  platform.exit(1);
});

/**
 * The order counts: link and file listeners come before the first `await`, the instance check
 * before the controller, `controllerApi` before the first window, and `threadLinks.start()` when
 * everything that window needs is in place.
 */
async function main(): Promise<void> {
  // Turns true once the quit question no longer holds up the quit. From then on links, files and
  // activations open nothing here but ask for a new start, which `finish` carries out.
  let quitting = false;
  /** The link, if any, of a start that was asked of this process while it was ending. */
  let nextStart: { link?: string } | null = null;
  // First of all, so that a link that launches the application is not lost.
  platform.onOpenUrl((link) => {
    if (quitting) nextStart = { link };
    else threadLinks.open(link);
  });
  platform.onOpenFile((path) => {
    // `??=` keeps a link that was noted before; a plain assignment would drop it from the new
    // start.
    if (quitting) nextStart ??= {};
    else openedFolders.open(path);
  });
  const isFirst = await platform.singleInstance((argv) => {
    // An ending process opens nothing for the other start and answers that it has not taken the
    // request. `nextStart` stays as it is.
    if (quitting) return false;
    const link = threadLinkInArgv(argv);
    // For a thread link the router opens the window itself or holds the route. The plain
    // `openWindow()` is for a start without a usable link, say with just `--flag`.
    if (!link || !threadLinks.open(link)) openWindow();
    return true;
  });
  // A second process ends here, before it sets up a tray or a controller on the same data.
  if (!isFirst) return platform.exit(0);
  await platform.ready();
  if (!HIDDEN) registerThreadLinkScheme(platform, log);
  // The link this very process was launched with. The router has not started, so it holds the
  // route, in place of one that `onOpenUrl` brought earlier.
  const link = threadLinkInArgv(platform.argv);
  if (link) threadLinks.open(link);

  const tray = HIDDEN ? null : openTray();
  let updates: Updates | null = null;
  // Builds the menu, the about panel and the tray entries from the same `updates`, so that they
  // agree. The first call comes before updates are loaded and works with an empty list.
  const showMenus = () => {
    const items = updates?.menuItems() ?? [];
    platform.setMenu(appMenuTemplate(PRODUCT_NAME, platform.os, items, commandItems()));
    platform.setAbout(aboutPanelOptions(PRODUCT_NAME, platform.version, updates?.line));
    tray?.showUpdates(items);
  };
  showMenus();
  platform.dock?.icon(join(appDir, "icon.png"));

  const sandboxedFrames = new SandboxedFrames();
  platform.serveScheme(
    RENDERER_SCHEME,
    createAppScheme({
      rendererDir: join(appDir, "renderer"),
      mediaDir: join(dataDir, RUN_MEDIA_DIR),
      frames: sandboxedFrames,
      loadFile: (path) => platform.loadFile(path),
      // A function and not the value, since the scheme is served before `controllerApi` is set
      // below. A request that comes earlier finds null.
      api: () => controllerApi,
      forumAttachments: () => controllerApi && forumAttachments(controllerApi),
      viewerName: () => (controllerApi ? about.viewerName : "You"),
      log,
    }),
  );
  // Comes before the first window is opened, so that its page does not load ahead of the rule.
  denyPermissions(platform);

  const controller = startController();
  // Streams do not outlive the connection to their controller: any state but "connected" closes
  // them in all windows. This is not final, as the windows stay and can open new ones.
  controller.onStatus(({ state }) => {
    if (state !== "connected") closeStreams();
    // Anew for each controller, since the desktop remembers the verdicts on the last one's previews.
    else platform.verifyCertificates((...presented) => previewHttps.verify(...presented));
  });
  const api = createControllerApi(controller, about);
  controllerApi = api;

  const secrets = createKeychainSecrets(platform.keychain);
  serveKeychainSecrets({ client: controller, secrets, keychain: platform.keychain, api });

  const selections = new FolderSelections();
  // The pages store first and the platform flushes after them; the other way round, what they
  // stored last would miss the flush.
  const flushStorage = async () => {
    await storePages(windows.all());
    await platform.flushStorage();
  };
  const maintenance = new Maintenance({
    controller: api,
    worker: controller,
    flushStorage,
    message: (options) => platform.message(options),
    // Goes past the quit question and the lifecycle. `Maintenance` has dealt with the controller
    // and flushed the storage before it calls this.
    restart() {
      tray?.close();
      // `withThreadLink` takes the link of this launch out of the arguments, or the new start
      // would open it again.
      platform.relaunch(withThreadLink(platform.argv, nextStart?.link));
      platform.exit(0);
    },
    log,
  });
  // Each task gets a process of its own, which `run` kills once it has the answer.
  const tasks = new MaintenanceTasks(() =>
    platform.spawnController(join(appDir, "controller/maintenance.js"), [], {
      env: environment,
      name: "Tarnwick maintenance",
    }),
  );
  // Watches the same `tasks` that backup and storage run through, so a quit knows what either has
  // under way.
  const quitQuestion = new QuitQuestion({ tasks, message: (options) => platform.message(options), log });
  // `run` is an arrow function in a field, so it keeps its `MaintenanceTasks` when handed on
  // alone.
  const runTask = tasks.run;
  const backup = new BackupActions({ appVersion: platform.version, dataDir, maintenance, platform, runTask });
  const storage = new StorageActions({ controller: api, dataDir, maintenance, platform, runTask });
  // What is the same for all windows; `servicesOf` adds the part that depends on the sender.
  const shared = {
    backup,
    storage,
    controller: api,
    controllerRecovery: controller,
    updates: { ready: () => readyUpdate(updates?.downloaded ?? null), restart: () => updates?.restart() ?? false },
    setThemeSource: (source) => platform.setTheme(source),
    openExternal: (url) => outsideLinks.open(url),
    message: (options) => platform.message(options),
    revealPath: (path) => platform.reveal(path),
    secrets,
    ...(keysFromEnvironment && { apiKeyVariables: apiKeyVariables(process.env) }),
    selections,
    osNotificationsSupported: () => platform.notifications.supported(),
    openForumAttachment: (id) =>
      openForumAttachmentWindow(id, {
        create: createLastingWindow,
        openExternal: openInBrowser,
        hidden: HIDDEN,
      }),
    sandboxedFrames,
    ...(hasLoginKeychain && { previewHttps }),
  } satisfies Partial<RouteContext>;
  registerOperations(platform, {
    context: (sender) => ({ ...shared, ...servicesOf(sender) }),
    assertTrusted: (sender) => assertTrusted(sender, windows.fromSender(sender)),
  });

  if (!HIDDEN) {
    controller.onHostEvent(createOsNotifier({ notifications: platform.notifications, openWindow, log }));
  }
  // Null where the platform has no dock, hence the `?.` at shutdown.
  const threadWatch = followThreads(api);

  const shutdown = createShutdown({
    closeController: () => api.close(),
    flushStorage,
    closeStreams() {
      threadWatch?.stop();
      closeStreams({ final: true });
    },
    log,
  });
  const lifecycle = createLifecycle({
    shutdown,
    suspendRecovery: () => controller.suspendRecovery(),
    resumeRecovery: () => controller.resumeRecovery(),
    setCloseMode: (mode) => api.setCloseMode(mode),
    // The last step of a quit. A link that came during the shutdown replaces the one among the
    // launch arguments; without a `nextStart` the process just ends.
    finish() {
      tray?.close();
      if (nextStart) platform.relaunch(withThreadLink(platform.argv, nextStart.link));
      platform.exit(0);
    },
    openWindow,
    log,
  });
  platform.onBeforeQuit((event) => {
    if (quitQuestion.isNeeded) {
      // The event wants its answer now, but the person's comes later, so this quit is vetoed. If
      // they agree, `platform.quit()` raises the event again; `isNeeded` is false by then and the
      // lifecycle takes over.
      event.veto();
      void quitQuestion.mayEnd().then((mayEnd) => mayEnd && platform.quit());
      return;
    }
    // Not set before the question is settled: while the dialog is open, or after a no, links still
    // belong to this process.
    quitting = true;
    lifecycle.onBeforeQuit(event);
  });
  platform.on("before-quit-for-update", () => void lifecycle.beginUpdateRestart());
  platform.on("all-windows-closed", () => lifecycle.onWindowAllClosed());
  platform.on("activate", () => {
    if (quitting) nextStart ??= {};
    else lifecycle.onActivate();
  });

  // `start()` runs before the window is opened and gives the newest held route, or undefined for a
  // window without one. Later links go straight to `openWindow`.
  openWindow(threadLinks.start());
  openedFolders.start({ controller: api, selections, openWindow });
  if (terminalCommand) offerCommand(terminalCommand, api);
  // Not awaited, so that a slow answer does not hold up the updates. Its own `catch` keeps a
  // failure out of the start.
  if (!HIDDEN) askForNotifications(api).catch((error) => log("Could not ask for notifications.", error));
  updates = await loadUpdates({
    platform,
    env: process.env,
    // A restart for an update would cut off work on the app data just as a quit does, so it asks
    // the same question.
    mayRestart: () => quitQuestion.mayEnd(),
    async beginRestart() {
      // The update closes the windows before anything else is asked to end.
      await storePages(windows.all());
      await lifecycle.beginUpdateRestart();
    },
    cancelRestart: () => lifecycle.cancelUpdateRestart(),
    onChange: showMenus,
    log,
  });
  if (!updates) return;
  // `onChange` may have called this during loading, when `updates` was still null here. Now the
  // entries can appear.
  showMenus();
  updates.start();
}

/** Once, and before there is anything to tell. */
async function askForNotifications(api: ControllerApi): Promise<void> {
  const { askWith } = platform.notifications;
  if (!askWith || (await api.getSetting(NOTIFICATIONS_ASKED)) === true) return;
  // Marked before asking: if the application ends in between, the question is lost rather than put
  // twice.
  await api.setSetting(NOTIFICATIONS_ASKED, true);
  askWith({ title: PRODUCT_NAME, body: "This is how you hear that an agent waits for you, or is done." });
}

function commandItems(): MenuItem[] {
  if (!terminalCommand) return [];
  return commandMenuItems({
    install: () => terminalCommand.install().catch((error) => log("Could not install the tarn command.", error)),
    uninstall: () => terminalCommand.uninstall().catch((error) => log("Could not remove the tarn command.", error)),
  });
}

function offerCommand(command: TerminalCommand, api: ControllerApi): void {
  const offer = () =>
    command
      .offer({
        // A setting that was not written yet is not `true`, so a first start counts as not
        // offered.
        offered: async () => (await api.getSetting(COMMAND_OFFERED)) === true,
        markOffered: () => api.setSetting(COMMAND_OFFERED, true),
      })
      .catch((error) => log("The tarn command check failed.", error));
  // `unref` keeps the waiting timer from holding the process open.
  setTimeout(offer, COMMAND_OFFER_MS).unref();
}

function startController(): WorkerClient {
  // Spreading `false` adds nothing, so the key flag is absent, not "0", where there is a keychain.
  const env = {
    ...environment,
    ...(keysFromEnvironment && { [KEYS_FROM_ENVIRONMENT]: "1" }),
    [WINDOW_ORIGIN]: platform.addressInPages(LOCAL_APP_ORIGIN),
  };
  return new WorkerClient({
    log,
    // Runs for each new controller process, which is why it also renews `controllerChild`.
    spawn() {
      const args = [dataDir, ...resourcesArgs(platform.packaged ? platform.resourcesDir : null)];
      const options = { env, name: "Tarnwick controller" };
      const child = platform.spawnController(join(appDir, "controller/main.js"), args, options);
      child.onExit((code) => log(`The controller exited (${code}).`));
      controllerChild = child;
      return child;
    },
  });
}

function openTray() {
  const icon = join(appDir, "trayTemplate.png");
  return openAppTray(platform, { icon, productName: PRODUCT_NAME, openWindow, quit: () => platform.quit() });
}

/** Keeps the Dock at how the threads stand, where there is one. */
function followThreads(controller: ControllerApi): ThreadWatch | null {
  if (!platform.dock) return null;
  const dock = new AppDock(platform.dock, {
    openWindow,
    isWindowFocused: () => windows.all().some((window) => window.state().focused),
  });
  const watch = new ThreadWatch({
    controller,
    channel: () => platform.channel(),
    apply: (state) => dock.apply(state),
    log,
  });
  watch.start();
  return watch;
}

/** A window that outlives the death of its page. */
function createLastingWindow(options: WindowOptions): AppWindow {
  const window = platform.createWindow(options);
  reviveCrashedPage(window, log);
  return window;
}

/**
 * The window is registered, locked down and given its listeners before `load`, so that no early
 * event or request finds them missing. It is shown when it has painted, which spares the person an
 * empty frame.
 */
function createWindow(options: { route?: string | undefined; role: "main" | "detached"; spare?: boolean }): AppWindow {
  const { route, role, spare = false } = options;
  const window = createLastingWindow({
    width: 1_280,
    height: 860,
    minWidth: 720,
    minHeight: 520,
    title: PRODUCT_NAME,
    bridge: true,
    firstClick: true,
  });
  const streams = new StreamRouter({
    async openStream(streamId, spec, port) {
      // A second start can ask for a window before `main` has set the client; its page then gets
      // this error.
      if (!controllerApi) throw new Error("Tarnwick is still starting.");
      await controllerApi.openStream(streamId, spec, port);
    },
    createChannel: () => platform.channel(),
    announce(streamId, port) {
      // The window may have gone before its stream was ready. Nobody would take the port then, so
      // it is closed.
      if (window.state().destroyed) port.close();
      else window.post(STREAM_PORT_CHANNEL, { streamId }, [port]);
    },
  });
  // Has to come before `load`, so that `fromSender` knows the window at the page's first request.
  windows.add(window, role, streams, { spare });
  lockDownWindow(window, {
    openExternal: openInBrowser,
    openThreadLink: (url) => threadLinks.open(url),
    openArtifact: (url) =>
      openArtifactWindow(url, {
        create: createLastingWindow,
        openApp: openWindow,
        openExternal: openInBrowser,
        hidden: HIDDEN,
      }),
  });
  window.onPageTitle((title) => window.setTitle(windowTitle(title)));
  // Not final, unlike on "closed": the window stays, and its next page opens streams through the
  // same router.
  window.on("leaving-page", () => streams.closeAll());
  window.on("painted", () => {
    if (spare) tearOff.painted(window);
    else if (!HIDDEN) window.show(true);
  });
  window.on("focus", () => windows.focused(window));
  window.on("closed", () => {
    tearOff.closed(window);
    windows.remove(window);
    streams.closeAll({ final: true });
  });
  // The route travels in the fragment: `/thread/1` is loaded as `RENDERER_URL` with `#/thread/1`
  // after it.
  window.load(route ? `${RENDERER_URL}#${route}` : RENDERER_URL).catch((error) => {
    // Closing a window in the middle of loading can fail the load too, which is not worth a log
    // entry.
    if (!window.state().destroyed) log("A window could not load its page.", error);
  });
  return window;
}

/** What a route may use of the window that asked. */
function servicesOf(sender: Sender): Pick<RouteContext, "streams" | "chooseFolder" | "capturePreview" | "window"> {
  // Requires a sender whose window was added to `windows`; the `!` checks nothing at run time.
  const window = windows.fromSender(sender)!;
  return {
    streams: windows.streams(window)!,
    chooseFolder: (purpose) => chooseFolder(platform, window, purpose),
    capturePreview: (request) => capturePreview(window, request),
    window: {
      role: windows.role(window) ?? "main",
      booted: () => tearOff.booted(window),
      prepareTabDrag: () => tearOff.prepare(),
      tabDragStarted: (threadId, detachable) => tearOff.started(window, threadId, detachable),
      tabDragEnded: (accepted) => tearOff.ended(window, accepted),
      close() {
        if (!window.state().destroyed) window.close();
      },
    },
  };
}

function closeStreams(options?: { final: boolean }): void {
  // Spares are asked for by name, since they have loaded a page and may hold streams before anyone
  // sees them.
  for (const window of windows.all({ spare: true })) windows.streams(window)?.closeAll(options);
}

/**
 * For callers that do not wait. A link refused by the limit ends in the log as well.
 */
function openInBrowser(url: string): void {
  outsideLinks.open(url).catch((error) => log("Could not open the browser.", error));
}

function forumAttachments(api: ControllerApi) {
  return {
    // A failed request gives null, so the scheme handler has one case for a missing attachment and
    // an unreachable controller.
    metadata: (id: string) => api["forum.attachmentMetadata"]({ id }).catch(() => null),
    file: (id: string) => lastAttachment(id, (asked) => api.forumAttachmentFile(asked).catch(() => null)),
  };
}
