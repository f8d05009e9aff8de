/*
 * Checks what a thread's header says, when the word of the thread list still holds, and what a
 * screen reader gets to hear. The first two are plain functions, tested with tables that change a
 * few facts of a quiet default. The last is a watcher, tested as one run of changes in which each
 * step builds on the state and the time left by the one before.
 */
import { expect, test } from "vitest";
import { nextTick, ref, shallowRef } from "vue";
import { INITIAL_STATE, type TranscriptState } from "#shared/events/transcript-state.ts";
import { deriveBoardStateDetails } from "#shared/product/board-state/board-state.ts";
import { derived } from "#shared/product/board-state/derived.ts";
import type { ThreadBoardState } from "#shared/product/thread-vocabulary.ts";
import { type HeaderFacts, headerStatus } from "./header-status.ts";
import { useRunAnnouncements } from "./run-announcements.ts";
import { stillHolds } from "./thread-board-view.ts";

/**
 * A finished run with nothing else going on, for which the header stays empty. Each case overrides
 * just the facts that it is about.
 */
const calm: HeaderFacts = {
  runStatus: "done",
  board: null,
  cancelling: false,
  waitingOnAgents: 0,
  finishing: false,
  leadReadsNow: false,
  working: false,
  responseAttentionNeed: null,
  queued: false,
};

// The cases fix which fact wins when several hold: cancelling over a question, a question over
// work, work over a need for attention. Waiting for agents gives way once the run is finishing. In
// the last row the board decides although a run is queued. An undefined label stands for no status
// at all.
test.each<[Partial<HeaderFacts>, string | undefined]>([
  [{}, undefined],
  [{ cancelling: true, runStatus: "awaiting-question" }, "Cancelling"],
  [{ runStatus: "awaiting-question", working: true }, "Needs answer"],
  [{ runStatus: "streaming", waitingOnAgents: 2 }, "Waiting on agents"],
  [{ runStatus: "streaming", waitingOnAgents: 2, finishing: true }, "Working"],
  [{ working: true, responseAttentionNeed: "reply" }, "Working"],
  [{ responseAttentionNeed: "review" }, "Needs review"],
  [{ runStatus: "error" }, "Stuck"],
  [{ responseAttentionNeed: "reply", board: derived("working", "") }, "Working"],
  [{ queued: true, board: deriveBoardStateDetails({ latestStatus: "done" }) }, "Conversation"],
])("the header of %j reads %s", (facts, label) => {
  expect(headerStatus({ ...calm, ...facts })?.label).toBe(label);
});

test("who is in the thread is not told to open it", () => {
  expect(headerStatus({ ...calm, runStatus: "awaiting-question" })?.nextStep).toBe("Answer the question.");
});

// By default the live side agrees with the list, so each row shows what a single difference does.
// Changes speak against "conversation" alone, as "committed-no-pr" holds in spite of them. The
// fourth value marks a thread whose work goes on after its run has ended.
test.each<[ThreadBoardState, Partial<Parameters<typeof stillHolds>[1]>, holds: boolean, isFinishing?: boolean]>([
  ["conversation", { hasChanges: false }, true],
  ["conversation", { hasChanges: true }, false],
  ["committed-no-pr", { hasChanges: true }, true],
  ["conversation", { latestRunId: "newer" }, false],
  ["conversation", { isWorking: true }, false],
  ["working", { isWorking: false }, false],
  ["waiting-on-you", {}, false],
  // What follows the answer works.
  ["working", { isWorking: false }, true, true],
])("that the list says %s of a thread with %j holds: %s", (state, live, holds, isFinishing = false) => {
  // Without a need for a response, "waiting-on-you" cannot hold, which is what its row expects.
  const view = {
    ...derived(state, ""),
    latestRunId: "r",
    responseAttentionNeed: null,
    responseAttentionRunId: null,
    prUrl: null,
    goesOn: null,
    isFinishing,
  };
  expect(stillHolds(view, { latestRunId: "r", isWorking: false, hasChanges: false, ...live })).toBe(holds);
});

test("says how many agents are waited for, and what wakes the lead", () => {
  const waiting = { ...calm, runStatus: "streaming", waitingOnAgents: 2, leadReadsNow: true } as const;
  expect(headerStatus(waiting)?.reason).toBe(
    "The answer is written. 2 background agents are still working; the lead picks up again when one reports or when you send a message.",
  );
});

// Each change moves the clock by one second, far below the ten that must lie between two ordinary
// steps, so whatever is heard after the first step has to be urgent.
test("a screen reader hears the end at once, but not every step on the way", async () => {
  let now = 0;
  const state = shallowRef<TranscriptState | null>(null);
  // Preparing stays true throughout, but it has no effect once there is a state.
  const { polite, assertive } = useRunAnnouncements(state, { preparing: ref(true), now: () => now });
  expect(polite.value).toBe("Preparing your thread…");
  // Puts a new object in place, since a shallowRef does not notice changes within, and waits a
  // tick for the watcher to run.
  const become = async (change: Partial<TranscriptState>) => {
    now += 1_000;
    state.value = { ...(state.value ?? INITIAL_STATE), ...change };
    await nextTick();
    return polite.value;
  };
  expect(await become({ sessionId: "s", status: "streaming", statusLabel: "reading" })).toBe("Working. reading");
  // One second after "reading" the new step is held back, and the former text stays.
  expect(await become({ statusLabel: "writing" })).toBe("Working. reading");
  // The polite text gives way to the assertive one, which carries the question without its marks.
  expect(await become({ pendingQuestion: { token: "q", prompt: "**Which** one?" } })).toBe("");
  expect(assertive.value).toBe("Tarn is waiting for your answer. Which one?");
  expect(await become({ pendingQuestion: null, status: "done" })).toBe("Run finished.");
  expect(assertive.value).toBe("");
  // The step comes too soon to be spoken, but "Run finished." is over and must not stay, so the
  // text is emptied.
  expect(await become({ status: "streaming" })).toBe("");
  const stopped = { code: "CANCELLED", message: "Stopped." };
  // The status is "error", yet the code makes it a cancelled run and not a failed one.
  expect(await become({ status: "error", error: stopped })).toBe("Run cancelled.");
});
