/*
 * Checks how side conversations are accepted, continued and listed beside a thread's ordinary
 * runs. The tests go through the runs store of a temporary database, and follow-ups name the run
 * that they continue, so the order of the questions matters.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { stagedFile, task, temporaryRuns } from "#test/runs.ts";
import { IdempotencyConflict } from "../idempotency-conflict.ts";
import { ContextualAskRefused } from "./asides.ts";

test("a side conversation goes on from its newest answer only", async () => {
  const { runs, threadId, submit } = await temporaryRuns();
  submit();
  // A fresh run id makes a new question; passing an earlier id repeats that request.
  const ask = (prompt: string, contextualFollowupOfRunId?: string, runId: string = randomUUID()) =>
    runs.acceptContextualAsk({ runId, threadId, intent: { prompt, mode: "planning" }, contextualFollowupOfRunId });
  const first = ask("Why?").run;
  // The run is stored as asking although the intent says planning.
  expect(first).toMatchObject({ status: "preparing", mode: "asking", modeSource: "user_picked" });
  const second = ask("And then?", first.id).run;
  expect(() => ask("Or else?", first.id)).toThrow(ContextualAskRefused);
  // The first answer is no longer the newest, yet an exact repeat returns the stored run instead
  // of being refused. The same id with a different request is a conflict.
  expect(ask("And then?", first.id, second.id)).toEqual({ run: second, replay: true });
  expect(() => ask("And then?", undefined, second.id)).toThrow(IdempotencyConflict);

  expect(runs.contextualAskRows(threadId)).toEqual([first, second]);
  const mention = runs.insertAside({ ...task, id: randomUUID(), threadId, botSlug: "comment-model-mention" });
  expect(runs.liveAsideIds()).toEqual([first.id, second.id, mention.id]);
  expect(runs.liveAsideIds("comment-model-mention")).toEqual([mention.id]);
  // Only the submitted task is listed; the three asides are left out.
  expect(runs.listForThread(threadId)).toHaveLength(1);
});

test("a side question keeps its files, and an aside needs a thread and a kind", async () => {
  const { sqlite, runs, threadId } = await temporaryRuns();
  const file = stagedFile("image/png");
  const runId = randomUUID();
  runs.acceptContextualAsk({ runId, threadId, intent: { prompt: "This?" }, attachments: [file] });
  expect(sqlite.prepare("SELECT id, run_id AS runId FROM run_attachments").all()).toEqual([{ id: file.id, runId }]);
  // Valid as it stands, so each call below fails for the one field it replaces.
  const aside = { ...task, id: randomUUID(), threadId, botSlug: "changes-walkthrough" };
  expect(() => runs.insertAside({ ...aside, botSlug: "commit" })).toThrow("Not a concurrent aside.");
  expect(() => runs.insertAside({ ...aside, threadId: randomUUID() })).toThrow("Thread not found.");
});
