/*
 * Runs `createThreadTabs` against a real router on in-memory history, with its threads and storage
 * replaced by fakes that each test controls. A test fills `stored` and `answers`, calls `open` to
 * mount the tabs and make the first navigation, then navigates, calls tab methods or sends a
 * `tick`. It checks the selection together with the route, since each can change the other. `open`
 * assigns `tick`, so `tick` can't be used before it.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { type EffectScope, effectScope, nextTick } from "vue";
import { createMemoryHistory, createRouter, type Router } from "vue-router";
import type { ActivityTick } from "#ipc/streams.ts";
import { createThreadTabs, type TabThreads, type ThreadTabsOptions } from "./thread-tabs.ts";

const KEY = "tarn-local:thread-tabs:v1";
type Thread = Awaited<ReturnType<TabThreads["get"]>>;

let router: Router;
let scope: EffectScope;
let stored: Map<string, string>;
/** What the controller answers: a thread, null where there is none, an error while it does not answer. */
let answers: Record<string, Thread | Error>;
let tick: (tick?: Partial<ActivityTick>) => Promise<void>;
/** The threads that were asked for since this was emptied. */
let asked: string[];

const thread = (title: string): Thread => ({ title, boardState: "done", archivedAt: null });
/**
 * Only the presence of `archivedAt` matters: a `Date` object is truthy even for the epoch.
 */
const archived = (title: string): Thread => ({ title, boardState: "done", archivedAt: new Date(0) });
/**
 * A timer callback runs after the promise callbacks already queued, so navigation, reads and the
 * selection changes that follow them are finished by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));
const saved = () => JSON.parse(stored.get(KEY) ?? "null");

beforeEach(() => {
  const page = { render: () => null };
  // The route names matter, because the tabs look for `thread` and `new-thread`. The redirect from
  // `/` does too: `redirectedFrom` is how a plain start is told from a window opened for `/new`.
  router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: "/", redirect: "/new" },
      { path: "/new", name: "new-thread", component: page },
      { path: "/thread/:threadId", name: "thread", component: page },
      { path: "/threads", name: "threads", component: page },
    ],
  });
  scope = effectScope();
  stored = new Map();
  answers = { a: thread("Ants"), b: thread("Bees"), c: thread("Crabs") };
  asked = [];
});
// Stopping the scope ends the watchers and the subscription to changes, so tabs of one test don't
// react during the next.
afterEach(() => scope.stop());

async function open(path: string, options: ThreadTabsOptions = {}, storage?: Promise<Storage | null>) {
  const listeners = new Set<(tick: ActivityTick) => void>();
  // Without a `threadId` the tick marks all threads as outdated; `change` is spread last, so a
  // test can override the kind.
  tick = async (change) => {
    for (const listener of listeners) listener({ at: 0, kind: "change", ...change });
    await settled();
  };
  const threads: TabThreads = {
    async get(id) {
      // Recorded before answering, so reads that fail count as asked too.
      asked.push(id);
      const answer = answers[id] ?? null;
      if (answer instanceof Error) throw answer;
      return answer;
    },
    changes(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  const store = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  } as Storage;
  // The tabs are created before the first push: `restore` waits for `router.isReady()`, which this
  // push resolves.
  const tabs = scope.run(() => createThreadTabs(router, threads, storage ?? Promise.resolve(store), options))!;
  await router.push(path);
  await settled();
  return tabs;
}

describe("tabs of last time", () => {
  const last = { tabs: ["a", "b", "c"], active: "b", split: ["b", "c"] };

  // `/` redirects to `/new`, which counts as a plain start, so the stored selection is taken whole
  // and the route is replaced by that of its active tab.
  test("come back with what the window showed", async () => {
    stored.set(KEY, JSON.stringify(last));
    const tabs = await open("/");
    expect(tabs.selection.value).toEqual(last);
    expect(router.currentRoute.value.path).toBe("/thread/b");
    expect(tabs.tabs.value[0]).toEqual({ id: "a", title: "Ants", status: "done" });
  });

  // Neither path came through the root redirect, so the route wins: the tabs return, but nothing
  // is active or split.
  test.each(["/threads", "/new"])("stay out of sight when the window was opened for %s", async (path) => {
    stored.set(KEY, JSON.stringify(last));
    expect((await open(path)).selection.value).toEqual({ ...last, active: null, split: null });
    expect(router.currentRoute.value.path).toBe(path);
  });

  // `b` is archived and `gone` answers null, so both go. `a` fails and `starting` is null while
  // still being started; neither counts as an answer, so they keep their tabs. `a` was active but
  // unread, so the window opens on no tab.
  test("lose those whose threads are archived or missing, and keep those that could not be read", async () => {
    stored.set(KEY, JSON.stringify({ tabs: ["a", "b", "c", "gone", "starting"], active: "a", split: null }));
    answers = { a: new Error("The controller is starting."), b: archived("Bees"), c: thread("") };
    const tabs = await open("/", { isStarting: (id) => id === "starting" });
    expect(tabs.selection.value).toEqual({ tabs: ["a", "c", "starting"], active: null, split: null });
    expect(tabs.tabs.value.map(({ title }) => title)).toEqual(["New thread", "New thread", "New thread"]);
    expect(saved()).toEqual(tabs.selection.value);
  });

  test("join those that were opened before they were back", async () => {
    stored.set(KEY, JSON.stringify({ tabs: ["a"], active: "a", split: null }));
    // Holding the storage back keeps `restore` waiting while the person already navigates.
    const slow = Promise.withResolvers<null>();
    const store = slow.promise.then(() => ({ getItem: () => stored.get(KEY), setItem() {} }) as unknown as Storage);
    const tabs = await open("/thread/b", {}, store);
    expect(tabs.ready.value).toBe(false);
    await router.push("/thread/c");
    slow.resolve(null);
    await settled();
    expect(tabs.selection.value).toEqual({ tabs: ["a", "b", "c"], active: "c", split: null });
  });

  test("take nobody along who has asked for a new thread meanwhile", async () => {
    stored.set(KEY, JSON.stringify(last));
    const slow = Promise.withResolvers<null>();
    const store = slow.promise.then(() => ({ getItem: () => stored.get(KEY), setItem() {} }) as unknown as Storage);
    const tabs = await open("/", {}, store);
    // The route is already `/new`, so this push changes nothing and fails as a duplicate. That
    // failure is the only sign that the person asked to be here, and it keeps `b` from being
    // opened.
    await router.push("/new");
    slow.resolve(null);
    await settled();
    expect(tabs.selection.value).toEqual({ ...last, active: null, split: null });
    expect(router.currentRoute.value.path).toBe("/new");
  });

  test("are none when they can't be read", async () => {
    stored.set(KEY, "{tabs:");
    expect((await open("/thread/a")).selection.value.tabs).toEqual(["a"]);
  });
});

test("a window that was torn off begins with its one thread", async () => {
  const tabs = await open("/new?only");
  expect(router.currentRoute.value.fullPath).toBe("/new");
  await router.push("/thread/a");
  // `only` makes the selection start from no tabs, which drops `a`; the query is then removed from
  // the route.
  await router.push("/thread/b?only");
  await settled();
  expect(tabs.selection.value).toEqual({ tabs: ["b"], active: "b", split: null });
  expect(router.currentRoute.value.fullPath).toBe("/thread/b");
});

test("tabs and the route follow each other", async () => {
  const tabs = await open("/thread/a");
  await router.push("/thread/b#prompt-1");
  await nextTick();
  expect(tabs.selection.value).toEqual({ tabs: ["a", "b"], active: "b", split: null });
  // `b` is active and there is no split, so `a` goes to its right and becomes active: `["b",
  // "a"]`. Inserting `c` later replaces the active side, giving `["b", "c"]`.
  tabs.split("a");
  await settled();
  expect(tabs.selection.value).toEqual({ tabs: ["a", "b"], active: "a", split: ["b", "a"] });
  expect(router.currentRoute.value.path).toBe("/thread/a");
  tabs.insert("c", 0);
  await settled();
  expect(tabs.selection.value).toEqual({ tabs: ["c", "a", "b"], active: "c", split: ["b", "c"] });
  await router.push("/threads");
  await nextTick();
  expect(tabs.selection.value).toEqual({ tabs: ["c", "a", "b"], active: null, split: null });
});

test("closing the last tab leads to a new thread, and tells", async () => {
  const onLastTabClosed = vi.fn();
  const tabs = await open("/thread/a", { onLastTabClosed });
  // `x` has no tab, and by the second close of `a` its tab is gone, so neither call reports a last
  // tab closed.
  tabs.close("x");
  tabs.close("a");
  await settled();
  expect(router.currentRoute.value.path).toBe("/new");
  tabs.close("a");
  expect(onLastTabClosed).toHaveBeenCalledOnce();
});

describe("a change on the device", () => {
  test("that archives the thread on screen leads to the next tab, but closes no window", async () => {
    const onLastTabClosed = vi.fn();
    const tabs = await open("/thread/a", { onLastTabClosed });
    await router.push("/thread/b");
    // `b` must have been read as open before it is archived. Otherwise it would count as an
    // archived thread being looked at, and the route would stay.
    await settled();
    answers["b"] = archived("Bees");
    await tick({ kind: "activity" });
    expect(tabs.selection.value.tabs).toEqual(["a", "b"]);
    await tick();
    expect(router.currentRoute.value.path).toBe("/thread/a");
    delete answers["a"];
    await tick();
    expect(router.currentRoute.value.path).toBe("/new");
    // Tabs that leave through a tick are closed by the inner `close`, which doesn't call
    // `onLastTabClosed`.
    expect(onLastTabClosed).not.toHaveBeenCalled();
  });

  test("that takes an archiving back brings the tab back, and the person too if they have not moved", async () => {
    const tabs = await open("/thread/a");
    await router.push("/thread/b");
    tabs.split("a");
    await settled();
    const before = tabs.selection.value;
    const change = async (answer: Thread) => {
      answers["a"] = answer;
      await tick({ threadId: "a" });
    };
    await change(archived("Ants"));
    expect(tabs.selection.value).toEqual({ tabs: ["b"], active: "b", split: null });
    // The selection still equals what the archiving left behind, so the earlier one returns whole,
    // split included.
    await change(thread("Ants"));
    expect(tabs.selection.value).toEqual(before);
    expect(router.currentRoute.value.path).toBe("/thread/a");

    await change(archived("Ants"));
    // Moving to `c` makes the selection differ from the one after archiving, so `a` only gets back
    // its old index 0 and `c` stays active.
    await router.push("/thread/c");
    await change(thread("Ants"));
    expect(tabs.selection.value).toEqual({ tabs: ["a", "b", "c"], active: "c", split: null });
    // The record of the archiving was used up when `a` came back, so a tab closed by hand is not
    // reopened.
    tabs.close("a");
    await change(thread("Ants"));
    expect(tabs.selection.value.tabs).toEqual(["b", "c"]);
  });

  test("leaves an archived thread that the person looks at on screen, without a tab", async () => {
    answers["b"] = archived("Bees");
    const tabs = await open("/thread/a");
    // The second path differs only in its hash, which makes the tabs follow the route again, now
    // with `b` known as archived.
    for (const path of ["/thread/b", "/thread/b#prompt-1"]) {
      await router.push(path);
      await settled();
      await tick();
      expect(router.currentRoute.value.fullPath).toBe(path);
      expect(tabs.selection.value).toEqual({ tabs: ["a"], active: null, split: null });
    }
    answers["b"] = thread("Bees");
    await tick();
    expect(tabs.selection.value).toEqual({ tabs: ["a", "b"], active: "b", split: null });
  });

  test("is looked up for the thread that changed alone, and for all when it names none", async () => {
    answers["b"] = new Error("The controller is starting.");
    stored.set(KEY, JSON.stringify({ tabs: ["a", "b", "c"], active: null, split: null }));
    await open("/thread/a");
    const asks = async (change: Partial<ActivityTick>, ...ids: string[]) => {
      asked = [];
      await tick(change);
      expect(asked.toSorted()).toEqual(ids);
    };
    answers["b"] = thread("Bees");
    // `b` failed during `open` and stays outdated, so it is read along with `c`; once it has
    // answered, the next tick asks for `c` alone.
    await asks({ threadId: "c" }, "b", "c");
    await asks({ threadId: "c" }, "c");
    await asks({ threadId: "x" });
    await asks({}, "a", "b", "c");
    asked = [];
    // `c` is already known as open, so turning to it needs no read.
    await router.push("/thread/c");
    await settled();
    expect(asked).toEqual([]);
  });

  test("keeps a thread that is still being started, and one that could not be read", async () => {
    const starting = new Set(["new"]);
    const tabs = await open("/thread/new", { isStarting: (id) => starting.has(id) });
    // The controller answers null for `new`, but `isStarting` keeps that from counting as missing.
    await tick();
    expect(tabs.selection.value.active).toBe("new");
    starting.clear();
    answers["new"] = new Error("The controller is restarting.");
    await tick();
    expect(tabs.selection.value.active).toBe("new");
  });
});

test("says when tabs can't be saved, and works on", async () => {
  // `expect.unreachable()` throws, which makes each save fail as a full storage would.
  const full = { getItem: () => null, setItem: () => expect.unreachable() } as unknown as Storage;
  const tabs = await open("/thread/a", {}, Promise.resolve(full));
  expect(tabs.error.value).toBe("Open tabs could not be saved on this device.");
  tabs.select("b");
  await settled();
  expect(tabs.selection.value.active).toBe("b");
});
