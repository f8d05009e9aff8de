/*
 * Exercises both ways of storing a run beneath a main run. Stages and workers share the rule that
 * their parent must itself be a main run, but they fail differently: a stage with a wrong parent
 * throws, while a worker start that fits nothing gives null. Only the stage is expected to hold up
 * the thread's queue.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { task, temporaryRuns } from "#test/runs.ts";

test("a stage belongs to a main run of its thread, and holds the thread's queue while it lives", async () => {
  const { runs, threadId, newThread, submit } = await temporaryRuns();
  const parentRunId = submit().id;
  const stage = { ...task, threadId, parentRunId, botSlug: "code_reviewer", status: "preparing" as const };
  const { id } = runs.insertStage({ ...stage, id: randomUUID() });
  expect(runs.get(id)).toMatchObject({ mode: "asking", modeSource: "user_picked", startedAt: null });
  // In turn: a parent that is itself a stage, a parent that does not exist, and a thread other
  // than the parent's.
  for (const wrong of [{ parentRunId: id }, { parentRunId: randomUUID() }, { threadId: newThread() }]) {
    expect(() => runs.insertStage({ ...stage, ...wrong, id: randomUUID() })).toThrow(
      "A stage run belongs to one of its thread's runs.",
    );
  }
  expect([runs.hasActiveStage(threadId), runs.liveStageIds()]).toEqual([true, [id]]);
  runs.transition(id, "cancelled");
  expect([runs.hasActiveStage(threadId), runs.liveStageIds()]).toEqual([false, []]);
});

test("a worker's start is stored once, under the main run that reported it", async () => {
  const { runs, threadId, submit, bring } = await temporaryRuns();
  const parentRunId = bring(submit(), "running").id;
  const id = randomUUID();
  const worker = runs.insertWorker({ ...task, id, parentRunId, prompt: " " });
  expect(worker).toMatchObject({ status: "running", intent: { prompt: "delegated implementation" }, threadId });
  // The repeat carries another prompt, yet the stored run comes back unchanged, because a known id
  // is compared by parent alone.
  expect(runs.insertWorker({ ...task, id, parentRunId })).toEqual(worker);
  expect(runs.insertWorker({ ...task, id, parentRunId: submit().id })).toBeNull();
  for (const parent of [id, randomUUID()]) {
    expect(runs.insertWorker({ ...task, id: randomUUID(), parentRunId: parent })).toBeNull();
  }
  expect(runs.insertWorker({ ...task, model: "", id: randomUUID(), parentRunId })).toBeNull();
  // The emoji's two UTF-16 units would bring the text to 200,001, and the cut drops both rather
  // than keep half a pair.
  const long = runs.insertWorker({ ...task, id: randomUUID(), parentRunId, prompt: `${"a".repeat(199_999)}🙂` });
  expect(long?.intent.prompt).toHaveLength(199_999);
  expect(runs.hasActiveStage(threadId)).toBe(false);
});
