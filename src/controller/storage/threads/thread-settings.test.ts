/*
 * Checks that a thread's settings and marks are kept, read back and refused as they should be, and
 * which of these changes move the thread in the lists. The tests set the clock to whole hours
 * through `at`, so a time found in a thread tells which step wrote it.
 */
import { randomUUID } from "node:crypto";
import { afterEach, expect, test, vi } from "vitest";
import { temporaryThreads } from "#test/threads.ts";

// The clock that `at` sets would otherwise stay set for the tests that follow.
afterEach(() => vi.useRealTimers());

/**
 * Without fake timers, `setSystemTime` replaces only the date, so real timers go on running.
 */
const at = (hour: number) => {
  const time = new Date(Date.UTC(2026, 0, 1, hour));
  vi.setSystemTime(time);
  return time.toISOString();
};

test("marks keep their first time, and only a restored thread moves up", async () => {
  const { threads, start } = await temporaryThreads();
  const created = at(1);
  const { id } = start().thread;
  const marked = at(2);
  for (const mark of ["setStarred", "setPinned", "setArchived"] as const) threads[mark](id, true);
  at(3);
  // The second round at hour 3 must change nothing: the marks stay at hour 2 and `updatedAt` at
  // hour 1.
  for (const mark of ["setStarred", "setPinned", "setArchived"] as const) threads[mark](id, true);
  const marks = { starredAt: marked, pinnedAt: marked, archivedAt: marked };
  expect(threads.get(id)).toMatchObject({ ...marks, updatedAt: created });

  const restored = at(4);
  expect(threads.setArchived(id, false)).toMatchObject({ archivedAt: null, updatedAt: restored });
  at(5);
  // The thread is no longer archived, so restoring it again at hour 5 leaves `updatedAt` at hour
  // 4.
  expect(threads.setArchived(id, false).updatedAt).toBe(restored);
  threads.setPinned(id, false);
  expect(threads.setStarred(id, false)).toMatchObject({ starredAt: null, pinnedAt: null, updatedAt: restored });
});

test("settings change without moving the thread", async () => {
  const { threads, start, sqlite } = await temporaryThreads();
  at(1);
  const { thread } = start();
  at(2);
  expect(threads.setMode(thread.id, "planning").modeSetting).toBe("planning");
  expect(threads.setMode(thread.id, null).modeSetting).toBeNull();
  expect(threads.setDeliverySettings(thread.id, { prAutoCreate: true })).toEqual({
    autoCommit: true,
    prAutoCreate: true,
  });
  // `false` is a value and is stored, while `undefined` counts as not named and keeps the `true`
  // from the call before.
  expect(threads.setDeliverySettings(thread.id, { autoCommit: false, prAutoCreate: undefined })).toEqual({
    autoCommit: false,
    prAutoCreate: true,
  });
  expect(threads.setRunSettings(thread.id, { brevity: "terse" }).runSettings).toEqual({ brevity: "terse" });
  // `standard` is the default, so nothing is stored and the settings read as null.
  expect(threads.setRunSettings(thread.id, { brevity: "standard" }).runSettings).toBeNull();
  expect(threads.get(thread.id).updatedAt).toBe(thread.updatedAt);

  // A stored value that is not known reads as no settings instead of making the thread unreadable.
  sqlite.exec(`UPDATE threads SET run_settings_json = '{"brevity":"chatty"}'`);
  expect(threads.get(thread.id).runSettings).toBeNull();
});

// In turn: an unknown key does no harm, a value of the wrong type falls back to its default while
// its neighbour is kept, and JSON that is no object gives both defaults.
test.each([
  ['{"autoCommit":false,"prAutoCreate":true,"squash":true}', { autoCommit: false, prAutoCreate: true }],
  ['{"autoCommit":"after review","prAutoCreate":true}', { autoCommit: true, prAutoCreate: true }],
  ["7", { autoCommit: true, prAutoCreate: false }],
])("delivery settings of another version hide no thread: %s", async (stored, deliverySettings) => {
  const { threads, start, sqlite } = await temporaryThreads();
  const { id } = start().thread;
  sqlite.prepare("UPDATE threads SET delivery_settings_json = ?").run(stored);
  expect(threads.get(id)).toMatchObject({ deliverySettings });
});

test("no thread is no success", async () => {
  const { threads } = await temporaryThreads();
  const id = randomUUID();
  // Even calls that would change nothing, such as an empty patch or taking away a mark, have to
  // throw for an unknown id.
  for (const use of [
    () => threads.get(id),
    () => threads.row(id),
    () => threads.setMode(id, "auto"),
    () => threads.setRunSettings(id, null),
    () => threads.setDeliverySettings(id, {}),
    () => threads.setStarred(id, false),
    () => threads.setPinned(id, true),
    () => threads.setArchived(id, false),
  ]) {
    expect(use).toThrow("Thread not found.");
  }
});
