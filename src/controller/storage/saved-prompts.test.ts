/*
 * Exercises the saved prompts against a temporary database: what is trimmed or refused, what
 * decides the order of the list, and where the limit lies.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import { temporaryDatabase } from "#test/database.ts";
import { SavedPrompts } from "./saved-prompts.ts";

test("a saved prompt keeps its place when it changes", async () => {
  // Only Date is faked, so the stored times are known while real timers go on working.
  vi.useFakeTimers({ toFake: ["Date"], now: 0 });
  const prompts = new SavedPrompts(await temporaryDatabase());
  const first = prompts.create({ name: "  Review ", prompt: " Look at it.\n" });
  // The name loses its outer blanks, but the prompt keeps its own, line break included.
  expect(first).toMatchObject({ name: "Review", prompt: " Look at it.\n" });
  // With a later creation time the order does not fall to the random ids.
  vi.setSystemTime(1_000);
  const second = prompts.create({ name: "Ship", prompt: "Ship it." });

  const updatedAt = new Date(1_000).toISOString();
  expect(prompts.update(first.id, { name: "Look" })).toEqual({ ...first, name: "Look", updatedAt });
  // The changed prompt stays behind the second one, because the list goes by creation and not by
  // the last change.
  expect(prompts.list()).toEqual([second, { ...first, name: "Look", updatedAt }]);
  expect([prompts.remove(second.id), prompts.remove(second.id)]).toEqual([true, false]);
  expect(() => prompts.update(second.id, { name: "Ship" })).toThrow("Saved prompt not found.");
  expect(() => prompts.get(second.id)).toThrow("Saved prompt not found.");
});

// The last column is only a part of the message, which is enough to show which field or rule
// refused the input.
test.each<[string, object, string]>([
  ["a name of blanks", { name: "  ", prompt: "Go" }, "name: "],
  ["a long name", { name: "n".repeat(161), prompt: "Go" }, "name: "],
  ["a prompt of blanks", { name: "Go", prompt: " \n" }, "The prompt is empty."],
  ["a long prompt", { name: "Go", prompt: "p".repeat(32_001) }, "prompt: "],
  ["another field", { name: "Go", prompt: "Go", id: randomUUID() }, "id"],
])("%s is refused", async (_name, input, message) => {
  const prompts = new SavedPrompts(await temporaryDatabase());
  expect(() => prompts.create(input)).toThrow(message);
  // Input of exactly 160 and 32000 characters is accepted. As the refused one stored nothing, this
  // is the only row to the end.
  const { id } = prompts.create({ name: "n".repeat(160), prompt: "p".repeat(32_000) });
  expect(() => prompts.update(id, input)).toThrow(message);
  expect(prompts.list()).toHaveLength(1);
});

test("the 501st saved prompt has to wait for one to go", async () => {
  const database = await temporaryDatabase();
  const prompts = new SavedPrompts(database);
  const one = { name: "Go", prompt: "Go" };
  // A single transaction spares a commit for each of the 500 inserts.
  database.transaction(() => {
    for (let count = 0; count < 500; count++) prompts.create(one);
  });
  expect(() => prompts.create(one)).toThrow("You can keep up to 500 saved prompts.");
  prompts.remove(prompts.list()[0]!.id);
  prompts.create(one);
  expect(prompts.list()).toHaveLength(500);
});
