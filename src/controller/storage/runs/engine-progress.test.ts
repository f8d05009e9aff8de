/*
 * Walks one run through a pause, its answer and its resumption, then through a second pause that
 * ends in cancellation.
 */
import { expect, test } from "vitest";
import { temporaryRuns } from "#test/runs.ts";

test("a paused run takes one answer and is resumed once", async () => {
  const { runs, submit, bring } = await temporaryRuns();
  const { id } = bring(submit(), "running");
  const checkpoint = { ask: { token: "t", toolName: "ask" }, priorMessages: [1] };
  expect(runs.answerSuspended(id, "t", "Yes")).toBe(false);
  expect(runs.saveSuspendCheckpoint(id, checkpoint)).toBe(true);
  runs.saveDaemonCursor(id, 7);

  expect(runs.claimResume(id, "key")).toBeNull();
  expect(runs.answerSuspended(id, "old", "Yes")).toBe(false);
  // An empty answer still counts, since only an undefined one means that the question is open.
  expect(runs.answerSuspended(id, "t", "")).toBe(true);
  expect(runs.answerSuspended(id, "t", "No")).toBe(false);
  expect(runs.claimResume(id, "key")).toEqual({ checkpoint: { ...checkpoint, answer: "" }, generation: 1 });
  // The first claim cleared the checkpoint, so a second finds nothing to resume.
  expect(runs.claimResume(id, "key")).toBeNull();
  expect(runs.get(id)).toMatchObject({ engineGeneration: 1, engineDispatchKey: "key", daemonCursor: null });

  runs.saveSuspendCheckpoint(id, checkpoint);
  runs.transition(id, "cancelled");
  // Checkpoints can be read and written only while the run's status is running.
  expect(runs.suspendCheckpoint(id)).toBeNull();
  expect(runs.saveSuspendCheckpoint(id, checkpoint)).toBe(false);
});
