/*
 * Checks the data folder, the window title, the application menu, the About panel and the log line
 * by what their functions return, with a mocked setter for the one that calls the platform. Both
 * menu tests pass their result through `read`, which turns nested items into nested lists of
 * labels and roles.
 */
import { expect, test, vi } from "vitest";
import type { MenuItem } from "#platform/types.ts";
import { applyAppIdentity, windowTitle } from "./app-identity.ts";
import { aboutPanelOptions, appMenuTemplate, commandMenuItems } from "./app-menu.ts";
import { logLine } from "./log.ts";

// An empty value falls back like a missing one; the relative row expects a folder below the
// directory the tests run in.
test.each([
  [undefined, "/data/Tarn Local"],
  ["", "/data/Tarn Local"],
  ["/elsewhere/tarn", "/elsewhere/tarn"],
  ["here", `${process.cwd()}/here`],
])("with TARN_LOCAL_DATA_DIR %s the data lives in %s", (chosen, folder) => {
  const setIdentity = vi.fn();
  const paths = () => ({ appData: "/data", userData: "", home: "" });
  applyAppIdentity({ paths, setIdentity }, { TARN_LOCAL_DATA_DIR: chosen });
  expect(setIdentity).toHaveBeenCalledExactlyOnceWith("Tarnwick Local", folder);
});

// The name is compared after trimming, so ` Tarnwick ` does not become `Tarnwick · Tarnwick`.
test.each([
  ["Settings", "Settings · Tarnwick"],
  [" Tarnwick ", "Tarnwick"],
  ["   ", "Tarnwick"],
  [undefined, "Tarnwick"],
])("the page title %s makes the window title %s", (page, title) => {
  expect(windowTitle(page)).toBe(title);
});

/** A menu as a person reads it. */
const read = (items: MenuItem[]): unknown[] =>
  items.map(({ separator, label, role, items }) =>
    separator ? "—" : items ? [label, ...read(items)] : (label ?? role),
  );
const updates: MenuItem[] = [{ label: "Up to date.", enabled: false }];
const command = commandMenuItems({ install() {}, uninstall() {} });

test("the menu on macOS", () => {
  // Each group that has items brings its own closing separator, hence one line after the update
  // item and one after the two command items.
  expect(read(appMenuTemplate("Tarnwick", "darwin", updates, command))).toEqual([
    [
      "Tarnwick",
      "About Tarnwick",
      "—",
      "Up to date.",
      "—",
      "Install ‘tarn’ Command in PATH…",
      "Uninstall ‘tarn’ Command…",
      "—",
      "services",
      "—",
      "Hide Tarnwick",
      "hideOthers",
      "unhide",
      "—",
      "Quit Tarnwick",
    ],
    ["File", "Close Window"],
    "editMenu",
    "viewMenu",
    "windowMenu",
  ]);
});

test("the menu elsewhere, with nothing to add", () => {
  // Empty groups must leave no separator behind, so Quit stands alone under File.
  expect(read(appMenuTemplate("Tarnwick", "linux", [], []))).toEqual([
    ["File", "Quit Tarnwick"],
    "editMenu",
    "viewMenu",
    "windowMenu",
  ]);
});

test("the About panel tells how updates stand", () => {
  expect(aboutPanelOptions("Tarnwick", "1.2.0")).toEqual({ name: "Tarnwick", version: "1.2.0" });
  expect(aboutPanelOptions("Tarnwick", "1.2.0", "Up to date.")).toHaveProperty("credits", "Up to date.");
});

// The first column is spread into the call, so `[]` means no error argument. A line break and the
// spaces around it shrink to one space.
test.each([
  [[], "[tarn-local] Started."],
  [[new Error("first line\n  second line")], "[tarn-local] Started. first line second line"],
  [[3], "[tarn-local] Started. 3"],
])("a log entry is one line", (error, line) => {
  expect(logLine("Started.", ...error)).toBe(line);
});
