/*
 * Checks that the id of a request is kept in storage as long as the same request comes back, and
 * is given up once another request or a clear replaces it. A small in-memory storage takes the
 * place of localStorage, so that a test can look at the record itself or make writing fail.
 */
import { expect, test, vi } from "vitest";
import { idempotentCommandId } from "./idempotent-command-id.ts";

function storage(kept: Record<string, string> = {}) {
  return {
    kept,
    getItem: (key: string) => kept[key] ?? null,
    setItem: (key: string, text: string) => void Object.assign(kept, { [key]: text }),
    removeItem: (key: string) => void delete kept[key],
  };
}
const review = { projectId: "a", action: "run_now" };

test("a request keeps its id until it has succeeded, and shares it with no other", async () => {
  const store = storage({ key: "{broken" });
  const idOf = async (request: object) => (await idempotentCommandId("key", request, store)).id;
  const first = await idOf(review);
  expect(JSON.parse(store.kept["key"]!)).toEqual({ id: first, fingerprint: expect.stringMatching(/^[0-9a-f]{64}$/) });
  expect(await idOf(review)).toBe(first);
  const forced = await idempotentCommandId("key", { ...review, force: true }, store);
  const again = await idempotentCommandId("key", review, store);
  expect(new Set([first, forced.id, again.id]).size).toBe(3);
  // The record holds the id of again by now, so this clear has to leave it alone. Only the clear
  // of again empties the storage.
  forced.clear();
  expect(await idOf(review)).toBe(again.id);
  again.clear();
  expect(store.kept).toEqual({});
});

test("a full storage keeps nobody from pausing Tarn", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const full = () => {
    throw new Error("The quota is exceeded.");
  };
  const { id } = await idempotentCommandId("key", review, { ...storage(), setItem: full });
  expect(id).toMatch(/^[0-9a-f-]{36}$/);
});
