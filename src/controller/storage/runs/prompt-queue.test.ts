import { randomUUID } from "node:crypto";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { stagedFile, temporaryRuns } from "#test/runs.ts";
import { QUEUE_HOLD_MS, QueuedPromptRefused } from "./prompt-queue.ts";
import type { Run } from "./run.ts";
import type { StagedAttachment } from "./staged-attachment.ts";

beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"] }));
afterEach(() => vi.useRealTimers());

const pass = (ms: number) => vi.setSystemTime(Date.now() + ms);

/** A thread whose first run works, so that what is submitted waits. */
async function busyThread() {
  const thread = await temporaryRuns();
  const working = thread.bring(thread.submit(), "running");
  const steer = (prompt: string, intent: object = {}, files: StagedAttachment[] = []) =>
    thread.submit({ prompt, queueIntent: "current_work", ...intent }, files);
  return { ...thread, working, steer };
}

test("one person at a time edits a waiting prompt, and the token outlives its time until somebody else holds", async () => {
  const { runs, threadId, submit } = await busyThread();
  const { id } = submit({ prompt: "First" });
  const hold = runs.holdQueuedPrompt(id);
  expect(hold).toMatchObject({ prompt: "First", queueIntent: "next_task" });
  expect(runs.activeHoldUntil(threadId)).toBe(new Date(Date.now() + QUEUE_HOLD_MS).toISOString());
  pass(QUEUE_HOLD_MS);
  expect(() => runs.holdQueuedPrompt(id)).toThrow(QueuedPromptRefused);
  expect(() => runs.moveQueuedPrompt(id, "current_work")).toThrow("open somewhere else");
  pass(1);
  expect(runs.activeHoldUntil(threadId)).toBeNull();
  expect(runs.renewQueuedPromptHold(id, hold.holdToken)).toEqual({ ok: true });

  pass(QUEUE_HOLD_MS + 1);
  const later = runs.holdQueuedPrompt(id);
  expect(() => runs.updateQueuedPrompt(id, hold.holdToken, "Mine")).toThrow("no longer available to edit.");
  expect(() => runs.deleteQueuedPrompt(id, hold.holdToken)).toThrow("no longer available to delete.");
  expect(runs.renewQueuedPromptHold(id, hold.holdToken)).toEqual({ ok: false });
  expect(runs.releaseQueuedPrompt(id, hold.holdToken)).toBeNull();
  expect(runs.releaseQueuedPrompt(id, later.holdToken)).toBe(threadId);
  expect(runs.get(id).intent.prompt).toBe("First");
});

test("an edited prompt is what the run sends, and a retry of its submission still finds it", async () => {
  const { database, runs, threadId } = await busyThread();
  const id = randomUUID();
  const submit = () => database.transaction(() => runs.insert(id, threadId, { prompt: "First", model: "m" }));
  submit();
  const { holdToken } = runs.holdQueuedPrompt(id);
  expect(() => runs.updateQueuedPrompt(id, holdToken, "")).toThrow();
  pass(QUEUE_HOLD_MS + 1);
  runs.updateQueuedPrompt(id, holdToken, "Second");
  runs.moveQueuedPrompt(id, "current_work");
  const intent = { prompt: "Second", model: "m", queueIntent: "current_work" };
  expect(submit()).toMatchObject({ replay: true, run: { intent } });
  expect(runs.holdQueuedPrompt(id)).toMatchObject({ prompt: "Second", queueIntent: "current_work" });
});

test("a deleted prompt goes with the rows of its files", async () => {
  const { sqlite, runs, threadId, submit } = await busyThread();
  const file = stagedFile("text/plain");
  const { id } = submit({}, [file]);
  const { holdToken } = runs.holdQueuedPrompt(id);
  expect(() => runs.deleteQueuedPrompt(id, randomUUID())).toThrow(QueuedPromptRefused);
  expect(sqlite.prepare("SELECT id FROM run_attachments").all()).toEqual([{ id: file.id }]);
  expect(runs.deleteQueuedPrompt(id, holdToken)).toEqual({ threadId, attachmentIds: [file.id] });
  expect(runs.find(id)).toBeNull();
});

test("a prompt that started is changed no more", async () => {
  const { runs, submit } = await busyThread();
  const { id } = submit();
  const { holdToken } = runs.holdQueuedPrompt(id);
  runs.transition(id, "preparing");
  expect(runs.renewQueuedPromptHold(id, holdToken)).toEqual({ ok: false });
  expect(runs.releaseQueuedPrompt(id, holdToken)).toBeNull();
  expect(() => runs.updateQueuedPrompt(id, holdToken, "Late")).toThrow(QueuedPromptRefused);
  expect(() => runs.deleteQueuedPrompt(id, holdToken)).toThrow(QueuedPromptRefused);
  expect(() => runs.moveQueuedPrompt(id, "current_work")).toThrow(QueuedPromptRefused);
  expect(() => runs.holdQueuedPrompt(id)).toThrow(QueuedPromptRefused);
});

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
  runs.moveQueuedPrompt(other.id, "current_work");
  expect(runs.currentWorkHead(working.id, false)?.runId).toBe(other.id);
  runs.claimCurrentWork(working.id, other.id, false);
  steer("Third");
  expect(runs.currentWorkHead(working.id, false)).toBeNull();
  runs.releaseQueuedPrompt(second.id, holdToken);
  runs.transition(working.id, "done");
  expect(runs.currentWorkHead(working.id, false)).toBeNull();
});

test.each([
  ["words", {}, [], [true, true]],
  ["blanks", { prompt: " \n" }, [], [false, false]],
  ["a picture", {}, ["image/png"], [true, false]],
  ["a picture and a document", {}, ["image/png", "application/pdf"], [false, false]],
  ["a live preview", { previewContext: { clientId: randomUUID() } }, [], [false, false]],
])("a run that takes images, and one that does not, takes a prompt with %s", async (_name, intent, types, taken) => {
  const { runs, working, steer } = await busyThread();
  const { id } = steer(
    "Look",
    intent,
    types.map((type, ordinal) => ({ ...stagedFile(type), ordinal })),
  );
  expect([true, false].map((images) => runs.currentWorkHead(working.id, images)?.runId === id)).toEqual(taken);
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

test("pull request activity joins the newest follow-up that waits and is not being edited", async () => {
  const { database, runs, threadId } = await busyThread();
  const followUp = (prompt: string) =>
    database.transaction(() =>
      runs.insertGithubFollowUp(randomUUID(), threadId, { prompt, mode: "implementing" }, { events: [prompt] }),
    );
  const fold = vi.fn(({ prompt }: { prompt: string }) => ({ prompt: `${prompt} and more`, githubContext: [1] }));
  expect(runs.foldIntoQueuedGithubFollowUp(threadId, fold)).toBeNull();
  const [older, newer] = [followUp("Older"), followUp("Newer")];
  expect(newer).toMatchObject({ promptOrigin: "automation", githubContext: { events: ["Newer"] } });

  expect(runs.foldIntoQueuedGithubFollowUp(threadId, () => null)).toBeNull();
  expect(runs.foldIntoQueuedGithubFollowUp(threadId, fold)).toBe(newer.id);
  expect(runs.get(newer.id)).toMatchObject({ intent: { prompt: "Newer and more" }, githubContext: [1] });
  runs.holdQueuedPrompt(newer.id);
  expect(runs.foldIntoQueuedGithubFollowUp(threadId, fold)).toBe(older.id);
});
