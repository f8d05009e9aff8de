/*
 * Compares the options that `shellWindowOptions` builds for windows with and without the bridge
 * script, on a Mac and elsewhere.
 */
import { expect, test } from "vitest";
import { shellWindowOptions } from "./window-options.ts";

const size = { width: 800, height: 600, minWidth: 400, minHeight: 300, title: "Tarnwick" };
const dialogs = { safeDialogs: true, safeDialogsMessage: "Show no more messages from this page" };
const isolated = { sandbox: true, contextIsolation: true, nodeIntegration: false, webviewTag: false, ...dialogs };

test.each([
  [
    "an app window on a Mac",
    true,
    "darwin",
    {
      titleBarStyle: "hiddenInset",
      titleBarOverlay: true,
      webPreferences: { ...isolated, preload: "/app/bridge.cjs" },
    },
  ],
  ["an app window elsewhere", true, "linux", { webPreferences: { ...isolated, preload: "/app/bridge.cjs" } }],
  ["a window of other pages", false, "darwin", { webPreferences: isolated }],
] as const)("%s", (_name, bridge, os, expected) => {
  const options = shellWindowOptions({ ...size, bridge, firstClick: bridge }, { os, bridgeScript: "/app/bridge.cjs" });
  // The strict comparison also fails on keys that are merely undefined, so a window without the
  // bridge must have no `preload` key at all, and `bridge` and `firstClick` must not reach the
  // shell.
  expect(options).toStrictEqual({ ...size, show: false, acceptFirstMouse: bridge, ...expected });
});
