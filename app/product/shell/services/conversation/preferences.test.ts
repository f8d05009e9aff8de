/*
 * Checks that the preferences a page sees stay right when reads and saves overlap. The bridge
 * parks each read and write until the test releases it by its index, so every test fixes the order
 * in which answers arrive. Changes show at once, before they are saved, and must then outlast
 * older answers or be taken back on refusal.
 */
import { expect, test, vi } from "vitest";
import { type ConversationPreferences, DEFAULT_PREFERENCES } from "#ipc/app.ts";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { createPreferencesStore } from "./preferences.ts";

/** A store over stored preferences whose reads and writes go on when the test says so. */
function open(stored: Partial<ConversationPreferences> = {}) {
  let preferences = { ...DEFAULT_PREFERENCES, ...stored };
  const reads: (() => void)[] = [];
  const writes: ((outcome: "saved" | "refused") => void)[] = [];
  const bridge = scriptedBridge({
    async "app.preferences.get"() {
      // Takes the value when the read begins, not when it is released, so a read can answer with
      // preferences that a save has since replaced.
      const read = preferences;
      await new Promise<void>((resolve) => reads.push(resolve));
      return read;
    },
    async "app.preferences.patch"(patch) {
      const outcome = await new Promise((resolve) => writes.push(resolve));
      // A refused write ends here and leaves the stored preferences as they were.
      if (outcome === "refused") fail("rejected", "Disk full.", "rejected");
      preferences = { ...preferences, ...(patch as Partial<ConversationPreferences>) };
      return preferences;
    },
  });
  return { reads, writes, store: createPreferencesStore({ bridge }) };
}

test("a change made before the first read answered survives that answer", async () => {
  const { store, reads, writes } = open({ showThinking: true, showDiffs: true });
  await vi.waitUntil(() => reads.length === 1);
  const saved = store.patchConversation({ showDiffs: false, defaultModeSetting: undefined as never });
  // Shown before any answer: defaults with only showDiffs replaced. The undefined entry in the
  // patch changes nothing.
  expect(store.conversation.value).toEqual({ ...DEFAULT_PREFERENCES, showDiffs: false });

  reads[0]!();
  await vi.waitUntil(() => store.ready.value);
  expect(store.conversation.value).toMatchObject({ showThinking: true, showDiffs: false });
  writes[0]!("saved");
  await saved;
  expect(store.conversation.value).toMatchObject({ showThinking: true, showDiffs: false });
});

test("a read that began before a change was saved does not undo it", async () => {
  const { store, reads, writes } = open();
  await vi.waitUntil(() => reads.length === 1);
  const saved = store.patchConversation({ showThinking: true });
  await vi.waitUntil(() => writes.length === 1);
  writes[0]!("saved");
  await saved;
  // This read still carries the preferences from before the save.
  reads[0]!();
  await vi.waitUntil(() => store.ready.value);
  expect(store.conversation.value.showThinking).toBe(true);
});

test("a change that could not be saved is taken back, and a later one stays", async () => {
  const { store, reads, writes } = open({ showThinking: true });
  await vi.waitUntil(() => reads.length === 1);
  reads[0]!();
  await vi.waitUntil(() => store.ready.value);
  const refused = store.patchConversation({ showThinking: false, showDiffs: false });
  const saved = store.patchConversation({ showDiffs: false });
  // Both writes are out together; the second does not wait for the first to be answered.
  await vi.waitUntil(() => writes.length === 2);
  writes[0]!("refused");
  // The promise resolves even though the save was refused.
  await refused;
  // showThinking returns to its stored true, but showDiffs stays false, because the second patch,
  // still pending, also set it.
  expect(store.conversation.value).toMatchObject({ showThinking: true, showDiffs: false });
  writes[1]!("saved");
  await saved;
  expect(store.conversation.value).toMatchObject({ showThinking: true, showDiffs: false });
});
