import type { BrowserWindowConstructorOptions } from "electron";
import type { WindowOptions } from "../types.ts";

/** A window of the shell: hidden, and its page shut off from everything but the bridge script, if it has one. */
export function shellWindowOptions(
  { bridge, firstClick, ...options }: WindowOptions,
  { os, bridgeScript }: { os: NodeJS.Platform; bridgeScript: string },
): BrowserWindowConstructorOptions {
  return {
    ...options,
    show: false,
    acceptFirstMouse: firstClick,
    // The window app draws the bar itself. The overlay tells it what room the window's buttons take. Pages without the
    // bridge are not ours, and know nothing of them.
    ...(bridge && os === "darwin" && { titleBarStyle: "hiddenInset", titleBarOverlay: true }),
    webPreferences: {
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      webviewTag: false,
      // A previewed app may ask the person something, but not without end.
      safeDialogs: true,
      safeDialogsMessage: "Show no more messages from this page",
      ...(bridge && { preload: bridgeScript }),
    },
  };
}
