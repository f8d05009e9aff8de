/*
 * Runs the sidebar's thread list against a scripted bridge, a faked clock and a storage kept in
 * memory, so that loads can be counted and answers held back. `open` starts `useSidebarThreads` in
 * an effect scope and returns once the first load is answered. From there a test changes a ref,
 * the `state` behind the bridge or a bridge answer, or sends an item on the directory stream. It
 * then lets timers and promises run, and reads the listed titles, the threads that the window
 * knows or the count of `threads.list` requests.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { computed, effectScope, nextTick, ref, shallowRef } from "vue";
import type { LocalThreadSummary } from "#ipc/threads.ts";
import { listedRun, listedThread, projectId, threadId } from "#test/listed-threads.ts";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { createAppChrome } from "../../base/app-chrome.ts";
import type { NavigationLocation } from "../../base/navigation/navigation.ts";
import { createThreadsService } from "../../services/threads/threads-service.ts";
import { useSidebarThreads } from "./sidebar-threads.ts";

// The typing pause, the polling and the age of the list all go by this clock, `Date.now()`
// included.
beforeEach(() => vi.useFakeTimers());
const scopes: ReturnType<typeof effectScope>[] = [];
// `splice(0)` empties the list as it goes, so no scope is carried into the next test. Scopes stop
// while the timers are still faked, as those are the timers they have to clear.
afterEach(() => {
  for (const scope of scopes.splice(0)) scope.stop();
  vi.useRealTimers();
});

const RECENT = "tarn:sidebar-recent-projects";
/**
 * Lets promises and Vue's watchers run without moving the clock, so neither the typing pause nor a
 * poll comes due.
 */
const tick = () => vi.advanceTimersByTimeAsync(0);
const project = (number: number, name: string) => ({
  id: projectId(number),
  name,
  slug: name,
  path: `/code/${name}`,
  kind: "folder" as const,
  remoteHost: null,
  isDefault: false,
});

/**
 * Holds just the three calls given here, hence the cast to `Storage` below. A missing key gives
 * null, as in a browser, and `items` lets a test read what was written.
 */
function memoryStorage(entries: Record<string, string> = {}) {
  const items = new Map(Object.entries(entries));
  return {
    items,
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
  };
}

async function open(threads: LocalThreadSummary[] = [], stored: Record<string, string> = {}) {
  // The bridge reads `state.threads` at each request, so a test that replaces it changes the next
  // answer and not the list already loaded.
  const state = { threads };
  const bridge = scriptedBridge({
    "threads.list": () => state.threads,
    "threads.get": ({ threadId }) => state.threads.find(({ id }) => id === threadId) ?? null,
    "projects.list": () => [project(1, "zebra"), project(2, "ant"), project(3, "bee")],
  });
  const location = shallowRef<NavigationLocation>({ destination: null, anchor: null, focus: {}, key: "/new" });
  // Key and destination change together: the key is what may cause a stale list to be read again,
  // the destination says which thread is open.
  const goTo = (thread: number) => {
    const destination = { kind: "thread" as const, threadId: threadId(thread) };
    location.value = { ...location.value, destination, key: `/thread/${thread}` };
  };
  const started = ref(0);
  const page = { visibility: ref<DocumentVisibilityState>("visible"), focused: ref(true), live: ref(false) };
  const storage = memoryStorage(stored);
  const layout = createAppChrome();
  const scope = effectScope();
  scopes.push(scope);
  const sidebar = scope.run(() =>
    useSidebarThreads({
      directory: createThreadsService({ bridge, resolveSelection: async () => null }),
      navigation: { location: computed(() => location.value) },
      layout,
      liveWhileHidden: () => page.live.value,
      visibility: page.visibility,
      focused: page.focused,
      quickThread: { started },
      storage: storage as unknown as Storage,
    }),
  )!;
  // The first load starts during setup. Once it is answered here, `loads()` stands at 1, and the
  // tests count on from that.
  await tick();
  const loads = () => bridge.requests("threads.list").length;
  const listed = () => sidebar.recentThreads.value.map(({ title }) => title);
  return { state, bridge, goTo, started, page, storage, layout, scope, sidebar, loads, listed };
}

test("typing asks once, when it pauses, and the link to all matches follows each letter", async () => {
  const { sidebar, listed, loads } = await open([listedThread(1), listedThread(2), listedThread(12)]);
  sidebar.sidebarThreadSearch.value = "d 1";
  // The second text comes 150 ms into the first pause and starts it anew. The load is thus due at
  // 350 ms: 199 ms later there is still one request, and the next millisecond brings the second.
  await vi.advanceTimersByTimeAsync(150);
  sidebar.sidebarThreadSearch.value = "d 12 ";
  expect(sidebar.viewAllDestination.value).toMatchObject({ filters: { search: "d 12", date: "all" } });
  await vi.advanceTimersByTimeAsync(199);
  expect(loads()).toBe(1);
  await vi.advanceTimersByTimeAsync(1);
  expect([loads(), ...listed()]).toEqual([2, "Thread 12"]);
  expect(sidebar.result.value.appliedQuery).toBe("d 12");

  sidebar.showArchivedSidebarSearch.value = true;
  expect(sidebar.viewAllDestination.value).toMatchObject({ filters: { archived: true } });
  // Only the trailing space is gone, so the trimmed search is the same and the archived choice
  // stays. The shorter "d" is another search and resets it.
  sidebar.sidebarThreadSearch.value = "d 12";
  await vi.advanceTimersByTimeAsync(200);
  expect(sidebar.showArchivedSidebarSearch.value).toBe(true);
  sidebar.sidebarThreadSearch.value = "d";
  await vi.advanceTimersByTimeAsync(200);
  expect(sidebar.showArchivedSidebarSearch.value).toBe(false);
});

// The refresh makes the first request and the change of project the second, while neither is
// answered.
test("an answer that was overtaken is dropped, and both wait for the newest", async () => {
  const { bridge, sidebar, listed } = await open();
  const answers: ((threads: LocalThreadSummary[]) => void)[] = [];
  bridge.answers["threads.list"] = () => new Promise((resolve) => answers.push(resolve));
  const ended = vi.fn();
  void sidebar.refresh().then(ended);
  sidebar.sidebarProjectId.value = projectId(1);
  await tick();
  // This answer belongs to the older load, so it changes nothing, and the promise of the refresh
  // goes on to wait for the second load.
  answers[0]?.([listedThread(1)]);
  await tick();
  expect(listed()).toEqual([]);
  expect(ended).not.toHaveBeenCalled();
  answers[1]?.([listedThread(2)]);
  await tick();
  expect(listed()).toEqual(["Thread 2"]);
  expect(ended).toHaveBeenCalledOnce();
});

// Thread 1 is in project 3 and thread 2 in project 1, which puts bee and zebra first. No listed
// thread is in ant, so it comes last.
test("the projects of the newest threads come first, and only a whole list that loaded says which they are", async () => {
  const threads = [listedThread(1, { projectId: projectId(3) }), listedThread(2, { projectId: projectId(1) })];
  const { state, bridge, sidebar, storage } = await open(threads);
  const recent = [projectId(3), projectId(1)];
  expect(sidebar.projectChoices.value.map(({ label }) => label)).toEqual(["bee", "zebra", "ant"]);
  expect(JSON.parse(storage.items.get(RECENT) ?? "")).toEqual(recent);

  // A list narrowed to one project holds only threads of that project, so it must not replace the
  // stored order.
  state.threads = [listedThread(3, { projectId: projectId(2) })];
  sidebar.sidebarProjectId.value = projectId(2);
  await tick();
  expect(sidebar.recentThreads.value).toHaveLength(1);
  bridge.answers["threads.list"] = () => fail("failed", "The local controller stopped.");
  // No project has this id, so the choice falls back to the empty one. The load fails as well, and
  // a failed load must leave the stored order alone too.
  sidebar.sidebarProjectId.value = "gone";
  await tick();
  expect(sidebar.sidebarProjectId.value).toBe("");
  expect(sidebar.error.value).toMatchObject({ message: "The local controller stopped." });
  expect(sidebar.recentThreads.value).toEqual([]);
  expect(JSON.parse(storage.items.get(RECENT) ?? "")).toEqual(recent);
});

test("threads that can't be listed now are not gone for the rest of the window", async () => {
  const { state, bridge, sidebar, layout } = await open([listedThread(1)]);
  // Kept so that the list can be read again further down.
  const { "threads.list": list } = bridge.answers;
  bridge.answers["threads.list"] = () => fail("failed", "The local controller stopped.");
  await sidebar.refresh();
  await tick();
  // The sidebar empties its own list on a failure, while the window keeps the one thread it knew.
  expect([sidebar.recentThreads.value.length, layout.sidebarThreads.value.length]).toEqual([0, 1]);
  bridge.answers["threads.list"] = list!;
  // This time the empty list comes from a load that succeeded, so it does reach the window.
  state.threads = [];
  await sidebar.refresh();
  await tick();
  expect(layout.sidebarThreads.value).toEqual([]);
});

test("what the person looks for here hides no thread from the rest of the window", async () => {
  const asks = listedThread(1, { latestRun: listedRun("running", { pendingAsk: "question" }) });
  const { state, bridge, sidebar, layout, listed, loads } = await open([listedThread(1), listedThread(2)]);
  const known = () => layout.sidebarThreads.value.map(({ title, attention }) => [title, attention?.kind]);
  // With nothing looked for, one list serves both the sidebar and the window, and no second
  // request is made.
  expect(loads()).toBe(1);
  sidebar.sidebarThreadSearch.value = "d 2";
  await vi.advanceTimersByTimeAsync(200);
  // Thread 1 now waits for an answer but doesn't match "d 2". The window learns of it through the
  // extra request without the search, which follows the narrowed load.
  state.threads = [asks, listedThread(2)];
  bridge.stream("directory").item({ at: 1, kind: "change", threadId: asks.id });
  await tick();
  expect(listed()).toEqual(["Thread 2"]);
  expect(known()).toEqual([
    ["Thread 1", "question"],
    ["Thread 2", undefined],
  ]);
});

// The stored text is valid JSON but no list, so the projects come in order of name, although the
// bridge gives zebra first.
test("what is stored in another form is no project", async () => {
  const { sidebar } = await open([], { [RECENT]: '{"a":1}' });
  expect(sidebar.projectChoices.value.map(({ label }) => label)).toEqual(["ant", "bee", "zebra"]);
});

test("the open thread has a row of its own as long as the list does not hold it", async () => {
  const old = listedThread(99);
  // Of these 30 threads the list takes 25, its first limit.
  const { state, bridge, goTo, sidebar } = await open([...Array(30).keys()].map((number) => listedThread(number)));
  expect(sidebar.recentThreads.value).toHaveLength(25);
  state.threads.push(old);
  goTo(99);
  await tick();
  expect(sidebar.activeThreadFallback.value).toMatchObject({ id: old.id, title: "Thread 99", projectName: "App" });

  let answer = (_threads: LocalThreadSummary[]) => {};
  bridge.answers["threads.list"] = () => new Promise((resolve) => (answer = resolve));
  void sidebar.refresh();
  await tick();
  // Not gone while the list is on its way.
  expect(sidebar.activeThreadFallback.value?.id).toBe(old.id);
  // The list now holds the thread itself, so the separate row would be a second one for it.
  answer([old]);
  await tick();
  expect(sidebar.activeThreadFallback.value).toBeNull();
  // The bridge answers null for an unknown thread, which leaves no row.
  goTo(404);
  await tick();
  expect(sidebar.activeThreadFallback.value).toBeNull();
});

test("changes refresh the list, activity only shows in it, and both go on to the window", async () => {
  const { bridge, layout, sidebar, loads } = await open([listedThread(1, { latestRun: listedRun("running") })]);
  const heard = vi.fn();
  layout.onThreadActivity(heard);
  const activity = { at: 1, kind: "activity", threadId: threadId(1), label: "Running tests" };
  bridge.stream("directory").item(activity);
  await tick();
  expect([loads(), sidebar.recentThreads.value[0]?.latestActivity]).toEqual([1, "Running tests"]);
  expect(layout.sidebarThreads.value[0]?.latestActivity).toBe("Running tests");

  // A change is followed by a load, an activity is not. The label survives because the new list
  // takes it over from the one before.
  bridge.stream("directory").item({ at: 2, kind: "change" });
  await tick();
  // The controller's list knows nothing of it.
  expect([loads(), sidebar.recentThreads.value[0]?.latestActivity]).toEqual([2, "Running tests"]);
  expect(heard.mock.calls.flat()).toMatchObject([activity, { kind: "change" }]);
});

test("a hidden window rests, and catches up once it is seen", async () => {
  const { bridge, layout, page, sidebar, loads } = await open([listedThread(1, { latestRun: listedRun("running") })]);
  const heard = vi.fn();
  layout.onThreadActivity(heard);
  page.visibility.value = "hidden";
  const change = { at: 1, kind: "change", threadId: threadId(1) };
  // Two of the three items are the same change. Once the window is seen, two are heard and one
  // load makes up for all of them.
  for (const item of [change, change, { ...change, kind: "activity", label: "Reading" }]) {
    bridge.stream("directory").item(item);
  }
  // The thread is working, so four polls come due in this time, and each is skipped because the
  // window is hidden.
  await vi.advanceTimersByTimeAsync(120_000);
  expect([loads(), heard.mock.calls.length, sidebar.recentThreads.value[0]?.latestActivity]).toEqual([1, 0, "Reading"]);
  page.visibility.value = "visible";
  await tick();
  expect([loads(), heard.mock.calls.length]).toEqual([2, 2]);
});

test("the list is read again while a thread works, and when it is old as the person comes back", async () => {
  const { state, scope, page, goTo, started, layout, loads } = await open([
    listedThread(1, { latestRun: listedRun("preparing") }),
  ]);
  // The poll at 30 seconds finds no thread at work, which stops the polling. Otherwise the next
  // minute would bring two more loads.
  state.threads = [listedThread(1)];
  await vi.advanceTimersByTimeAsync(30_000);
  expect(loads()).toBe(2);
  await vi.advanceTimersByTimeAsync(60_000);
  // The list is now exactly 60,000 ms old, which is not yet stale, and losing the focus asks for
  // nothing anyway. One millisecond later the returning focus does load.
  page.focused.value = false;
  await nextTick();
  expect(loads()).toBe(2);
  await vi.advanceTimersByTimeAsync(1);
  page.focused.value = true;
  await tick();
  expect(loads()).toBe(3);
  // Going elsewhere loads only a stale list, and this one was just read. A started quick thread
  // loads whatever the age.
  goTo(1);
  await tick();
  expect(loads()).toBe(3);
  started.value++;
  await tick();
  expect(loads()).toBe(4);

  // Stopping the scope takes the refresh back from the layout, so the window can no longer start a
  // load through it.
  scope.stop();
  await layout.refreshSidebarThreads();
  expect(loads()).toBe(4);
});

test("a change during a load is not missed", async () => {
  const { state, bridge, sidebar, listed } = await open([listedThread(1)]);
  // The held load answers with this older list, as if it had been read before the change.
  const before = state.threads;
  let answer = () => {};
  bridge.answers["threads.list"] = () => new Promise((resolve) => (answer = () => resolve(before)));
  void sidebar.refresh();
  await tick();
  bridge.answers["threads.list"] = () => state.threads;
  state.threads = [listedThread(2)];
  // Both calls come while a load is under way. They share one further load that starts after it,
  // which makes three with the first: had they joined the running one, they would end with the old
  // list.
  const refreshed = Promise.all([sidebar.refresh(), sidebar.refresh()]);
  answer();
  await refreshed;
  expect(listed()).toEqual(["Thread 2"]);
  expect(bridge.requests("threads.list")).toHaveLength(3);
});
