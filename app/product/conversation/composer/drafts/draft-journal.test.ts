import { expect, test } from "vitest";
import { createDraftJournal, type DraftRecord } from "./draft-journal.ts";

const DAY = 24 * 60 * 60 * 1_000;
const draft = (text: string, editedAt = Date.now()): DraftRecord => ({ text, attachmentCount: 0, editedAt });

test("gives what was written last, and forgets in time what is no more", async () => {
  const stored = new Map<string, unknown>();
  const writes: unknown[] = [];
  const journal = createDraftJournal({
    read: async (key) => stored.get(key),
    async write(key, value) {
      writes.push(value);
      stored.set(key, value);
    },
    async remove(key) {
      stored.delete(key);
    },
    keys: async () => [...stored.keys()],
  });
  for (const text of ["H", "Ha", "Half"]) journal.note("a", draft(text));
  journal.note("sent", draft(""));
  await expect.poll(() => stored.size).toBe(2);
  // Not each letter by itself.
  expect(writes).toHaveLength(2);
  stored.set("old", draft("", Date.now() - 8 * DAY)).set("broken", { text: 1 });

  const replayed = new Map<string, string>();
  await journal.replay((key, { text }) => replayed.set(key, text));
  expect([...replayed]).toEqual([
    ["a", "Half"],
    ["sent", ""],
    ["old", ""],
  ]);
  expect([...stored.keys()]).toEqual(["a", "sent"]);
});
