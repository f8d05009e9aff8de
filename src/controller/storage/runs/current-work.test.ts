/*
 * Follows waiting prompts into a running turn and, where the model never got them, back to the
 * queue. Each test steers prompts at a run that is at work, then asks for the head of the lane,
 * claims it or ends the run. Claiming turns the prompt's own row into a done child of the working
 * run; restoring undoes this for prompts without a stored prompt.injected event that carries their
 * id.
 */
import { randomUUID } from "node:crypto";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { busyThread, stagedFile } from "#test/runs.ts";
import type { Run } from "./run.ts";

// Only Date is faked, so timestamps stand still within a test while real timers keep working for
// the asynchronous setup.
beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"] }));
afterEach(() => vi.useRealTimers());

test("a working run takes the prompts of its lane in their order, each once", async () => {
  const { runs, working, submit, steer } = await busyThread();
  const other = submit({ prompt: "Other" });
  const first = steer("First");
  const second = steer("Second");
  expect(runs.currentWorkHead(working.id, false)).toEqual({ runId: first.id, prompt: "First", hasAttachments: false });
  expect(runs.claimCurrentWork(working.id, second.id, false)).toBe(false);
  expect(runs.claimCurrentWork(working.id, first.id, false)).toBe(true);
  expect(runs.claimCurrentWork(working.id, first.id, false)).toBe(false);
  expect(runs.get(first.id)).toMatchObject({ status: "done", parentRunId: working.id });

  const { holdToken } = runs.holdQueuedPrompt(second.id);
  // Submitted before Second, this prompt goes to the front of the lane, so the hold on Second does
  // not block it.
  runs.moveQueuedPrompt(other.id, "current_work");
  expect(runs.currentWorkHead(working.id, false)?.runId).toBe(other.id);
  runs.claimCurrentWork(working.id, other.id, false);
  steer("Third");
  expect(runs.currentWorkHead(working.id, false)).toBeNull();
  runs.releaseQueuedPrompt(second.id, holdToken);
  // With Second free again, only the end of the run can explain the missing head.
  runs.transition(working.id, "done");
  expect(runs.currentWorkHead(working.id, false)).toBeNull();
});

// The last column gives the outcome with image support first, then without.
test.each([
  ["words", {}, [], [true, true]],
  ["blanks", { prompt: " \n" }, [], [false, false]],
  ["a picture", {}, ["image/png"], [true, false]],
  ["a drawing", {}, ["image/svg+xml"], [false, false]],
  ["a picture and a document", {}, ["image/png", "application/pdf"], [false, false]],
  ["a goal", { prompt: "/goal ship it" }, [], [false, false]],
  ["a test of everything", { prompt: "/deep-test" }, [], [false, false]],
  ["a live preview", { previewContext: { clientId: randomUUID() } }, [], [true, true]],
  ["leave to open one", { previewContext: { clientId: randomUUID(), openOnCommand: true } }, [], [false, false]],
])("a run that takes images, and one that does not, takes a prompt with %s", async (_name, intent, types, taken) => {
  const { runs, working, steer } = await busyThread();
  const { id } = steer(
    "Look",
    intent,
    types.map((type, ordinal) => ({ ...stagedFile(type), ordinal })),
  );
  expect([true, false].map((images) => runs.currentWorkHead(working.id, images)?.runId === id)).toEqual(taken);
});

test("a command that waits for its own turn keeps no guidance from the working run", async () => {
  const { runs, working, steer } = await busyThread();
  steer("/goal Ship it");
  // The command stays queued but is left out of the lane before the head is chosen, so this prompt
  // comes first.
  const { id } = steer("Stop, wrong folder");
  expect(runs.claimCurrentWork(working.id, id, false)).toBe(true);
});

test("a prompt that the ended run's model never saw waits again in its old place", async () => {
  const { sqlite, runs, threadId, working, steer } = await busyThread();
  const [seen, seenLate, unseen] = [steer("Seen"), steer("Seen late"), steer("Unseen")];
  for (const { id } of [seen, seenLate, unseen]) runs.claimCurrentWork(working.id, id, false);
  const store = (seq: number, { id }: Run) => {
    const event: TarnEvent = { kind: "prompt.injected", data: { runId: id, text: "", ts: 0 } };
    sqlite
      .prepare("INSERT INTO run_events (run_id, seq, event_json, ts) VALUES (?, ?, ?, ?)")
      .run(working.id, seq, JSON.stringify(event), Date.now());
  };
  store(1, seen);
  // Delivery is first sought in a narrow window, here events 1 to 501, which misses this one. The
  // full search of the run's events that follows still finds it, so the prompt stays done.
  store(10_000, seenLate);
  steer("Later");
  const requeued = vi.fn();
  runs.onRequeued = requeued;

  expect(runs.restoreStrandedPrompts()).toEqual([]);
  runs.transition(working.id, "error", "Crashed.");
  expect(runs.restoreStrandedPrompts()).toEqual([threadId]);
  expect(requeued.mock.calls).toEqual([[unseen.id]]);
  for (const { id } of [seen, seenLate]) {
    expect(runs.get(id)).toMatchObject({ status: "done", parentRunId: working.id });
  }
  expect(runs.get(unseen.id)).toEqual(unseen);
  expect(runs.restoreUndeliveredPrompts(working.id)).toEqual([]);
});
