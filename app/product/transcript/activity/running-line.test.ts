/*
 * Checks the line that `runningLine` gives for a streaming run that waits for background workers:
 * how many are awaited, and their descriptions as the note.
 */
import { expect, test } from "vitest";
import { INITIAL_STATE } from "#shared/events/transcript-state.ts";
import type { WorkerSnapshot } from "#shared/worker-management/worker-snapshot.ts";
import { runningLine } from "./running-line.ts";

test("a run that only waits for its background agents says for which", () => {
  const worker = (workerId: string, description: string, phase: WorkerSnapshot["phase"]): [string, WorkerSnapshot] => [
    workerId,
    {
      workerId,
      description,
      phase,
      background: true,
      revision: 1,
      updatedAt: 0,
      canMessage: true,
      canPause: true,
      canCancel: true,
      humanControls: true,
    },
  ];
  // One worker is done. Its id is in the waiting list below all the same, and it must be neither
  // counted nor named.
  const workers = new Map([
    worker("a", "Read the cart", "working"),
    worker("b", "Check the tax", "queued"),
    worker("c", "Count the shoes", "done"),
  ]);
  const call = { id: "a", name: "Task" as const, args: { description: "Read the cart" }, startedAt: 0 };
  const tools = new Map([["a", { call, result: null }]]);
  const state = { ...INITIAL_STATE, status: "streaming" as const, workers, tools };
  expect(runningLine({ ...state, waitingOnWorkers: ["a", "b", "c"] })).toMatchObject({
    text: "Waiting for 2 background agents",
    note: "Read the cart, Check the tax",
  });
  // The same workers and the same open call, but no list of awaited ids added, must not be told as
  // waiting.
  expect(runningLine(state).text).not.toContain("background");
});
