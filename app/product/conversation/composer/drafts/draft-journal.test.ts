/*
 * Runs the journal against an in-memory map and a plain number in place of browser storage, taking
 * it through noting, a first replay that cleans up, and a second that gives nothing.
 */
import { expect, test } from "vitest";
import { createDraftJournal, type DraftRecord } from "./draft-journal.ts";

const DAY = 24 * 60 * 60 * 1_000;
const draft = (text: string, editedAt = Date.now()): DraftRecord => ({ text, attachmentCount: 0, editedAt });

test("gives what was written last, and forgets in time what is no more", async () => {
  const stored = new Map<string, unknown>();
  const writes: unknown[] = [];
  // Stays 0 until the first replay ends, since notes made before that don't move it.
  let lastChange = 0;
  const database = {
    read: async (key: string) => stored.get(key),
    async write(key: string, value: unknown) {
      writes.push(value);
      stored.set(key, value);
    },
    async remove(key: string) {
      stored.delete(key);
    },
    keys: async () => [...stored.keys()],
  };
  const journal = createDraftJournal(database, {
    read: () => lastChange,
    write(at) {
      lastChange = at;
    },
  });
  for (const text of ["H", "Ha", "Half"]) journal.note("a", draft(text));
  journal.note("sent", draft(""));
  await expect.poll(() => stored.size).toBe(2);
  // Not each letter by itself.
  expect(writes).toHaveLength(2);
  // With notedAt 1, just above 0, "old" is still given once, then removed because 8 days exceed
  // the 7 for empty drafts; "broken" fails the schema and is only removed.
  stored.set("old", { ...draft("", Date.now() - 8 * DAY), notedAt: 1 }).set("broken", { text: 1 });

  const replayed = new Map<string, string>();
  await journal.replay((key, { text }) => replayed.set(key, text));
  expect([...replayed]).toEqual([
    ["a", "Half"],
    ["sent", ""],
    ["old", ""],
  ]);
  expect([...stored.keys()]).toEqual(["a", "sent"]);

  // The other storage has lost nothing since: what it lacks is gone.
  replayed.clear();
  // The first replay stored the time of the latest note, and no entry left is newer than that.
  await journal.replay((key, { text }) => replayed.set(key, text));
  expect([...replayed]).toEqual([]);
});
