/*
 * Drives the real update logic through a fake updater, so nothing is downloaded or installed. The
 * helper loads the updates, starts them and returns the fakes along with `say`. An event passed to
 * `say` goes to the listener that `start` registered, changes the status and shows in the labels
 * that `menu` reads. The tests build on the order of events, since the status before an event
 * decides what an error or a missing version means.
 */
import { expect, test, vi } from "vitest";
import type { Updater, UpdaterEvent } from "#platform/types.ts";
import { loadUpdates } from "./load-updates.ts";
import { readyUpdate } from "./update-status.ts";

/** The updates of an installed build, whose updater says what the test does. */
async function installed(env: NodeJS.ProcessEnv = {}) {
  // Events go nowhere until `start` registers its listener, which then takes the place of this
  // function.
  let say: (event: UpdaterEvent) => void = () => {};
  const updater = {
    onEvent: (listener) => {
      say = listener;
    },
    check: vi.fn(async () => {}),
    quitAndInstall: vi.fn(),
  } satisfies Updater;
  const loadUpdater = vi.fn(async (_feed?: string) => updater);
  const steps = {
    mayRestart: vi.fn(async () => true),
    beginRestart: vi.fn(async () => {}),
    cancelRestart: vi.fn(async () => {}),
    onChange: vi.fn(),
    log: vi.fn(),
  };
  const updates = (await loadUpdates({ platform: { loadUpdater }, env, ...steps }))!;
  // This also makes the first check, so `check` has already been called once when a test begins.
  updates.start();
  const menu = () => updates.menuItems().map(({ label }) => label);
  return { updates, updater, loadUpdater, say: (event: UpdaterEvent) => say(event), menu, ...steps };
}

test("menus tell how far an update is, and offer what can be done next", async () => {
  const { menu, say, onChange, log, updater } = await installed();
  expect(menu()).toEqual(["Check for updates"]);
  expect(updater.check).toHaveBeenCalledOnce();
  const shown = (event: UpdaterEvent) => {
    say(event);
    return menu();
  };
  expect(shown({ kind: "checking" })).toEqual(["Checking…"]);
  expect(shown({ kind: "none" })).toEqual(["Up to date.", "Check for updates"]);
  expect(shown({ kind: "available", version: "1.2.0" })).toEqual(["Update v1.2.0 found — downloading…"]);
  // The counts below are to cover the progress events alone.
  onChange.mockClear();
  log.mockClear();
  // 41.6 and 42.2 both round to 42. The second event leaves the line as it was, so `onChange` is
  // called once for the two.
  expect(shown({ kind: "progress", percent: 41.6 })).toEqual(["Downloading v1.2.0… 42%"]);
  expect(shown({ kind: "progress", percent: 42.2 })).toEqual(["Downloading v1.2.0… 42%"]);
  expect(onChange).toHaveBeenCalledOnce();
  // 101.7 rounds to 102 and is capped at 100, and NaN falls back to 0. All four progress events
  // have the same kind, so only the change from available to downloading is logged.
  expect(shown({ kind: "progress", percent: 101.7 })).toEqual(["Downloading v1.2.0… 100%"]);
  expect(shown({ kind: "progress", percent: Number.NaN })).toEqual(["Downloading v1.2.0… 0%"]);
  expect(log).toHaveBeenCalledOnce();
  // The event names no version. It is carried over from status to status since the update was
  // found.
  expect(shown({ kind: "downloaded" })).toEqual(["v1.2.0 downloaded — restart to install.", "Restart to update"]);
  // An error straight after a download counts as a failed installation, so the restart is no
  // longer offered.
  expect(shown({ kind: "error", message: "No room." })).toEqual(["Update check failed: No room.", "Check for updates"]);
});

test("what was downloaded can be installed whatever later checks find", async () => {
  const { updates, updater, menu, say } = await installed();
  say({ kind: "downloaded", version: "1.2.0" });
  // This check must come between the download and the error. Without it the error would count as a
  // failed installation and drop the download.
  say({ kind: "checking" });
  expect(menu()).toEqual(["Checking…", "Restart to update"]);
  say({ kind: "error", message: "No connection." });
  expect(menu()).toEqual(["Update check failed: No connection.", "Restart to update"]);
  expect(readyUpdate(updates.downloaded)).toEqual({ ready: true, version: "1.2.0" });
  expect(await updates.restart()).toBe(true);
  expect(updater.quitAndInstall).toHaveBeenCalledOnce();
});

test("a restart leaves the agents at work, happens once, and is taken back when the installation fails", async () => {
  const { updates, updater, say, mayRestart, beginRestart, cancelRestart } = await installed();
  expect(await updates.restart()).toBe(false);
  say({ kind: "downloaded", version: "1.2.0" });
  expect(readyUpdate(updates.downloaded)).toEqual({ ready: true, version: "1.2.0" });
  // A refusal must also clear the mark of a restart under way, or the later calls would return
  // false too.
  mayRestart.mockResolvedValueOnce(false);
  expect(await updates.restart()).toBe(false);
  expect(beginRestart).not.toHaveBeenCalled();
  const accepted = Promise.withResolvers<void>();
  beginRestart.mockReturnValueOnce(accepted.promise);
  // The first call marks the restart before it awaits anything, so the second finds it under way
  // and returns false.
  const restarts = Promise.all([updates.restart(), updates.restart()]);
  expect(updater.quitAndInstall).not.toHaveBeenCalled();
  accepted.resolve();
  expect(await restarts).toEqual([true, false]);
  expect(updater.quitAndInstall).toHaveBeenCalledOnce();

  say({ kind: "error", message: "It is not signed." });
  expect(cancelRestart).toHaveBeenCalledOnce();
  expect(readyUpdate(updates.downloaded)).toEqual({ ready: false, version: null });

  say({ kind: "downloaded" });
  // The error arrives while `restart` waits for `beginRestart`. It clears the mark, so `restart`
  // stops short of installing, and the count below stays at the one from before.
  beginRestart.mockImplementationOnce(async () => say({ kind: "error", message: "It is gone." }));
  expect(await updates.restart()).toBe(false);
  expect(updater.quitAndInstall).toHaveBeenCalledOnce();
});

test.each([
  [" https://example.com/feed ", "https://example.com/feed"],
  ["ftp://example.com/feed", undefined],
  ["feed", undefined],
  ["", undefined],
])("of the feed %j counts %s", async (named, feed) => {
  // The loader is called even when the address does not count, but then with undefined.
  const { loadUpdater } = await installed({ TARN_LOCAL_UPDATE_FEED_URL: named });
  expect(loadUpdater).toHaveBeenCalledExactlyOnceWith(feed);
});

test("a build that is not installed, or has no feed, goes without updates", async () => {
  const steps = {
    mayRestart: vi.fn(),
    beginRestart: vi.fn(),
    cancelRestart: vi.fn(),
    onChange: vi.fn(),
    log: vi.fn(),
    env: {},
  };
  // The first call below has no loader at all and the second has one that fails. Both give null,
  // and together they log once.
  const loadUpdater = vi.fn(() => Promise.reject(new Error("no feed")));
  expect(await loadUpdates({ platform: {}, ...steps })).toBeNull();
  expect(await loadUpdates({ platform: { loadUpdater }, ...steps })).toBeNull();
  expect(steps.log).toHaveBeenCalledOnce();
});
