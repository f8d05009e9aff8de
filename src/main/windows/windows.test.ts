/*
 * Checks how app windows are tracked, opened, stored, revived and confined, with `FakeWindow`
 * standing in for the desktop's windows. A fake records the scripts, loads and reloads asked of
 * it, and a test steers it by setting its fields, replacing `run` or emitting events. Where a time
 * limit matters, fake timers are installed before the code under test runs, and real ones are put
 * back when the test ends.
 */
import { describe, expect, onTestFinished, test, vi } from "vitest";
import type { Platform } from "#platform/types.ts";
import { FakeWindow } from "#test/fake-window.ts";
import type { StreamRouter } from "../streams/stream-router.ts";
import { AppWindows } from "./app-windows.ts";
import { reviveCrashedPage } from "./crashed-page.ts";
import { storePages } from "./store-pages.ts";
import { createWindowOpener } from "./window-opener.ts";
import { denyPermissions, lockDownWindow } from "./window-security.ts";

/**
 * An empty object will do, because `AppWindows` keeps the router and hands it back without calling
 * it.
 */
const streams = {} as StreamRouter;

test("the current window is the one focused last that is still open", () => {
  const windows = new AppWindows();
  const [first, second, spare] = [new FakeWindow(), new FakeWindow(), new FakeWindow()];
  windows.add(first, "main", streams);
  windows.add(second, "detached", streams);
  windows.add(spare, "detached", streams, { spare: true });
  expect(windows.current()).toBe(second);
  windows.focused(first);
  // A spare window has no place in the focus order yet, so its focus is ignored and `first` stays
  // current.
  windows.focused(spare);
  expect(windows.current()).toBe(first);
  // Without spares the list follows the focus, least recent first. With them it follows the order
  // in which the windows were added.
  expect(windows.all()).toEqual([second, first]);
  expect(windows.all({ spare: true })).toEqual([first, second, spare]);
  expect(windows.fromSender({ window: spare, mainFrame: true, url: "" })).toBe(spare);

  windows.adopt(spare);
  expect(windows.current()).toBe(spare);
  // The window is destroyed but not removed. It still has its entry, so it is the check for open
  // windows that passes over it.
  spare.destroyed = true;
  expect(windows.current()).toBe(first);
  expect(windows.fromSender({ window: spare, mainFrame: true, url: "" })).toBeNull();

  expect(windows.hasMain()).toBe(true);
  expect(windows.remove(first)).toEqual({ role: "main", streams });
  // A focus or an adoption that comes after the removal must not bring the window back.
  windows.focused(first);
  windows.adopt(first);
  expect([windows.hasMain(), windows.current()]).toEqual([false, second]);
});

describe("opening a window", () => {
  const opener = (window: FakeWindow | null, hidden = false) => {
    const create = vi.fn();
    return { create, open: createWindowOpener({ current: () => window, create, hidden }) };
  };

  test("brings the current one forward at the route", () => {
    const window = new FakeWindow();
    window.minimised = true;
    const { open, create } = opener(window);
    open("/new");
    // Without a route no script runs, so the two calls leave just one. Nothing is loaded either,
    // as the route changes within the page.
    open();
    expect(window.scripts).toEqual([expect.stringContaining('location.hash = "/new"')]);
    expect(window).toMatchObject({ loaded: [], visible: true, minimised: false, focused: true });
    expect(create).not.toHaveBeenCalled();
  });

  test("loads the page at the route where it is gone", async () => {
    const window = new FakeWindow();
    // A script that fails is the sign that the page is gone, and the route is then loaded as an
    // address.
    window.run = () => Promise.reject(new Error("The page has crashed."));
    opener(window).open("/new");
    // The opener returns nothing to await, so the test polls until the load has been asked for.
    await expect.poll(() => window.loaded).toEqual(["tarn-local://app/index.html#/new"]);
  });

  test("makes one when there is none", () => {
    const { open, create } = opener(null);
    open("/notifications");
    expect(create).toHaveBeenCalledExactlyOnceWith("/notifications");
  });

  test("shows nothing in hidden mode", () => {
    const window = new FakeWindow();
    opener(window, true).open("/new");
    // The route still changes in hidden mode. Only restoring, showing and focusing are left out.
    expect(window.scripts).toHaveLength(1);
    expect(window).toMatchObject({ visible: false, focused: false });
  });
});

test("a page that hangs or has crashed keeps no other from storing what it holds", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const [hanging, crashed, open] = [new FakeWindow(), new FakeWindow(), new FakeWindow()];
  // This promise never settles, so only the time limit in `storePages` can end the wait for it.
  hanging.run = () => new Promise(() => {});
  crashed.run = () => Promise.reject(new Error("The page has crashed."));
  const stored = storePages([hanging, crashed, open]);
  await vi.runAllTimersAsync();
  await stored;
  expect(open.scripts).toHaveLength(1);
});

test("a page that crashes is loaded again, but not for ever when it keeps crashing", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const window = new FakeWindow();
  const log = vi.fn();
  reviveCrashedPage(window, log);
  const reloadsAfter = (crashes: number) => {
    for (let crash = 0; crash < crashes; crash++) window.emit("crashed");
    return window.reloads;
  };
  expect(reloadsAfter(1)).toBe(1);
  expect(log).toHaveBeenLastCalledWith(expect.stringContaining("loaded again"));
  // With the crash before, these make five at the same moment of the fake clock. The first three
  // reload the page and the other two are only logged.
  expect(reloadsAfter(4)).toBe(3);
  expect(log).toHaveBeenLastCalledWith(expect.stringContaining("keeps crashing"));
  // A reload counts while it is less than 60,000 ms old. At exactly that age all three are
  // dropped, so the next crash reloads again.
  vi.advanceTimersByTime(60_000);
  expect(reloadsAfter(1)).toBe(4);
});

describe("an app window stays with the window app", () => {
  const ID = "9b2f6a10-0000-4000-8000-00000000000a";
  // Each row has an address, the opener that should get it, if any, and whether the window may
  // navigate there. The attachment has the scheme and host of the app's page but another path, so
  // it neither loads nor opens.
  test.each([
    ["tarn-local://app/index.html#/new", null, true],
    [`tarn-local://app/a/${ID}`, "artifact", false],
    [`tarn-local://thread/${ID}`, "thread", false],
    ["https://example.com/", "external", false],
    ["mailto:someone@example.com", "external", false],
    ["tarn-local://app/api/forum/attachments/1", null, false],
    ["file:///etc/passwd", null, false],
    ["javascript:alert(1)", null, false],
  ])("%s", (url, opened, proceeds) => {
    const window = new FakeWindow();
    const seen: (string | null)[] = [];
    lockDownWindow(window, {
      openArtifact: () => seen.push("artifact"),
      openThreadLink: () => seen.push("thread"),
      openExternal: () => seen.push("external"),
    });
    expect(window.navigate(url)).toBe(proceeds);
    window.openWindow(url);
    // The address is tried as a navigation and as a new window, and both must reach the same
    // opener. The app's own page may be navigated to, but it opens no second window.
    expect(seen).toEqual(opened ? [opened, opened] : []);
  });
});

// The microphone depends on the main frame as well as the origin. The clipboard and fullscreen
// depend on the origin alone, and a permission that is not listed is refused even to the app's
// page.
test.each([
  ["clipboard-sanitized-write", "tarn-local://app/", true, true],
  ["clipboard-sanitized-write", "https://example.com/", true, false],
  ["microphone", "tarn-local://app/index.html", true, true],
  ["microphone", "tarn-local://app/api/sandboxed-frames/visual/1", false, false],
  ["microphone", "http://localhost:3000/", true, false],
  ["fullscreen", "tarn-local://app/index.html", true, true],
  ["fullscreen", "http://localhost:3000/", false, false],
  ["camera", "tarn-local://app/index.html", true, false],
  ["media", "tarn-local://app/index.html", true, false],
])("%s for %s (main frame: %s): %s", (permission, url, mainFrame, isAllowed) => {
  const allowPermission = vi.fn<Platform["allowPermission"]>();
  denyPermissions({ allowPermission });
  // `denyPermissions` hands its rule to the platform, so the test takes the rule from that call
  // and asks it directly.
  const allowed = allowPermission.mock.calls[0]![0];
  expect(allowed(permission, { url, mainFrame })).toBe(isAllowed);
});
