/*
 * Tests how sub-agents are gathered from a run's events, and when the run counts as waiting for
 * them. Events are projected into a transcript state, from which the workers are built, so the
 * tests cover the path from event to worker and not hand-made state.
 */
import { expect, test } from "vitest";
import { project } from "#shared/events/reducer.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { streamedText } from "#test/recorded-runs.ts";
import { awaitedBackgroundWorkers, backgroundWaitNotice } from "./background-wait.ts";
import { call, ended, task, worker, workersOf } from "./fixtures/worker-events.ts";
import { buildThreadWorkers } from "./thread-workers.ts";

test("a call with workstreams shows them until its workers tell of themselves", () => {
  // The second and third workstreams have no description and get the general name, while all three
  // take their mode from the call.
  const events = [task("t", { mode: "explore", workstreams: [{ description: "Carts" }, { model: "small" }, {}] })];
  expect(workersOf(events).map(({ id, description, phase, mode }) => [id, description, phase, mode])).toEqual([
    ["t:ws-1", "Carts", "queued", "explore"],
    ["t:ws-2", "Sub-agent", "queued", "explore"],
    ["t:ws-3", "Sub-agent", "queued", "explore"],
  ]);
  // One worker that reports itself replaces all three placeholders, not just the one with its
  // description.
  const told = workersOf([...events, worker("w", { parentCallId: "t", description: "Carts" })]);
  expect(told.map(({ id, groupId }) => [id, groupId])).toEqual([["w", "t"]]);
});

test("what still worked when its run ended was stopped, and takes no controls", () => {
  const events = [task("a"), worker("a"), task("b"), ended("b"), task("c"), ended("c", null, false)];
  // Only "a" was still working, so the end of the run cancels it; "b" and "c" keep the outcome of
  // their own results.
  const workers = workersOf(events, true);
  expect(workers.map(({ phase, canCancel }) => [phase, canCancel])).toEqual([
    ["cancelled", false],
    ["done", false],
    ["error", false],
  ]);
  expect([workers[1]!.report, workers[1]!.endedAt, workers[2]!.error]).toEqual(["All found.", 1_500, "No key."]);
});

test("a run waits on its background agents once it has answered, and not while it asks something", () => {
  const events = [
    task("t", { background: true }),
    worker("t", { background: true }),
    ...streamedText("a", "Done so far."),
  ];
  // Each case projects the whole event list afresh, so no case sees the events that another one
  // added.
  const awaited = (more: TarnEvent[] = [], options = {}) => {
    const state = project([...events, ...more]);
    return awaitedBackgroundWorkers(state, buildThreadWorkers(state, { runId: "run", runEnded: false }), options)
      .length;
  };
  expect(awaited()).toBe(1);
  // No worker is named and no label speaks of waiting, so without inference the finished answer
  // alone is not enough.
  expect(awaited([], { infer: false })).toBe(0);
  expect(awaited([{ kind: "question.ask", data: { token: "q", prompt: "Go on?" } }])).toBe(0);
  // The task "other" has no result and was not sent to the background, so the lead still counts as
  // busy.
  expect(awaited([call("own", "none", 1), task("other")])).toBe(0);

  // Here the run names the worker itself, which the notice needs because it never infers a wait.
  const state = project([...events, { kind: "workers.waiting", data: { waitingOn: ["t"] } }]);
  const workers = buildThreadWorkers(state, { runId: "run", runEnded: false });
  expect(backgroundWaitNotice(state, workers)?.label).toBe("Waiting for 1 background agent");
});
