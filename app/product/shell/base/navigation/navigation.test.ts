/*
 * Drives the navigation object against a real router with an in-memory history. The tests cover
 * which destination counts as current, what an address points out, how links on the same page are
 * built, and what is pending while a navigation runs. Guards added by the tests hold back, refuse
 * or break a navigation at a chosen moment.
 */
import { describe, expect, test, vi } from "vitest";
import { effectScope, shallowRef } from "vue";
import { createMemoryHistory, createRouter } from "vue-router";
import type { Destination } from "./destinations.ts";
import { createNavigation } from "./navigation.ts";

/**
 * One route matches every path, so what a path means is left to the destinations and not to the
 * route table. Each call makes a router of its own, so guards do not leak between tests.
 */
function open() {
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: "/:path(.*)*", component: {} }],
  });
  return { router, navigation: createNavigation({ router }) };
}

const thread = (threadId: string): Destination => ({ kind: "thread", threadId });
const settings = (section: string): Destination => ({ kind: "settings", section });

// Being current is wider than being equal. A thread also marks the list of threads, and a settings
// section marks `ai`, the entry of the settings, unless it is `projects`, which has an item of its
// own.
test.each<[string, Destination, boolean]>([
  ["/thread/a", { kind: "threads" }, true],
  ["/thread/a", thread("a"), true],
  ["/thread/a", thread("b"), false],
  ["/threads", thread("a"), false],
  ["/settings/appearance", settings("ai"), true],
  ["/settings/appearance", settings("projects"), false],
  ["/settings/projects", settings("ai"), false],
  ["/settings/projects", settings("projects"), true],
  ["/forum/topic", { kind: "feature", id: "forum" }, true],
  ["/wiki", { kind: "feature", id: "forum" }, false],
  ["/new?project=a", { kind: "new-thread", projectId: null }, true],
  ["/setup", { kind: "threads" }, false],
])("on %s, %o is current: %s", async (route, destination, current) => {
  const { router, navigation } = open();
  await router.push(route);
  expect(navigation.isCurrent(destination)).toBe(current);
});

describe("the location", () => {
  test("tells what a link points out", async () => {
    const { router, navigation } = open();
    await router.push("/thread/a?messageComment=old&codeCommentId=c&codeComment=x&wireframeId=#prompt-r");
    // `codeComment` is not a key that points anything out, and the empty `wireframeId` counts as
    // absent, so neither appears in `focus`.
    expect(navigation.location.value).toEqual({
      destination: thread("a"),
      anchor: "prompt-r",
      focus: { messageCommentId: "old", codeCommentId: "c" },
      key: router.currentRoute.value.fullPath,
    });
  });

  test("is that of a pane's own route, renewed with each navigation of the window", async () => {
    const { router } = open();
    // This ref is never changed, so the pane stays on thread `a` while the window moves on.
    const route = shallowRef(router.resolve("/thread/a") as never);
    const pane = createNavigation({ router, route });
    await router.push("/thread/b");
    // The destination is the pane's, but the key is the window's full path. It therefore changes
    // with the window's navigation although the pane's route does not.
    expect(pane.location.value).toMatchObject({ destination: thread("a"), key: "/thread/b" });
    expect(pane.anchorHref("prompt-r")).toBe("#/thread/a#prompt-r");
  });
});

test("an address on the page keeps the route and points out one thing", async () => {
  const { router, navigation } = open();
  await router.push("/thread/a?btw=b&messageComment=m&find=words#top");
  // The new focus replaces the old `messageComment`, and `find` goes too. `btw` is part of the
  // route and stays.
  expect(navigation.focusHref({ codeCommentId: "c" }, "comment-c")).toBe("#/thread/a?btw=b&codeCommentId=c#comment-c");
  expect(navigation.focusHref({ wireframeId: "w", wireframeAnnotation: "n" }, "comment-n")).toBe(
    "#/thread/a?btw=b&wireframeId=w&wireframeAnnotation=n#comment-n",
  );
  // A plain anchor keeps the focus that the address already has and drops only `find` and the old
  // hash.
  expect(navigation.anchorHref("prompt-r")).toBe("#/thread/a?btw=b&messageComment=m#prompt-r");
});

describe("navigating", () => {
  test("answers whether the window went there", async () => {
    const { router, navigation } = open();
    expect(await navigation.navigate(thread("a"))).toBe(true);
    // Going where the window already is counts as no navigation, so the answer is false without an
    // error.
    expect(await navigation.navigate(thread("a"))).toBe(false);
    // A guard that returns false cancels the push. The router reports this as a result and does
    // not throw, so `navigate` can answer false.
    router.beforeEach((to) => to.path !== "/wiki");
    expect(await navigation.navigate({ kind: "feature", id: "wiki" })).toBe(false);
    expect(await navigation.navigate(settings("ai"), { replace: true })).toBe(true);
    expect(navigation.location.value.destination).toEqual(settings("ai"));
  });

  test("the newest destination is pending until the window is there", async () => {
    const { router, navigation } = open();
    const gates: (() => void)[] = [];
    // Each navigation waits in this guard until its own gate is opened, so the test decides which
    // one goes on first.
    router.beforeEach(() => new Promise<void>((resolve) => gates.push(resolve)));
    const first = navigation.navigate(thread("a"));
    // The first navigation must have reached its guard before the second starts, or the gates
    // would not be sure to stand in the order of the calls.
    await vi.waitUntil(() => gates.length === 1);
    const second = navigation.navigate(thread("b"));
    await vi.waitUntil(() => gates.length === 2);

    gates[0]!();
    // The second navigation has replaced the first, which ends unsuccessfully. Its end must not
    // clear the pending destination, which by now belongs to the second.
    expect(await first).toBe(false);
    expect(navigation.pending.value).toEqual(thread("b"));
    // The pending destination already counts as current, before the route has changed.
    expect(navigation.isCurrent(thread("b"))).toBe(true);
    gates[1]!();
    expect(await second).toBe(true);
    expect(navigation.pending.value).toBeNull();
  });

  test("the router is let go with the pane that follows it", async () => {
    const { router } = open();
    const scope = effectScope();
    // The scope plays the part of the pane's component: stopping it runs the clean-up that
    // `createNavigation` has tied to it.
    const pane = scope.run(() => createNavigation({ router }))!;
    scope.stop();
    // Guards run in the order in which they were added. This one comes after any from the pane, so
    // it would see a pending destination that a guard left behind had set.
    const gone = new Promise((resolve) => router.beforeEach(() => resolve(pane.pending.value)));
    await router.push("/threads");
    expect(await gone).toBeNull();
  });

  test("a page that fails to open is no longer pending", async () => {
    const { router, navigation } = open();
    router.beforeEach(() => {
      throw new Error("broken");
    });
    // Unlike a refusal, an error thrown in a guard rejects the call. The caller gets the error,
    // and the pending destination is still cleared.
    await expect(navigation.navigate(thread("a"))).rejects.toThrow("broken");
    expect(navigation.pending.value).toBeNull();
  });
});

// The router in these tests matches every path and marks none as absent, so the two false answers
// come from the destination itself: `dashboard` is no local feature and `slack` no local section.
test.each<[Destination, boolean]>([
  [{ kind: "feature", id: "wiki" }, true],
  [{ kind: "feature", id: "dashboard" }, false],
  [settings("usage"), true],
  [settings("slack"), false],
  [thread("a"), true],
])("the window has a page for %o: %s", (destination, supported) => {
  expect(open().navigation.supports(destination)).toBe(supported);
});
