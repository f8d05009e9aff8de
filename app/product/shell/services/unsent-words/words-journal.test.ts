/*
 * Tests the journal over a plain map or a mocked `writeAll` instead of a real database. The first
 * test runs in real time and polls until the delayed writes are done; the second moves fake timers
 * through a failed write and its retry.
 */
import { expect, test, vi } from "vitest";
import { createWordsJournal } from "./words-journal.ts";

const DAY = 24 * 60 * 60 * 1_000;

test("gives what was written last, and forgets in time what is no more", async () => {
  const stored = new Map<string, unknown>();
  const writes: string[] = [];
  let lastChange = 0;
  const database = {
    entries: async () => [...stored],
    async writeAll(entries: Iterable<readonly [string, unknown]>) {
      for (const [key, value] of entries) {
        writes.push(key);
        // The journal passes undefined for a key that is to be deleted.
        if (value === undefined) stored.delete(key);
        else stored.set(key, value);
      }
    },
  };
  const journal = createWordsJournal(database, {
    read: () => lastChange,
    write(at) {
      lastChange = at;
    },
  });
  // All three fall within one pause, so only the last is written and "a" appears once among the
  // writes.
  for (const words of ["H", "Ha", "Half"]) journal.note("a", words, false);
  journal.note("sent", null, false);
  // Not each letter by itself.
  await expect.poll(() => writes).toEqual(["a", "sent"]);
  stored
    .set("old", { words: null, notedAt: Date.now() - 8 * DAY, isRefused: false })
    .set("broken", { text: 1 })
    .set("earlier version", { text: "Draft", attachmentCount: 0, editedAt: 1, notedAt: 1 });

  const replayed = new Map<string, string | null>();
  const take = (key: string, words: string | null) => void replayed.set(key, words);
  await journal.replay(take);
  // Notes made before the first replay do not move `lastChange`. It is still 0, so even an entry
  // noted at 1 counts as newer. "broken" fits no known form and is not given.
  expect([...replayed]).toEqual([
    ["a", "Half"],
    ["sent", null],
    ["old", null],
    ["earlier version", '{"text":"Draft","attachmentCount":0,"editedAt":1}'],
  ]);
  // "old" has been gone for 8 days, more than the 7 it is remembered, and "broken" cannot be read.
  // "sent" is gone too, but only just, so it stays.
  await expect.poll(() => [...stored.keys()]).toEqual(["a", "sent", "earlier version"]);

  // The other storage has lost nothing since: what it lacks is gone.
  replayed.clear();
  // The first replay has set `lastChange` to the time of the last note, and nothing is newer than
  // that.
  await journal.replay(take);
  expect([...replayed]).toEqual([]);
});

test("what a full disk refuses is written once there is room", async () => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const writeAll = vi.fn(async (_: Iterable<readonly [string, unknown]>) => {});
  writeAll.mockRejectedValueOnce(new Error("The disk is full."));
  const journal = createWordsJournal({ entries: async () => [], writeAll }, { read: () => 0, write() {} });
  journal.note("a", "Half", false);
  journal.note("b", "Other", false);
  await vi.waitFor(() => expect(writeAll).toHaveBeenCalledOnce());
  // Comes after the batch with "Half" was handed over. The retry must not put the older words back
  // over these.
  journal.note("a", "Half a sentence", false);
  // The first timer ends the wait after the refusal, the second the pause before the next write.
  await vi.advanceTimersToNextTimerAsync();
  await vi.advanceTimersToNextTimerAsync();
  const written = [...writeAll.mock.lastCall![0]].map(([key, entry]) => [key, (entry as { words: string }).words]);
  expect(written).toEqual([
    ["a", "Half a sentence"],
    ["b", "Other"],
  ]);
  vi.useRealTimers();
});
