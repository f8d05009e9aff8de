/*
 * Tests how a folder's state against its remotes is followed, and the sentences made from it. The
 * first tests hold every syncStatus call open and settle them by hand, in any order, under a fake
 * clock; that shows which answers count and when a new request goes out. The later ones feed
 * single repositories to the pure functions and compare the wording.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope, ref } from "vue";
import type { FolderPull, FolderSync, FolderSyncRepo } from "#ipc/projects.ts";
import { repositoriesToDecide, useBranchSyncStatus } from "./branch-sync.ts";
import { folderSourceText, syncText } from "./folder-source-texts.ts";

/**
 * By default a clean repository two commits behind its upstream, which needs no decision. Tests
 * name only the fields that differ.
 */
const repo = (fields: Partial<FolderSyncRepo> = {}): FolderSyncRepo => ({
  dir: "",
  name: "shop",
  branch: "main",
  checkedOut: true,
  upstream: "origin/main",
  finished: null,
  ahead: 0,
  behind: 2,
  state: "behind",
  uncommitted: null,
  ...fields,
});
const status = (fields: Partial<FolderSyncRepo> = {}): FolderSync => ({ repos: [repo(fields)], fetchError: null });

// The composable listens on document and reads Date.now, so both are replaced: a bare EventTarget
// that counts as visible, and a clock that moves only when a test moves it.
beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("document", Object.assign(new EventTarget(), { visibilityState: "visible" }));
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

/**
 * Lets waiting promise callbacks run without moving the clock.
 */
const settled = () => vi.advanceTimersByTimeAsync(0);

/**
 * Each syncStatus call adds an entry to asked with its own answer and fail, so the index is the
 * order of the requests. The effect scope stands in for a component: stopping it ends the watcher
 * and the document listener.
 */
function open() {
  const asked: { fetch: boolean; answer: (status: FolderSync) => void; fail: (error: Error) => void }[] = [];
  const folders = {
    syncStatus: vi.fn(
      (_project: string, _branch: string | null, fetch: boolean) =>
        new Promise<FolderSync>((answer, fail) => asked.push({ fetch, answer, fail })),
    ),
    pull: vi.fn(async (): Promise<FolderPull> => ({ repos: [] })),
  };
  const branch = ref<string | null>(null);
  const scope = effectScope();
  const sync = scope.run(() =>
    useBranchSyncStatus(
      folders,
      () => "p",
      () => branch.value,
    ),
  )!;
  return { ...sync, folders, branch, asked, fetches: () => asked.map(({ fetch }) => fetch), end: () => scope.stop() };
}

test("the folder is looked at first, then its remotes; an answer that is overtaken does not count", async () => {
  const { status: shown, asked, fetches, branch, recent } = open();
  // The watcher runs at once and asks twice, first without and then with a fetch.
  expect(fetches()).toEqual([false, true]);
  asked[1]!.answer(status({ behind: 5 }));
  // Request 1 settles after request 2 was applied. Its number is below the applied one, so it is
  // dropped and the count stays 5.
  asked[0]!.answer(status({ behind: 1 }));
  await settled();
  expect(shown.value?.repos[0]?.behind).toBe(5);
  expect(recent()).toBe(shown.value);
  // 90 seconds is beyond the 60 that recent allows, so it gives null although the status itself is
  // still shown.
  vi.advanceTimersByTime(90_000);
  expect(recent()).toBeNull();

  branch.value = "fees";
  await settled();
  expect([shown.value, fetches().length]).toEqual([null, 4]);
  branch.value = null;
  await settled();
  // The fourth request was made for the branch fees, and the branch has changed back since. It is
  // newer than the applied one, yet it is dropped because its branch no longer matches.
  asked[3]!.answer(status());
  await settled();
  expect(shown.value).toBeNull();
});

test("a folder that has to be located says so until it is there again, and other failures say nothing", async () => {
  const { lostFolder, asked, refresh } = open();
  const message = "This folder is gone. Use Locate folder in Settings → Projects to reconnect it.";
  asked[0]!.fail(new Error(message));
  await settled();
  expect(lostFolder.value).toBe(message);
  // This message does not ask to locate the folder, so it clears the earlier one and puts nothing
  // in its place.
  asked[1]!.fail(new Error("The controller restarted."));
  await settled();
  expect(lostFolder.value).toBeNull();
  // refresh calls the service before its first await, so asked has the new entry right away.
  void refresh(false);
  asked[2]!.fail(new Error(message));
  void refresh(false);
  // The later request decides, whichever settles first: its answer clears a message already shown,
  // and once it is applied the older failure is dropped.
  asked[3]!.answer(status());
  await settled();
  expect(lostFolder.value).toBeNull();
});

test("remotes are asked again when the window comes back, and as the person begins, but not all the time", () => {
  const { fetches, touch, end } = open();
  // No time has passed since the opening requests, so touch asks nothing. After 40 seconds it is
  // past its 30-second interval and asks.
  touch();
  expect(fetches()).toHaveLength(2);
  vi.advanceTimersByTime(40_000);
  touch();
  // Coming back to the window does not look at the interval, so it asks even right after a touch.
  document.dispatchEvent(new Event("visibilitychange"));
  expect(fetches().slice(2)).toEqual([true, true]);
  end();
  document.dispatchEvent(new Event("visibilitychange"));
  expect(fetches()).toHaveLength(4);
});

test("one pull at a time, and a look at the folder after each, also a failed one", async () => {
  const { pull, folders, fetches, pulling } = open();
  // The first call sets pulling before it waits for anything, so the second one, made in the same
  // moment, returns null without reaching the service.
  const pulls = Promise.all([pull(), pull()]);
  expect(await pulls).toEqual([{ repos: [] }, null]);
  expect([folders.pull.mock.calls.length, pulling.value]).toEqual([1, false]);
  folders.pull.mockRejectedValueOnce(new Error("Offline."));
  await expect(pull()).rejects.toThrow("Offline.");
  // One look for the pull that worked and one for the pull that failed, both without a fetch; the
  // call that was turned away adds none.
  expect(fetches().slice(2)).toEqual([false, false]);
});

/**
 * Three changes with two paths named, so one is left to count as "more".
 */
const changed = { count: 3, paths: ["a.ts", "b.ts"] };
test.each<[string, Partial<FolderSyncRepo>, boolean, string]>([
  [
    "diverged",
    { state: "diverged", ahead: 1, behind: 2 },
    false,
    "main has 1 commit that aren’t on origin/main, and origin/main has 2 commits that aren’t in it.",
  ],
  [
    "diverged and changed, one of several",
    { state: "diverged", ahead: 2, behind: 1, uncommitted: changed },
    true,
    "shop: main has 2 commits that aren’t on origin/main, and origin/main has 1 commit that aren’t in it, plus 3 uncommitted changes in your folder:",
  ],
  [
    "behind and changed",
    { uncommitted: { count: 1, paths: ["a.ts"] } },
    false,
    "Your folder’s main is 2 commits behind origin/main and has 1 uncommitted change:",
  ],
])("a repository to decide about: %s", (_, fields, isOneOfSeveral, line) => {
  expect(folderSourceText(repo(fields), isOneOfSeveral).line).toBe(line);
  // Both ways into a decision are covered: diverged counts with or without local changes, behind
  // only with them.
  expect(repositoriesToDecide(status(fields))).toHaveLength(1);
});

test("the folder's own files are counted beyond those that are named, and a plain lag needs no decision", () => {
  expect(folderSourceText(repo({ uncommitted: changed }), false)).toMatchObject({ paths: changed.paths, more: 1 });
  expect(repositoriesToDecide(status())).toEqual([]);
  expect(syncText(repo(), true)).toBe("shop: main is 2 behind origin/main");
  expect(syncText(repo({ state: "up-to-date" }), false)).toBeNull();
});

test("a branch that has done its work is told, but none that may be new", () => {
  const done = { state: "finished", behind: 0, branch: "fees", upstream: "origin/fees" } as const;
  const told = (reason: "merged" | "deleted", upstream: string | null, behind = 12) =>
    syncText(repo({ ...done, upstream, finished: { reason, defaultBranch: "main", behind } }), false);
  expect(told("merged", "origin/fees")).toBe("fees was merged, and main has 12 newer commits");
  expect(told("deleted", null, 1)).toBe("fees is gone from its remote, and main has 1 newer commit");
  // Nothing is said of a merged branch without an upstream, nor of a deleted one when main has no
  // newer commits: either may be a branch that was just made.
  expect([told("merged", null), told("deleted", null, 0)]).toEqual([null, null]);
});
