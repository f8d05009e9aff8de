/*
 * Puts runs into states that a closed controller can leave behind, partly by writing to the
 * database directly, then calls recover and compares its report with how the runs end. The report
 * is returned at once, while lost runs are ended in the background, so those ends are polled for.
 */
import { expect, test, vi } from "vitest";
import { endOf, temporaryRunSide } from "#test/temporary-run-side.ts";

test("a run that no engine knows is ended, one that waits for an answer stays, and every end is told", async () => {
  const side = await temporaryRunSide();
  const [unstarted, waiting, untold] = [side.startThread([]), side.startThread([]), side.startThread([])];
  for (const { id } of [unstarted, waiting]) side.runs.transition(id, "running");
  side.database.sqlite.exec("UPDATE runs SET engine_dispatch_key = 'k', engine_generation = 1");
  side.runs.saveSuspendCheckpoint(waiting.id, { ask: { token: "q" } });
  side.runs.transition(untold.id, "error", "Out of luck.");

  // All three runs have a dispatch key, yet one is reported: the untold run is no longer running,
  // and the waiting run is passed over because it has a checkpoint and no last event.
  expect(side.coordinator.recover()).toEqual({ adopted: [], ingested: [], failed: [unstarted.id] });
  const closed = "Tarnwick closed before this run started. Retry to run it.";
  await vi.waitFor(() => expect(endOf(side, unstarted)).toEqual(["error", closed, "LOCAL_INTERRUPTED"]));
  expect(endOf(side, waiting)).toEqual(["running", null, undefined]);
  expect(endOf(side, untold)).toEqual(["error", "Out of luck.", "LOCAL_INTERRUPTED"]);
});

test("a prompt that a lost run had taken, and its model never saw, runs on its own", async () => {
  const side = await temporaryRunSide();
  const lost = side.startThread([]);
  const prompt = side.submit(lost.threadId, [{ done: "On its own." }]);
  side.runs.transition(lost.id, "running");
  side.runs.moveQueuedPrompt(prompt.id, "current_work");
  expect(side.runs.claimCurrentWork(lost.id, prompt.id, false)).toBe(true);
  side.database.sqlite.exec(
    "UPDATE runs SET engine_dispatch_key = 'k', engine_generation = 1 WHERE status = 'running'",
  );

  // Only the running run was given a dispatch key, so the prompt it had claimed cannot be reported
  // as failed.
  expect(side.coordinator.recover()).toMatchObject({ failed: [lost.id] });
  await vi.waitFor(() => expect(endOf(side, prompt)).toEqual(["done", null, "On its own."]));
});
