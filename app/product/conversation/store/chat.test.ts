/*
 * Checks how the chat store folds events into transcripts and which ended runs it keeps. Each test
 * gets a store on a fresh Pinia and a faked clock, so events stay pending until the test advances
 * the time.
 */
import { createPinia } from "pinia";
import { beforeEach, expect, test, vi } from "vitest";
import { watch } from "vue";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { INITIAL_STATE } from "#shared/events/transcript-state.ts";
import { type ChatStore, useChatStore } from "./chat.ts";

let chat: ChatStore;
beforeEach(() => {
  vi.useFakeTimers();
  chat = useChatStore(createPinia());
  return () => vi.useRealTimers();
});

const text = (words: string): TarnEvent => ({ kind: "message.part", data: { type: "text", partId: "a", text: words } });
const more = (delta: string): TarnEvent => ({ kind: "message.part.delta", data: { partId: "a", delta } });
const textOf = (runId: string) => chat.runs.get(runId)?.parts.map((part) => "text" in part && part.text);

test("a burst of events is folded at once and shows as one change", () => {
  let changes = 0;
  // A sync watcher runs on every write, so the count shows how often the map entry was really
  // replaced.
  watch(
    () => chat.runs.get("run"),
    () => void changes++,
    { flush: "sync" },
  );
  chat.apply("run", text(""), 1);
  // The first write is the empty transcript that apply puts in place at once; the event itself
  // still waits for the flush.
  expect([chat.runs.get("run"), changes]).toEqual([INITIAL_STATE, 1]);
  for (let seq = 2; seq <= 200; seq++) chat.apply("run", more("."), seq);
  // The position moves as events are applied, before they are folded.
  expect(chat.lastSeq.get("run")).toBe(200);
  vi.runAllTimers();
  // Numbers 2 to 200 are 199 deltas, and one flush folds them all: the second change.
  expect([textOf("run"), changes]).toEqual([[".".repeat(199)], 2]);

  chat.apply("run", { kind: "status", data: { label: "permission approved" } });
  vi.runAllTimers();
  expect(chat.runs.get("run")?.statusLabel).toBe("permission approved");
  expect(chat.lastSeq.get("run")).toBe(200);
});

test("the first words do not wait behind a status that was just shown, and later ones come together", () => {
  chat.apply("run", text(""));
  vi.advanceTimersByTime(16);
  const shownAfter = (delta: string, ms: number) => {
    chat.apply("run", more(delta));
    vi.advanceTimersByTime(ms);
    return textOf("run");
  };
  // A word is due 16 ms after the last flush that held words. None has yet, so "Flannel" shows at
  // once, and ", I" must then wait for its 16 ms.
  expect(shownAfter("Flannel", 1)).toEqual(["Flannel"]);
  expect(shownAfter(", I", 1)).toEqual(["Flannel"]);
  expect(shownAfter(" think.", 16)).toEqual(["Flannel, I think."]);
});

test("a whole transcript takes the place of what still waits", () => {
  chat.apply("run", text("Half"), 7);
  chat.hydrate("run", INITIAL_STATE);
  vi.runAllTimers();
  // The same object comes back, so no fold ran over it: the waiting "Half" was dropped. The
  // position falls from 7 to the default 0.
  expect(chat.runs.get("run")).toBe(INITIAL_STATE);
  expect(chat.lastSeq.get("run")).toBe(0);
});

test("the ended runs of the three threads shown last are kept", () => {
  const show = (threadId: string, ...runIds: string[]) => {
    for (const runId of runIds.filter((id) => !chat.runs.has(id))) {
      chat.hydrate(runId, INITIAL_STATE);
      chat.markHydratedTerminal(runId);
    }
    chat.retainThread(threadId, [...runIds, `${threadId} live`]);
  };
  // Live runs are never marked as ended, so retaining a thread does not record them and dropping
  // it cannot forget them.
  for (const thread of ["one", "two", "three"]) chat.ensure(`${thread} live`);
  show("one", "1", "shared");
  show("two", "2");
  show("three", "3");
  show("one", "1", "shared");
  show("four", "4", "shared");
  // Showing "one" again leaves "two" as the oldest, so "four" pushes out run 2. Later "five" and
  // "six" push out "three" and "one", but "shared" stays because "four" holds it too.
  expect([...chat.runs.keys()].sort()).toEqual(["1", "3", "4", "one live", "shared", "three live", "two live"]);
  show("five", "5");
  show("six", "6");
  expect([...chat.runs.keys()].filter((id) => !id.includes("live")).sort()).toEqual(["4", "5", "6", "shared"]);
  expect(["shared", "1", "one live"].map(chat.hasHydratedTerminal)).toEqual([true, false, false]);
});

test("a thread that stays on screen was shown last, however many others come and go beside it", () => {
  let isOnScreen = true;
  const show = (id: string, isShown?: () => boolean) => {
    chat.hydrate(id, INITIAL_STATE);
    chat.markHydratedTerminal(id);
    chat.retainThread(id, [id], isShown);
  };
  show("left", () => isOnScreen);
  for (const id of ["1", "2", "3"]) show(id);
  // A thread on screen is moved behind those that are not, so 1 is dropped in place of "left".
  expect([...chat.runs.keys()]).toEqual(["left", "2", "3"]);
  isOnScreen = false;
  show("4");
  // "left" keeps the place it last had, between 2 and 3, so 2 goes first and "left" follows with
  // the next thread.
  expect([...chat.runs.keys()]).toEqual(["left", "3", "4"]);
  show("5");
  show("6");
  expect([...chat.runs.keys()]).toEqual(["4", "5", "6"]);
});
