/*
 * Follows two changes through the queue and an in-memory store: they are added, one is removed
 * while the other still waits for its picture, and new queues read what is left. A new queue
 * shares nothing but the store with the first, so it sees what a freshly loaded window would.
 */
import { expect, test } from "vitest";
import { ChangeQueue } from "./change-queue.ts";
import type { QueuedChange } from "./queued-changes.ts";

const page = { url: "", navigationRedacted: false, title: "", scroll: { x: 0, y: 0 } };
const rect = { x: 0, y: 0, w: 9, h: 9 };
const names = { uid: "1", tag: "p", id: "", text: "", readableText: "", selector: "p" };
const primary = {
  page: { ...page, viewport: { width: 9, height: 9, devicePixelRatio: 1 } },
  element: { ...names, classList: [], attributes: {}, rect, ancestors: [] },
  ...{ outerHtml: "", nearbyHtml: "", liveState: {}, source: null, sourceStack: [] },
};

test("what was queued comes back with its picture, in its thread alone, until it is sent", async () => {
  const stored = new Map<string, unknown>();
  const storage = {
    // The clone cuts the tie to the queue's own objects, and it throws on a promise, so a change
    // stored with its pending screenshot would fail here.
    write: async (key: string, value: unknown) => void stored.set(key, structuredClone(value)),
    remove: async (key: string) => void stored.delete(key),
    entries: async () => Array.from(stored),
  };
  // The test decides when this picture arrives, which lets it act between the two writes of `add`.
  const picture = Promise.withResolvers<File | null>();
  const change = (id: string, capturedAt: number, screenshot: QueuedChange["screenshot"]): QueuedChange => ({
    ...{ id, capturedAt, screenshot, prompt: `Change ${id}`, label: "" },
    ...{ selection: { primary, others: [], region: null }, issues: { console: [], network: [] } },
  });
  const read = async (threadId = "t") => {
    const queue = new ChangeQueue(threadId, storage);
    await queue.read();
    return queue;
  };
  const idsOf = ({ changes }: ChangeQueue) => changes.value.map(({ id }) => id);

  const queue = new ChangeQueue("t", storage);
  const added = queue.add(change("b", 2, picture.promise), change("a", 1, Promise.resolve(null)));
  await expect.poll(() => stored.size).toBe(2);
  // "b" was added first, but reading sorts by `capturedAt`.
  expect(idsOf(await read())).toEqual(["a", "b"]);
  // Its picture comes too late to bring it back.
  await queue.remove(["a"]);
  picture.resolve(new File(["x"], "preview.png", { type: "image/png" }));
  await added;
  const again = await read();
  expect(idsOf(again)).toEqual(["b"]);
  expect(await again.changes.value[0]!.screenshot).toMatchObject({ type: "image/png", size: 1 });
  expect(idsOf(await read("other"))).toEqual([]);
});
