/*
 * Drives `ShellWindows` without Electron: a fake page takes the place of the web contents, and the
 * tests emit the shell's events on it. What a window allows shows in the listeners it calls and in
 * whether it calls `preventDefault`. Each test gets a new page, which has to be in `shell.page`
 * before `create` runs.
 */
import { EventEmitter } from "node:events";
import { beforeEach, expect, test, vi } from "vitest";
import type { WindowOptions } from "../types.ts";
import { ShellWindows } from "./windows.ts";

type OpenHandler = (details: { url: string }) => { action: string };

/** A page of the shell, as far as windows use one. */
class ShellPage extends EventEmitter {
  readonly session = new EventEmitter();
  readonly mainFrame = {};
  focusedFrame: object = this.mainFrame;
  readonly reload = vi.fn();
  /** Presses that only the page heard of. Each is told once. */
  presses = 0;
  /**
   * The count drops with each call, even below zero, so a test sets it anew for a press: from 1,
   * the first call gives true and the next false.
   */
  executeJavaScriptInIsolatedWorld = async () => this.presses-- > 0;
  open: OpenHandler = () => ({ action: "allow" });
  setWindowOpenHandler(handler: OpenHandler) {
    this.open = handler;
  }
}

/**
 * `vi.mock` is moved above the imports, so what its factory uses has to be hoisted too.
 */
const shell = vi.hoisted(() => ({ page: null as unknown }));
vi.mock("electron", () => ({
  BrowserWindow: class {
    /**
     * Read when the window is constructed, so each window gets the page that `beforeEach` made
     * last.
     */
    webContents = shell.page;
    on() {}
  },
}));

const options: WindowOptions = {
  width: 800,
  height: 600,
  minWidth: 100,
  minHeight: 100,
  title: "",
  bridge: true,
  firstClick: true,
};

let page: ShellPage;
beforeEach(() => {
  page = new ShellPage();
  shell.page = page;
});

test("each click or key of the person lets the page ask for one window, and a loop gets none", () => {
  const opened: string[] = [];
  new ShellWindows("bridge.cjs").create(options).onOpenWindow((url) => opened.push(url));
  const openMany = (name: string) => {
    for (let i = 0; i < 3; i++)
      expect(page.open({ url: `https://example.com/${name}/${i}` })).toEqual({ action: "deny" });
  };
  openMany("unasked");
  page.emit("before-mouse-event", {}, { type: "mouseMove" });
  openMany("moved");
  page.emit("before-mouse-event", {}, { type: "mouseUp" });
  openMany("clicked");
  const press = (key: string) => page.emit("before-input-event", {}, { type: "keyDown", key });
  // A single character typed while the main frame has the focus counts as writing and renews
  // nothing. "Enter" is longer than one character, so it does renew.
  press("a");
  openMany("written beside a frame");
  press("Enter");
  openMany("pressed");
  // Any object other than `mainFrame` stands for a focused frame inside the page, where the same
  // letter does renew the pass.
  page.focusedFrame = {};
  press("a");
  openMany("written in a frame");
  expect(opened).toEqual(["clicked", "pressed", "written in a frame"].map((name) => `https://example.com/${name}/0`));
});

test("each click lets a page in a frame save one file, and the window's own page saves as many as it likes", () => {
  new ShellWindows("bridge.cjs").create(options);
  const saves = (url: string) => {
    const preventDefault = vi.fn();
    page.session.emit("will-download", { preventDefault }, { getURL: () => url }, page);
    // A download goes ahead unless the window prevented it.
    return preventDefault.mock.calls.length === 0;
  };
  const [file, own] = ["https://shop.localhost/hats.csv", "blob:tarn-local://app/1"];
  page.emit("before-mouse-event", {}, { type: "mouseUp" });
  // The first file uses up the click and the second is stopped. The blob address belongs to the
  // app itself once `blob:` is cut off, so it is neither counted nor stopped.
  expect([file, file, own, own].map(saves)).toEqual([true, false, true, true]);
  page.emit("before-mouse-event", {}, { type: "mouseUp" });
  // This address has the app's origin too, but files of this kind are limited like those of a
  // frame.
  const artifacts = "tarn-local://app/a/1/files/hats.woff2";
  expect([artifacts, artifacts].map(saves)).toEqual([true, false]);
});

test("each link that VoiceOver presses opens, and a loop with it gets one window", async () => {
  const opened: string[] = [];
  new ShellWindows("bridge.cjs").create(options).onOpenWindow((url) => opened.push(url));
  page.open({ url: "https://example.com/unasked" });
  for (const name of ["first", "second"]) {
    // Gives the answer to the earlier request a turn to settle, so that it cannot use up the press
    // set next.
    await new Promise((resolve) => setImmediate(resolve));
    page.presses = 1;
    for (let i = 0; i < 3; i++) page.open({ url: `https://example.com/${name}/${i}` });
  }
  await new Promise((resolve) => setImmediate(resolve));
  expect(opened).toEqual(["https://example.com/first/0", "https://example.com/second/0"]);
});

test("only the page itself leaves for another one, and only where the rule lets it", () => {
  const rule = vi.fn((url: string) => url.endsWith("allowed"));
  new ShellWindows("bridge.cjs").create(options).onNavigate(rule);
  const isStopped = (url: string, initiator: object | null) => {
    const preventDefault = vi.fn();
    page.emit("will-navigate", { url, initiator, preventDefault });
    return preventDefault.mock.calls.length === 1;
  };
  expect(isStopped("tarn-local://app/allowed", page.mainFrame)).toBe(false);
  expect(isStopped("https://example.com/", page.mainFrame)).toBe(true);
  rule.mockClear();
  // A frame that is gone by now has no name.
  for (const frame of [{}, null]) expect(isStopped("tarn-local://app/allowed", frame)).toBe(true);
  // The initiator is compared first, so the rule is not even asked about a move that a frame
  // started.
  expect(rule).not.toHaveBeenCalled();
});

test("a page whose process dies is loaded again, once the shell is done with the dead one", async () => {
  const window = new ShellWindows("bridge.cjs").create(options);
  window.on("crashed", () => window.reload());
  page.emit("render-process-gone", {}, { reason: "killed" });
  // The listener waits for `setImmediate`, so nothing may be reloaded while the event is still
  // being emitted.
  expect(page.reload).not.toHaveBeenCalled();
  await expect.poll(() => page.reload.mock.calls.length).toBe(1);
});
