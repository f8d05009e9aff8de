/*
 * Runs the thread stream with the real live stream and chat store against a scripted bridge, under
 * fake timers. Feed items are sent by hand, settle lets them arrive, and the checks look at the
 * cursors asked for, the streams opened or what the store shows. An open item has to precede a
 * run's events, as it decides whether they go straight into the store or are gathered as a
 * rereading.
 */
import { createPinia } from "pinia";
import { beforeEach, expect, test, vi } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { streamedText } from "#test/recorded-runs.ts";
import { type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";
import { openLiveStream } from "../../shell/base/connection/live-stream.ts";
import type { ThreadFeedItem } from "../../shell/services/conversation/conversation-client.ts";
import { type ChatStore, useChatStore } from "../store/chat.ts";
import { createThreadStream, type ThreadStream } from "./thread-stream.ts";

const threadId = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
const run = "00000000-0000-4000-8000-000000000001";
const other = "00000000-0000-4000-8000-000000000002";

let bridge: ScriptedBridge;
let chat: ChatStore;
let stream: ThreadStream;
const onDone = vi.fn();

beforeEach(async () => {
  vi.useFakeTimers();
  bridge = scriptedBridge();
  chat = useChatStore(createPinia());
  stream = createThreadStream({
    chat,
    // The second run has no stored event in these tests, so its position stays 0 and it never gets
    // a cursor.
    runIds: () => [run, other],
    feed: {
      async *stream(cursors, signal) {
        const spec = { kind: "thread" as const, threadId, cursors: [...cursors] };
        for await (const item of openLiveStream(bridge, spec, signal))
          yield { ...item, generation: 0 } as ThreadFeedItem;
      },
    },
    onDone,
  });
  stream.connect();
  await settle();
  // Vitest runs the returned function after each test.
  return () => {
    stream.disconnect();
    vi.useRealTimers();
  };
});

/**
 * Advances the fake clock and lets pending promises run, without which no item would reach the
 * store.
 */
const settle = (ms = 20) => vi.advanceTimersByTimeAsync(ms);
/**
 * The payload is spread last, so a test can name another run in it.
 */
const item = (payload: object) => bridge.stream("thread").item({ runId: run, ...payload });
const openFrom = (fromSeq: number) => item({ type: "open", fromSeq });
const play = (events: TarnEvent[], from = 1) =>
  events.forEach((event, index) => void item({ type: "event", seq: from + index, event }));
const cursors = () => (bridge.stream("thread").spec as { cursors: unknown }).cursors;
/**
 * A part without text yields false, so an exact match also shows that no other part is there.
 */
const answer = () => chat.runs.get(run)?.parts.map((part) => "text" in part && part.text);

const words = streamedText("a", "One two three");
const output = (chunk: string): TarnEvent => ({ kind: "tool.output", data: { id: "1", stream: "stdout", chunk } });
const call: TarnEvent = { kind: "tool.call", data: { id: "1", name: "Bash", args: {}, startedAt: 0 } };

test("a stream that breaks goes on after the last stored event, however far ahead live output was numbered", async () => {
  openFrom(0);
  play([call, ...words.slice(0, 2)]);
  // Both chunks bear the same far number. Tool output is transient, so takeEvent drops the number
  // and the stored position stays at 3, the last of the three events played before.
  for (const chunk of ["a", "b"]) item({ type: "event", seq: 900, event: output(chunk) });
  item({ type: "event", seq: null, event: output("c") });
  await settle();
  expect(chat.runs.get(run)?.tools.get("1")?.partialOutput?.stdout).toBe("abc");

  bridge.stream("thread").fail("transient");
  // The stream is opened again after a delay: not yet at 499 ms, but by 520 ms.
  await settle(499);
  expect(bridge.streams).toHaveLength(1);
  await settle(21);
  expect(cursors()).toEqual([{ runId: run, fromSeq: 3 }]);
  openFrom(3);
  play(words.slice(2), 4);
  item({ type: "done" });
  await settle();
  expect(answer()).toEqual(["One two three"]);
  expect(chat.hasHydratedTerminal(run)).toBe(true);
  expect(onDone).toHaveBeenCalledWith(run);
  stream.disconnect();
  stream.connect();
  await settle();
  // A run that is done counts as hydrated to its end, so connecting again asks nothing for it.
  expect(cursors()).toEqual([]);
});

test("a run that is read again shows as it was until the new reading has caught up, and no text comes twice", async () => {
  openFrom(0);
  play(words);
  await settle();
  // Applied without a number, this status exists only in the window and is in no event that is
  // read again.
  chat.apply(run, { kind: "status", data: { label: "permission approved" } });
  await settle();

  stream.restreamRun(run);
  await settle();
  // restreamRun marks the run as ahead, which leaves it without a cursor, so it comes from its
  // beginning.
  expect(cursors()).toEqual([]);
  openFrom(0);
  // One event short of the stored position, the reading is still held back and the store keeps its
  // old state.
  play(words.slice(0, -1));
  await settle();
  expect([answer(), chat.runs.get(run)?.statusLabel]).toEqual([["One two three"], "permission approved"]);
  // This event reaches the stored position: the gathered events replace the transcript, and the
  // window's own status goes with it. The call after it is applied directly.
  play(words.slice(-1), words.length);
  play([call], words.length + 1);
  await settle();
  expect([answer(), chat.runs.get(run)?.statusLabel]).toEqual([["One two three"], null]);
  expect(chat.lastSeq.get(run)).toBe(words.length + 1);
});

test("an answered question does not come back while the run is read again", async () => {
  const answered: TarnEvent = { kind: "question.answered", data: { token: "q", answer: "Red" } };
  const asked: TarnEvent[] = [call, { kind: "question.ask", data: { token: "q", prompt: "Which?" } }];
  const waits = () => chat.runs.get(run)?.pendingQuestion != null;
  openFrom(0);
  play(asked);
  await settle();
  expect(waits()).toBe(true);
  chat.apply(run, answered);
  stream.restreamRun(run);
  await settle(0);
  openFrom(0);
  // The second event reaches the stored position 2, but the question it leaves open has been
  // answered here, so the rereading goes on until event 3 brings the answer.
  play(asked);
  await settle();
  expect(waits()).toBe(false);
  play([answered], 3);
  await settle(0);
  expect([waits(), chat.lastSeq.get(run), chat.isAhead(run)]).toEqual([false, 3, false]);
  expect(chat.runs.get(run)?.parts).toMatchObject([{ prompt: "Which?", answer: "Red" }]);
});

test("what the window shows ahead of a run is held against the run by whoever follows it next", async () => {
  const ask: TarnEvent = { kind: "permission.ask", data: { token: "p", toolName: "Bash", reason: "It deletes files" } };
  const reopen = async () => {
    stream.disconnect();
    stream.connect();
    await settle();
    return cursors();
  };
  openFrom(0);
  play([call, ask]);
  await settle();
  chat.apply(run, { kind: "status", data: { label: "permission approved" } });
  chat.setAhead(run, true);
  await settle();
  expect(chat.runs.get(run)?.pendingPermission).toBeNull();

  // The ahead mark lives in the store and outlasts the disconnect, so the run is read from its
  // beginning although 2 is stored.
  expect(await reopen()).toEqual([]);
  openFrom(0);
  play([call, ask]);
  await settle();
  // The run itself never recorded an approval, so the finished rereading brings the request back
  // and clears the mark. The next opening can use cursor 2 again.
  expect(chat.runs.get(run)?.pendingPermission).toMatchObject({ token: "p" });
  expect(await reopen()).toEqual([{ runId: run, fromSeq: 2 }]);
});

test("a page that was closed has nothing read again", async () => {
  stream.disconnect();
  const opened = bridge.streams.length;
  stream.restreamRun(run);
  await settle();
  expect(bridge.streams).toHaveLength(opened);
});

test("a reading that breaks before it has caught up begins anew", async () => {
  openFrom(0);
  play(words);
  await settle();
  stream.restreamRun(run);
  await settle();
  openFrom(0);
  play(words.slice(0, 2));
  bridge.stream("thread").fail("transient");
  await settle(600);
  // An unfinished rereading gives no cursor. The open item then starts an empty list, or the first
  // two events would be gathered twice.
  expect(cursors()).toEqual([]);
  openFrom(0);
  play(words);
  item({ type: "done" });
  await settle();
  expect(answer()).toEqual(["One two three"]);
});

test("what the source takes back is forgotten; a run that fails to be read leaves the others alone", async () => {
  openFrom(0);
  play(words);
  await settle();
  item({ type: "reset", reason: "resync" });
  await settle();
  expect(chat.runs.has(run)).toBe(false);
  item({ type: "failed", message: "Unreadable." });
  item({ type: "open", runId: other, fromSeq: 0 });
  await settle();
  // Only the failed run is no longer followed, while the other was opened on the same stream.
  expect([run, other].map(stream.follows)).toEqual([false, true]);
});

test("a failure that does not pass is told, and ends the reading until it is asked for again", async () => {
  bridge.stream("thread").fail("not-found", "Thread not found.");
  // Even a minute brings no second attempt, unlike after a transient failure.
  await settle(60_000);
  expect(bridge.streams).toHaveLength(1);
  expect(stream.failure.value).toMatchObject({ message: "Thread not found." });
  stream.connect();
  await settle();
  expect(bridge.streams).toHaveLength(2);
});
