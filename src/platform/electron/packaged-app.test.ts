/*
 * Tries isPackagedApp with each of its three conditions failing in some row; only the installed
 * build meets them all.
 */
import { expect, test } from "vitest";
import { isPackagedApp } from "./packaged-app.ts";

test.each([
  ["an installed build", true, undefined, "/Applications/Tarnwick.app/Contents/Resources/app.asar", true],
  ["an archive under the development launcher", true, true, "/tmp/app.asar", false],
  ["a plain folder in a renamed shell", true, undefined, "/Applications/Tarnwick.app/Contents/Resources/app", false],
  ["the sources", false, true, "/home/me/tarnwick", false],
])("%s", (_name, isPackaged, defaultApp, path, packaged) => {
  const app = { isPackaged, getAppPath: () => path };
  // The launcher's flag is left out rather than set to undefined, as in a process that was started
  // without it.
  expect(isPackagedApp(app, defaultApp ? { defaultApp } : {})).toBe(packaged);
});
