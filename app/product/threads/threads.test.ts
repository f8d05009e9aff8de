/*
 * Tests the filters, the paged list, the selection and the board's lanes without a browser. The
 * composables run inside an effect scope, since no component is there to own their computed values
 * and watchers. Real code is used behind them where it can be: a router with its history in
 * memory, listThreads over an array of records, and the archive service over a scripted bridge.
 */
import { expect, test, vi } from "vitest";
import { effectScope, nextTick, shallowRef } from "vue";
import { createMemoryHistory, createRouter } from "vue-router";
import { toast } from "#kit/toast.ts";
import { listedThread, projectId } from "#test/listed-threads.ts";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { createNavigation } from "../shell/base/navigation/navigation.ts";
import type { ThreadSummary } from "../shell/base/thread-summary.ts";
import { type ArchiveService, createArchiveService } from "../shell/services/threads/archive-service.ts";
import { listThreads, type ThreadListQuery } from "../shell/services/threads/list-threads.ts";
import { toThreadSummary } from "../shell/services/threads/to-thread-summary.ts";
import { buildSwimLanes } from "./board/swim-lanes.ts";
import { useThreadListFilters } from "./thread-list-filters.ts";
import { useThreadListPages } from "./thread-list-pages.ts";
import { useThreadSelection } from "./thread-selection.ts";

test("the filters stand in the address, changed together in one step, and their usual values do not", async () => {
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: "/:path(.*)*", component: {} }],
  });
  // `scope` is no filter of this page and has to survive each change. "yes" and "lost" are no
  // values that the filters know, so they read as unset below.
  await router.push("/threads?scope=mine&view=kanban&archived=yes&state=lost");
  const scope = effectScope();
  const filters = scope.run(() => useThreadListFilters({ navigation: createNavigation({ router }), timeZone: "UTC" }))!;
  // Spied on only after the first push, so the counts below hold nothing but what the filters do.
  const push = vi.spyOn(router, "push");
  // Changes are gathered in a microtask, so it must run first; then the route is awaited until it
  // is the address that was pushed last.
  const settled = async () => {
    await nextTick();
    await vi.waitFor(() => expect(router.currentRoute.value.fullPath).toBe(push.mock.lastCall?.[0]));
    return router.currentRoute.value.fullPath;
  };
  expect([filters.showArchived.value, filters.boardState.value, filters.date.value]).toEqual([false, null, "14d"]);
  expect(filters.hostFilters.value).toEqual({
    dateRange: "14d",
    timeZone: "UTC",
    includePinnedOutsideDateRange: true,
  });

  // Three writes in one go fall into one patch, which is why a single push is counted.
  filters.date.value = "all";
  filters.starred.value = true;
  filters.boardState.value = "done";
  expect(await settled()).toBe("/threads?scope=mine&state=done&starred=1&date=all&view=kanban");
  expect(push).toHaveBeenCalledTimes(1);
  filters.resetPopoverFilters();
  expect(await settled()).toBe("/threads?scope=mine&starred=1&date=all&view=kanban");
  // The view is not something that narrows the list, so it stays when all else is cleared.
  filters.clearAll();
  expect(await settled()).toBe("/threads?scope=mine&view=kanban");
  expect(filters.hasActiveFilters.value).toBe(false);

  // What is looked for is often older than the usual range, and typing on is no step of its own.
  const [steps, replace] = [push.mock.calls.length, vi.spyOn(router, "replace")];
  for (const text of ["ze", "zeb", "zebra"]) {
    filters.search.value = text;
    await vi.waitFor(() => expect(router.currentRoute.value.query["search"]).toBe(text));
  }
  // "ze" starts a search and is pushed. "zeb" and "zebra" change a search that is already in the
  // address, and replace that entry: one push, two replacements.
  expect([push.mock.calls.length - steps, replace.mock.calls.length]).toEqual([1, 2]);
  // No date is in the address, so the range would be "14d"; the search widens it to "all".
  expect(filters.hostFilters.value.dateRange).toBe("all");
  scope.stop();
});

const listed = (count: number, from = 1) => Array.from({ length: count }, (_, index) => listedThread(from + index));
const request = { search: "", showArchived: false };

/**
 * Opens a list over `records`, which is looked up at each call, so `replace` changes what the next
 * reading finds. The request itself stays the same and sets off only the first load.
 */
function openPages(count: number) {
  let records = listed(count);
  const list = vi.fn(async (query: ThreadListQuery) => listThreads(records, query));
  const pages = effectScope().run(() => useThreadListPages({ list }, shallowRef(request)))!;
  return { ...pages, list, replace: (next: typeof records) => (records = next) };
}

test("a list grows page by page, each thread once, and is read again as far as it goes", async () => {
  const { threads, loadMoreThreads, nextThreadsCursor, revalidateLoaded, list, replace } = openPages(60);
  await vi.waitFor(() => expect(threads.value).toHaveLength(25));
  // One has come at the top meanwhile, and moves the rest down.
  replace([listedThread(99), ...listed(60)]);
  await Promise.all([loadMoreThreads(), loadMoreThreads()]);
  // The second call returns at once, as the first is still loading. The page holds places 26 to
  // 50, which are now threads 25 to 49. Thread 25 is listed already, so 24 are added to the 25.
  expect([threads.value.length, nextThreadsCursor.value]).toEqual([49, "50"]);

  // The second call comes while the first reading runs, and both wait for one further reading. Up
  // to the cursor "50" there are thread 99 and threads 1 to 49, so 50 rows.
  await Promise.all([revalidateLoaded(), revalidateLoaded()]);
  expect(threads.value[0]!.title).toBe("Thread 99");
  expect([threads.value.length, new Set(threads.value).size]).toEqual([50, 50]);

  // A page that fails must leave the rows and the cursor alone, so the next try goes on from "50"
  // and brings the last 11 of 61.
  list.mockRejectedValueOnce(new Error("Away."));
  await loadMoreThreads();
  expect(threads.value).toHaveLength(50);
  await loadMoreThreads();
  expect([threads.value.length, nextThreadsCursor.value]).toEqual([61, null]);
  replace(listed(3));
  await revalidateLoaded();
  // The list had been read to its end, so what does not come again is gone: 3 rows stay of 61.
  expect(threads.value).toHaveLength(3);
});

test("what left the listed part of a list leaves the screen, and what came on meanwhile stays", async () => {
  const { threads, loadMoreThreads, revalidateLoaded, replace, list } = openPages(60);
  await vi.waitFor(() => expect(threads.value).toHaveLength(25));
  // Takes out thread 25, the last of the first page, so that thread 26 moves up into its place.
  replace(listed(60).toSpliced(24, 1));
  const slow = Promise.withResolvers<void>();
  const answer = list.getMockImplementation()!;
  list.mockImplementationOnce((query) => slow.promise.then(() => answer(query)));
  // Must be called before loadMoreThreads: the delayed answer serves the next call of `list`, and
  // that has to be the rereading.
  const reading = revalidateLoaded();
  await loadMoreThreads();
  slow.resolve();
  await reading;
  const titles = threads.value.map(({ title }) => title);
  expect(titles).not.toContain("Thread 25");
  // The further page brought threads 27 to 51. The late reading brings 1 to 24 and 26 for the
  // first 25 rows, and the 25 rows after them stay, which makes 50.
  expect([titles.length, titles.at(-1)]).toEqual([50, "Thread 51"]);
});

test("threads that were archived before are not archived again with others, nor brought back with them", async () => {
  const rows = shallowRef([
    toThreadSummary(listedThread(1)),
    { ...toThreadSummary(listedThread(2)), archivedAt: new Date() },
  ]);
  // A live run is reported as stopped, so the selection offers no undo and needs nothing of the
  // service but this method.
  const archiveMany = vi.fn(async (ids: readonly string[]) => ({
    archivedIds: [...ids],
    requiresConfirmation: false,
    liveRunCount: 1,
    openPullRequestCount: 0,
    closedPullRequestCount: 0,
  }));
  const service = { archiveMany } as unknown as ArchiveService;
  const selection = effectScope().run(() => useThreadSelection(rows, service, async () => {}))!;
  const ids = rows.value.map(({ id }) => id);
  selection.choose(ids, true);
  await selection.archiveMany(ids);
  expect(archiveMany).toHaveBeenCalledWith([ids[0]], expect.anything());
  // Thread 2 is dropped from the choice before the request, thread 1 once it is archived.
  expect(selection.selectedIds.value.size).toBe(0);
});

test("threads that went before one could not be archived are told, and can come back", async () => {
  // The stub never calls back, so nothing that waits for a frame goes on.
  vi.stubGlobal("requestAnimationFrame", () => 0);
  const toasts = [vi.spyOn(toast, "custom"), vi.spyOn(toast, "error")] as const;
  const rows = shallowRef([1, 2, 3].map((number) => toThreadSummary(listedThread(number))));
  const ids = rows.value.map(({ id }) => id);
  const bridge = scriptedBridge({
    "threads.get": ({ threadId }) => listedThread(ids.indexOf(threadId) + 1),
    "threads.setArchived": ({ threadId }) => (threadId === ids[2] ? fail("failed", "The disk is full.") : null),
  });
  const selection = effectScope().run(() => useThreadSelection(rows, createArchiveService(bridge), async () => {}))!;
  selection.choose(ids, true);
  await selection.archiveMany(ids);
  // What failed stays chosen, so the person can try it again.
  expect([...selection.selectedIds.value]).toEqual([ids[2]]);
  expect(toasts[1]).toHaveBeenCalledExactlyOnceWith("Could not archive the rest", { description: "The disk is full." });
  // The undo toast is a custom one, so its title and its undo action are taken from the props
  // handed to it, and the action is called without a click.
  const { title, onUndo } = toasts[0].mock.lastCall![1]!.componentProps as { title: string; onUndo(): Promise<void> };
  expect(title).toBe("2 threads archived");
  await onUndo();
  // A request without a true `value` brings a thread back. Only the two that went are among them,
  // not the third, which was never archived.
  const broughtBack = bridge.requests("threads.setArchived").filter(({ value }) => !value);
  expect(broughtBack.map(({ threadId }) => threadId)).toEqual(ids.slice(0, 2));
});

test("the board is cut into lanes, in their order", () => {
  // The fields are laid over the finished summary, so a test can also set a source that the app
  // has no name for.
  const thread = (number: number, fields: Partial<ThreadSummary>) => ({
    ...toThreadSummary(listedThread(number)),
    ...fields,
  });
  const lanes = (threads: ThreadSummary[], kind: Parameters<typeof buildSwimLanes>[1]) =>
    buildSwimLanes(threads, kind).map((lane) => `${lane.label} ${lane.threads.length}`);
  const threads = [
    thread(1, { projectName: "beta", projectId: projectId(1), source: "slack", prStatus: "open", prNeedsUpdate: true }),
    thread(2, { projectName: "Alpha", projectId: projectId(2), updatedAt: new Date(0) }),
    thread(3, { projectName: "beta", projectId: projectId(1), source: "fax", prStatus: "merged" }),
  ];
  expect(lanes(threads, "none")).toEqual(["All threads 3"]);
  expect(lanes(threads, "project")).toEqual(["Alpha 1", "beta 2"]);
  // "fax" and the source of thread 2 are both called "Other", but each keeps a lane of its own.
  expect(lanes(threads, "source")).toEqual(["Slack 1", "Other 1", "Other 1"]);
  // Thread 1 is open and needs an update, and the second counts for more.
  expect(lanes(threads, "pr-status")).toEqual(["Needs update 1", "Merged 1", "No PR 1"]);
  // The lane in the middle is kept although it is empty, unlike in the other cuts by a property.
  expect(lanes(threads, "time")).toEqual(["Recently done 2", "Not so recently done 0", "Super old 1"]);
  expect(lanes([], "none")).toEqual(["All threads 0"]);
});
