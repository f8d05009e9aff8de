/*
 * Checks the runs that hang on a thread or on another run: stages, workers, side questions and
 * other asides. The tests cover which parents are accepted, what holds the thread's queue, what a
 * repeated id gives back, and which lists a run shows up in. Each storage test sets up its own
 * temporary storage, and the last test pins derived ids.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { stagedFile, temporaryRuns } from "#test/runs.ts";
import { IdempotencyConflict } from "../idempotency-conflict.ts";
import { ContextualAskRefused } from "./asides.ts";
import { goalContinuationRunId, reviewFixRunId } from "./derived-run-ids.ts";

const task = { prompt: "Look", engineId: "codex:gpt", model: "gpt" };

test("a stage belongs to a main run of its thread, and holds the thread's queue while it lives", async () => {
  const { runs, threadId, newThread, submit } = await temporaryRuns();
  const parentRunId = submit().id;
  const stage = { ...task, threadId, parentRunId, botSlug: "code_reviewer", status: "preparing" as const };
  const { id } = runs.insertStage({ ...stage, id: randomUUID() });
  expect(runs.get(id)).toMatchObject({ mode: "asking", modeSource: "user_picked", startedAt: null });
  // Three parents that must be refused: one that is itself a stage, one that doesn't exist, and
  // one from a different thread than the stage.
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
  // A blank prompt is replaced by a fixed text rather than stored empty.
  const worker = runs.insertWorker({ ...task, id, parentRunId, prompt: " " });
  expect(worker).toMatchObject({ status: "running", intent: { prompt: "delegated implementation" }, threadId });
  // The same id under the same parent gives back the stored worker, though the prompt differs this
  // time; the first report wins. Under another parent, the next line, the id is refused with null.
  expect(runs.insertWorker({ ...task, id, parentRunId })).toEqual(worker);
  expect(runs.insertWorker({ ...task, id, parentRunId: submit().id })).toBeNull();
  // A worker can't be the parent of a worker, and neither can an unknown run.
  for (const parent of [id, randomUUID()]) {
    expect(runs.insertWorker({ ...task, id: randomUUID(), parentRunId: parent })).toBeNull();
  }
  expect(runs.insertWorker({ ...task, model: "", id: randomUUID(), parentRunId })).toBeNull();
  // The emoji takes two UTF-16 units, so this prompt is 200,001 long. Only 199,999 units are kept:
  // a cut at 200,000 would leave half of the emoji behind.
  const long = runs.insertWorker({ ...task, id: randomUUID(), parentRunId, prompt: `${"a".repeat(199_999)}🙂` });
  expect(long?.intent.prompt).toHaveLength(199_999);
  // Live workers, unlike stages, don't hold the thread's queue.
  expect(runs.hasActiveStage(threadId)).toBe(false);
});

const outlived = "The run ended before this implementer worker reported its result.";

// Only a cancelled parent passes its own status on. After "done" or "error" the worker ends as
// "error" with the message, since it never reported a result.
test.each([
  ["done", "error", outlived],
  ["error", "error", outlived],
  ["cancelled", "cancelled", null],
] as const)(
  "a main run that ends %s ends its workers, now or at the next start",
  async (status, ended, errorMessage) => {
    const { sqlite, runs, submit, bring } = await temporaryRuns();
    const parentRunId = bring(submit(), "running").id;
    const start = () => runs.insertWorker({ ...task, id: randomUUID(), parentRunId })!.id;
    const told: string[] = [];
    runs.onWorkerEnded = (id) => told.push(id);
    const workers = [start(), start()];
    runs.transition(workers[0]!, "done");
    // The first worker is done by now, so the parent's end reaches only the second. Both are told
    // of, each at its own end.
    runs.transition(parentRunId, status);
    expect(runs.get(workers[0]!).status).toBe("done");
    expect(runs.get(workers[1]!)).toMatchObject({ status: ended, errorMessage });

    const orphan = start();
    sqlite.prepare("UPDATE runs SET status = 'running' WHERE id = ?").run(orphan);
    expect(runs.endOrphanedWorkers()).toEqual([orphan]);
    expect(runs.get(orphan)).toMatchObject({ status: ended, errorMessage });
    expect(told).toEqual([...workers, orphan]);
  },
);

test("a side conversation goes on from its newest answer only", async () => {
  const { runs, threadId, submit } = await temporaryRuns();
  submit();
  // A fresh id makes a new question; passing an earlier `runId` repeats that request.
  const ask = (prompt: string, contextualFollowupOfRunId?: string, runId: string = randomUUID()) =>
    runs.acceptContextualAsk({ runId, threadId, intent: { prompt, mode: "planning" }, contextualFollowupOfRunId });
  const first = ask("Why?").run;
  // The request says "planning", yet the run is stored as "asking".
  expect(first).toMatchObject({ status: "preparing", mode: "asking", modeSource: "user_picked" });
  const second = ask("And then?", first.id).run;
  // `first` already has `second` as its follow-up, so another one would fork the conversation.
  expect(() => ask("Or else?", first.id)).toThrow(ContextualAskRefused);
  // The same id with the same content is a replay and returns the stored run. Without the
  // follow-up link, as in the next line, the request differs and conflicts.
  expect(ask("And then?", first.id, second.id)).toEqual({ run: second, replay: true });
  expect(() => ask("And then?", undefined, second.id)).toThrow(IdempotencyConflict);

  expect(runs.contextualAskRows(threadId)).toEqual([first, second]);
  // The mention counts as a live aside but stays out of the contextual asks, and the thread's own
  // list holds just the submitted run.
  const mention = runs.insertAside({ ...task, id: randomUUID(), threadId, botSlug: "comment-model-mention" });
  expect(runs.liveAsideIds()).toEqual([first.id, second.id, mention.id]);
  expect(runs.liveAsideIds("comment-model-mention")).toEqual([mention.id]);
  expect(runs.listForThread(threadId)).toHaveLength(1);
});

test("a side question keeps its files, and an aside needs a thread and a kind", async () => {
  const { sqlite, runs, threadId } = await temporaryRuns();
  const file = stagedFile("image/png");
  const runId = randomUUID();
  runs.acceptContextualAsk({ runId, threadId, intent: { prompt: "This?" }, attachments: [file] });
  expect(sqlite.prepare("SELECT id, run_id AS runId FROM run_attachments").all()).toEqual([{ id: file.id, runId }]);
  const aside = { ...task, id: randomUUID(), threadId, botSlug: "changes-walkthrough" };
  // Asides take only certain slugs, and "commit" isn't one of them.
  expect(() => runs.insertAside({ ...aside, botSlug: "commit" })).toThrow("Not a concurrent aside.");
  expect(() => runs.insertAside({ ...aside, threadId: randomUUID() })).toThrow("Thread not found.");
});

test("a run that may follow another only once gets its id from that one", () => {
  // Fixed input and outputs pin the derivation. If it changed, the same run would give a different
  // follow-up id, and a repeat could no longer be recognised by its id.
  const id = "6f6a1d52-3b07-4b9e-9d2c-0a8f4f1f2b11";
  expect(reviewFixRunId(id)).toBe("5a6b58c5-4879-5731-99bf-9d2416e30609");
  expect(goalContinuationRunId(id)).toBe("db2eecf7-67de-58ce-b731-9b2b16d6abee");
});
