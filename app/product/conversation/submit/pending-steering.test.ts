/*
 * Each case runs `pendingSteeringForRun` for the run "run" against one fixed queue and changes
 * only the active run and the followup. Items are compared as prompt plus status, so a case checks
 * order and origin together.
 */
import { expect, test } from "vitest";
import { conversationRun } from "#test/conversation-snapshot.ts";
import type { PendingFollowup } from "./followup-submission.ts";
import { pendingSteeringForRun } from "./pending-steering.ts";

const queued = (id: string, queueIntent: "current_work" | "next_task" = "current_work") =>
  conversationRun({ id, prompt: id, status: "queued", queueIntent });
/**
 * The default target applies only when the argument is left out: an explicit null stays null,
 * which gives the case of a followup that steers nothing here.
 */
const followup = (runId: string, targetRunId: string | null = "run"): PendingFollowup => ({
  prompt: { text: runId },
  modelSelection: { kind: "auto" },
  status: "sending",
  targetRunId,
  fromComposer: true,
  runId,
  threadId: "thread",
  queryId: null,
  error: null,
});

test.each([
  ["what waits, then what is on its way", "run", followup("c"), ["a waiting", "c sending"]],
  ["nothing twice", "run", followup("a"), ["a waiting"]],
  ["nothing that the run has taken in", "run", followup("taken"), ["a waiting"]],
  ["nothing that steers another run", "run", followup("c", null), ["a waiting"]],
  ["nothing for a run that does not work", "other", followup("c"), []],
])("%s", (_, activeRunId, pending, expected) => {
  // "taken" is queued and injected, so it drops out; "b" drops out as a next task.
  const items = pendingSteeringForRun({
    runId: "run",
    activeRunId,
    queuedRuns: [queued("a"), queued("taken"), queued("b", "next_task")],
    injectedPrompts: [{ runId: "taken", text: "taken", ts: 1 }],
    cancellingRunIds: new Set(),
    followup: pending,
  });
  expect(items.map(({ prompt, status }) => `${prompt} ${status}`)).toEqual(expected);
});
