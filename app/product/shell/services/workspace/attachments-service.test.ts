/*
 * Tests how requests for the attachments of runs are gathered, reused, aborted and timed out, all
 * on fake timers. `open` puts the service on a scripted bridge that answers by itself and records
 * what it was asked. `openWaiting` goes one level deeper, to the loader, and leaves each call open
 * until the test answers it, which shows what happens while a call is under way. Advancing the
 * timers by 0 ms lets a gathered call go out.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { LocalRunAttachment } from "#ipc/artifacts.ts";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { createAttachmentsService } from "./attachments-service.ts";
import { createProducedAttachmentsLoader } from "./produced-attachments-loader.ts";

/**
 * The same words for an abort and for a timeout. They must match the error that
 * `withAttachmentTimeout` throws.
 */
const CANCELLED = "Attachment request cancelled or timed out";
/**
 * Puts the number into the last twelve digits of a UUID, so `id(1)` ends in 000000000001.
 */
const id = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, "0")}`;
const screenshot: LocalRunAttachment = {
  id: "shot",
  kind: "screenshot",
  url: "/api/artifacts/shot",
  contentType: "image/png",
  sizeBytes: 10,
  segment: null,
  durationMs: null,
  posterUrl: null,
  title: null,
  summary: null,
  checks: [],
  failed: false,
  error: null,
  narrated: false,
  captions: [],
  provider: null,
  model: null,
  costUsd: null,
  createdAt: "2026-01-01T00:00:00.000Z",
};

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

function open() {
  // Names only `id(1)`, whatever was asked, so each other run is one that the answer lacks.
  const bridge = scriptedBridge({ "runs.producedAttachments": () => ({ [id(1)]: [screenshot] }) });
  const service = createAttachmentsService(bridge);
  const asked = () => bridge.requests("runs.producedAttachments").map(({ runIds }) => runIds);
  return { bridge, service, asked, load: service.batch.load };
}

/** A loader whose calls end only when the test says so. */
function openWaiting() {
  const calls: { signal: AbortSignal; answer: (produced: Record<string, LocalRunAttachment[]>) => void }[] = [];
  // Stands for the service only by its identity: loaders made with the same object share their
  // notices of change, which a test below relies on.
  const service = {};
  const loader = createProducedAttachmentsLoader(service, (_runIds, signal) => {
    const { promise, resolve } = Promise.withResolvers<Record<string, LocalRunAttachment[]>>();
    calls.push({ signal, answer: resolve });
    return promise;
  });
  return { calls, service, loader };
}

test("sixty cards of one turn make three calls, and a run that the answer lacks produced nothing", async () => {
  const { load, asked } = open();
  const runs = Array.from({ length: 60 }, (_, n) => id(n + 1));
  const lists = await Promise.all(runs.map((run) => load(run)));
  // A call takes at most 25 runs, so 60 become 25, 25 and 10, in the order in which they were
  // asked for.
  expect(asked()).toEqual([runs.slice(0, 25), runs.slice(25, 50), runs.slice(50)]);
  expect(lists.map((list) => list.length)).toEqual([1, ...Array(59).fill(0)]);
});

test("an answer serves for two and a half seconds", async () => {
  const { load, asked, service } = open();
  // Both ask in the same turn for the same run, and share one call.
  await Promise.all([load(id(1)), load(id(1))]);
  await vi.advanceTimersByTimeAsync(2_499);
  expect(await load(id(1))).toEqual([screenshot]);
  expect(asked()).toHaveLength(1);
  // Asks anew although an answer is still kept, and does not prolong that one: a millisecond
  // later, at 2,500, `load` has to ask again.
  await service.runAttachments(id(1));
  expect(asked()).toHaveLength(2);
  await vi.advanceTimersByTimeAsync(1);
  await load(id(1));
  expect(asked()).toHaveLength(3);
});

test("a failed call fails all of its runs, and the next question asks again", async () => {
  const { bridge, load } = open();
  const answer = bridge.answers["runs.producedAttachments"]!;
  bridge.answers["runs.producedAttachments"] = () => fail("unavailable", "The controller restarts.");
  // The two runs share one call, so its error reaches both. `allSettled` waits for the second as
  // well.
  const outcomes = await Promise.allSettled([load(id(1)), load(id(2))]);
  expect(outcomes).toMatchObject(Array(2).fill({ reason: { message: "The controller restarts." } }));
  bridge.answers["runs.producedAttachments"] = answer;
  expect(await load(id(1))).toEqual([screenshot]);
});

test("a call is aborted once nobody waits for any of its runs", async () => {
  const { calls, loader } = openWaiting();
  const cards = [new AbortController(), new AbortController()];
  const loads = Promise.allSettled(cards.map(({ signal }, n) => loader.load(id(n), signal)));
  await vi.advanceTimersByTimeAsync(0);
  cards[0]!.abort();
  await vi.advanceTimersByTimeAsync(0);
  // One card has gone, but the other still waits for the same call.
  expect(calls[0]!.signal.aborted).toBe(false);
  cards[1]!.abort();
  expect(await loads).toMatchObject(Array(2).fill({ reason: { message: CANCELLED } }));
  expect(calls.map(({ signal }) => signal.aborted)).toEqual([true]);
});

test("a card that opens while the last one closes never joins the aborted call", async () => {
  // How many promise turns pass between the abort and the next load decides how far the closing
  // has come. Trying 0 to 19 turns covers the moments in between, where a new card could be given
  // the call that is about to end.
  for (let turns = 0; turns < 20; turns++) {
    const { calls, loader } = openWaiting();
    const closing = new AbortController();
    // The expectation is attached before the abort, so that the rejection never counts as
    // unhandled.
    const closed = expect(loader.load(id(1), closing.signal)).rejects.toThrow(CANCELLED);
    await vi.advanceTimersByTimeAsync(0);
    closing.abort();
    for (let turn = 0; turn < turns; turn++) await Promise.resolve();
    const opened = loader.load(id(1));
    await vi.advanceTimersByTimeAsync(0);
    // The last call is the one that the new card waits for. Had it joined the aborted one,
    // `opened` would reject.
    calls.at(-1)!.answer({ [id(1)]: [screenshot] });
    expect(await opened).toEqual([screenshot]);
    await closed;
  }
});

test("a call that never answers ends after fifteen seconds and leaves no timer", async () => {
  const { calls, loader } = openWaiting();
  const load = expect(loader.load(id(1))).rejects.toThrow(CANCELLED);
  // One millisecond short of the limit the call is still alive; the next step reaches 15,000.
  await vi.advanceTimersByTimeAsync(14_999);
  expect(calls[0]!.signal.aborted).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  await load;
  expect(calls[0]!.signal.aborted).toBe(true);
  expect(vi.getTimerCount()).toBe(0);
});

test("a change drops a settled answer, leaves a call under way, and reaches every card of the service", async () => {
  const { calls, service, loader } = openWaiting();
  const changed = vi.fn();
  const stop = loader.onChange(changed);
  // A second loader for the same service, with calls of its own. Its notice must reach the
  // listener and the kept answers of the first.
  const { notifyChanged } = createProducedAttachmentsLoader(service, async () => ({}));
  const loads = [loader.load(id(1))];
  await vi.advanceTimersByTimeAsync(0);
  notifyChanged(id(1));
  // The call is not settled yet, so this load joins it despite the change, and there is still one
  // call.
  loads.push(loader.load(id(1)));
  await vi.advanceTimersByTimeAsync(0);
  expect(calls).toHaveLength(1);
  calls[0]!.answer({});
  await Promise.all(loads);
  // The answer has settled by now and would serve a while longer. The change drops it, so the next
  // load makes a second call.
  notifyChanged(id(1));
  // Nobody answers this call, and the `catch` keeps a later rejection from counting as unhandled.
  void loader.load(id(1)).catch(() => {});
  await vi.advanceTimersByTimeAsync(0);
  expect(calls).toHaveLength(2);
  stop();
  notifyChanged(id(1));
  // Three notices were given, but the last came after `stop`.
  expect(changed.mock.calls).toEqual([[id(1)], [id(1)]]);
});

test("a thread's page names its cursor only when there is one, and a prompt's file tells its size", async () => {
  const { bridge, service } = open();
  bridge.answers["runs.threadAttachments"] = () => ({ groups: [], totalCount: 0, nextCursor: null });
  const file = { filename: "a.txt", mediaType: "text/plain", url: "data:text/plain;base64,SGVsbG8h" };
  bridge.answers["runs.attachment"] = () => file;
  await service.threadAttachments({ threadId: id(1), limit: 20, cursor: null });
  await service.threadAttachments({ threadId: id(1), limit: 20, cursor: "next" });
  // Strict equality tells a missing key from one that is undefined, so with a null cursor the key
  // has to be left out altogether.
  expect(bridge.requests("runs.threadAttachments")).toStrictEqual([
    { threadId: id(1), limit: 20 },
    { threadId: id(1), limit: 20, cursor: "next" },
  ]);
  // Base64 carries three bytes in four characters, so the eight in the file's address make 6.
  expect(await service.promptAttachment(id(1), id(2))).toEqual({ ...file, byteSize: 6 });
});
