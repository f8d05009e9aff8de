/*
 * Puts Electron behind the Platform interface, so that callers need no import of the shell.
 * Creating the platform already sets the browser's switches and makes one set of windows and one
 * of controllers, which the returned methods share: exit ends what spawnController started, and
 * handle asks the windows who sent a request. Abilities that a system lacks are left out of the
 * object. The identity, the scheme's privileges and the single instance have to be settled before
 * ready resolves.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { app, autoUpdater, ipcMain, Menu, nativeTheme, net, protocol, screen, session, shell } from "electron";
import { BLINK_FEATURES, BROWSER_FEATURES } from "../blink-features.ts";
import type { MissingFeature, Platform } from "../types.ts";
import { answerWith } from "./answers.ts";
import { allowPermission, verifyCertificates } from "./browsing-profile.ts";
import { ControllerProcesses } from "./controller-processes.ts";
import { chooseFolder, showMessage } from "./dialogs.ts";
import { dockOf } from "./dock.ts";
import { keychain } from "./keychain.ts";
import { menuTemplate } from "./menus.ts";
import { createNotifications } from "./notifications.ts";
import { forOwnPages } from "./own-pages.ts";
import { isPackagedApp } from "./packaged-app.ts";
import { createChannel } from "./ports.ts";
import { openTray } from "./tray.ts";
import { loadUpdater } from "./updater.ts";
import { ShellWindows } from "./windows.ts";

/** What the shell lacks on systems other than the Mac. */
const MISSING: Partial<Record<NodeJS.Platform, MissingFeature[]>> = {
  linux: ["dock", "opacity", "updater"],
  win32: ["dock"],
};

/** The desktop shell that started this process. */
export function createElectronPlatform({ appDir, version }: { appDir: string; version: string }): Platform {
  const windows = new ShellWindows(join(appDir, "bridge/electron.cjs"));
  const controllers = new ControllerProcesses();
  // A system without an entry, such as the Mac, gives an empty set.
  const missing = new Set(MISSING[process.platform]);
  const packaged = isPackagedApp(app, process);
  // Under its own launcher the shell gets the application's folder as the first argument.
  const ownArgs = process.defaultApp ? 2 : 1;
  // Chromium reads its switches while it starts, so they are set here and not after ready.
  app.commandLine.appendSwitch("enable-blink-features", BLINK_FEATURES);
  app.commandLine.appendSwitch("enable-features", BROWSER_FEATURES);

  return {
    os: process.platform,
    packaged,
    version,
    argv: process.argv.slice(ownArgs),
    resourcesDir: process.resourcesPath,
    appDir,
    missing,

    setIdentity(name, dataDir) {
      // The shell refuses a folder that does not exist.
      mkdirSync(dataDir, { recursive: true, mode: 0o700 });
      // The name goes first and the folder last, so that the explicit path stands whatever the
      // name would lead to.
      app.setName(name);
      app.setPath("userData", dataDir);
    },
    paths: () => ({ appData: app.getPath("appData"), userData: app.getPath("userData"), home: app.getPath("home") }),
    ready: () => app.whenReady(),
    quit: () => app.quit(),
    exit(code) {
      // app.exit asks nobody and sends no "before-quit", so controllers have to be ended here, and
      // before it.
      controllers.killAll();
      app.exit(code);
    },
    // Keeps the application's folder under the launcher, where slice(1, 2) holds it. In an
    // installed build slice(1, 1) is empty and only the given arguments remain.
    relaunch: (argv) => app.relaunch({ args: [...process.argv.slice(1, ownArgs), ...argv] }),
    // A listener has to veto before it returns; after that the quit goes on.
    onBeforeQuit: (listener) => void app.on("before-quit", (event) => listener({ veto: () => event.preventDefault() })),
    // Listening to "window-all-closed" also replaces the shell's default, which is to quit.
    on(event, listener) {
      if (event === "before-quit-for-update") autoUpdater.on(event, listener);
      else if (event === "activate") app.on(event, () => listener());
      else app.on("window-all-closed", listener);
    },
    onOpenUrl: (listener) =>
      void app.on("open-url", (event, url) => {
        // Tells the system that the application takes care of the link itself.
        event.preventDefault();
        listener(url);
      }),
    onOpenFile: (listener) =>
      void app.on("open-file", (event, path) => {
        event.preventDefault();
        listener(path);
      }),
    async singleInstance(onSecond) {
      // Listens before asking for the lock, so no second start is missed. When onSecond declines,
      // a new start is arranged with the second one's arguments, less the program's path; it
      // happens once this process has ended.
      app.on("second-instance", (_event, argv) => {
        if (!onSecond(argv)) app.relaunch({ args: argv.slice(1) });
      });
      // False means that another instance holds the lock, and that one hears of this start.
      return app.requestSingleInstanceLock();
    },
    registerLinkScheme(scheme) {
      // Under the launcher the program is the bare shell, so the system must also be told which
      // application to open with it.
      const registered = process.defaultApp
        ? app.setAsDefaultProtocolClient(scheme, process.execPath, [app.getAppPath()])
        : app.setAsDefaultProtocolClient(scheme);
      if (!registered) throw new Error(`The system did not take this application for ${scheme} links.`);
    },

    registerScheme(scheme) {
      const privileges = {
        standard: true,
        secure: true,
        supportFetchAPI: true,
        corsEnabled: true,
        stream: true,
        codeCache: true,
      };
      // Electron takes this only before the application is ready, and a further call replaces the
      // schemes of the one before.
      protocol.registerSchemesAsPrivileged([{ scheme, privileges }]);
    },
    addressInPages: (url) => url,
    // The handler sees only requests that forOwnPages lets through, with an origin header it can
    // go by.
    serveScheme: (scheme, handler) => protocol.handle(scheme, forOwnPages(scheme, handler)),
    loadFile: (path) => net.fetch(pathToFileURL(path).href),
    createWindow: (options) => windows.create(options),
    // Failures travel as an Answer, which readAnswer on the page's side turns back into an error.
    handle: (channel, handler) =>
      ipcMain.handle(channel, (event, request) => answerWith(() => handler(windows.senderOf(event), request))),
    allowPermission,
    // The shell only takes the order, so nothing here can hold up a quit.
    flushStorage: async () => session.defaultSession.flushStorageData(),
    verifyCertificates,

    spawnController: (entry, args, options) => controllers.spawn(entry, args, options),
    channel: createChannel,

    setMenu: (template) => Menu.setApplicationMenu(Menu.buildFromTemplate(menuTemplate(template))),
    // The version is renamed because the outer one, the platform's own, is in scope too.
    setAbout: ({ name, version: applicationVersion, credits }) =>
      app.setAboutPanelOptions({ applicationName: name, applicationVersion, ...(credits && { credits }) }),
    tray: openTray,
    ...(app.dock && { dock: dockOf(app.dock) }),
    notifications: createNotifications(),
    ...(packaged && !missing.has("updater") && { loadUpdater }),
    keychain,
    chooseFolder,
    message: showMessage,
    openExternal: (url) => shell.openExternal(url),
    reveal: (path) => shell.showItemInFolder(path),
    setTheme(source) {
      nativeTheme.themeSource = source;
    },
    cursor: () => screen.getCursorScreenPoint(),
    // The nearest display also serves a point that lies on none, such as a place on a screen since
    // unplugged.
    workArea: (at) => screen.getDisplayNearestPoint(at).workArea,
  };
}
