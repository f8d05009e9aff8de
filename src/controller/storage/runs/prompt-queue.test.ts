/*
 * Follows a hold on a waiting prompt as it is taken, lapses, is renewed or replaced, and shows
 * which edits, moves and deletions its token allows. Each test gets a thread that is already at
 * work, so a submitted prompt stays queued and can be held. The faked clock moves only when a test
 * pushes it, which makes the end of a hold exact to the millisecond.
 */
import { randomUUID } from "node:crypto";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { busyThread, stagedFile } from "#test/runs.ts";
import { QUEUE_HOLD_MS, QueuedPromptRefused } from "./prompt-queue.ts";

beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"] }));
afterEach(() => vi.useRealTimers());

const pass = (ms: number) => vi.setSystemTime(Date.now() + ms);

test("one person at a time edits a waiting prompt, and the token outlives its time until somebody else holds", async () => {
  const { runs, threadId, submit } = await busyThread();
  const { id } = submit({ prompt: "First" });
  const hold = runs.holdQueuedPrompt(id);
  expect(hold).toMatchObject({ prompt: "First", queueIntent: "next_task" });
  expect(runs.activeHoldUntil(threadId)).toBe(new Date(Date.now() + QUEUE_HOLD_MS).toISOString());
  // The hold ends at exactly this moment and still counts, because a prompt is free only when that
  // end lies before now. One millisecond more frees it.
  pass(QUEUE_HOLD_MS);
  expect(() => runs.holdQueuedPrompt(id)).toThrow(QueuedPromptRefused);
  expect(() => runs.moveQueuedPrompt(id, "current_work")).toThrow("open somewhere else");
  pass(1);
  expect(runs.activeHoldUntil(threadId)).toBeNull();
  // Renewal compares the token and not the time, so a lapsed hold comes back for a full 60,000 ms
  // as long as no other token has replaced it.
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
  // The empty prompt fails after the hold was released within the transaction. The rollback
  // restores the token, without which the update below would be refused.
  expect(() => runs.updateQueuedPrompt(id, holdToken, "")).toThrow();
  pass(QUEUE_HOLD_MS + 1);
  runs.updateQueuedPrompt(id, holdToken, "Second");
  runs.moveQueuedPrompt(id, "current_work");
  const intent = { prompt: "Second", model: "m", queueIntent: "current_work" };
  // This sends "First" again. The edit and the move left the request hash alone, so the retry
  // matches and gets the run as it now reads.
  expect(submit()).toMatchObject({ replay: true, run: { intent } });
  expect(runs.holdQueuedPrompt(id)).toMatchObject({ prompt: "Second", queueIntent: "current_work" });
});

test("a deleted prompt goes with the rows of its files", async () => {
  const { sqlite, runs, threadId, submit } = await busyThread();
  const file = stagedFile("text/plain");
  const { id } = submit({}, [file]);
  const { holdToken } = runs.holdQueuedPrompt(id);
  // The file rows are deleted before the token is checked, so it is the rollback that keeps the
  // row expected next.
  expect(() => runs.deleteQueuedPrompt(id, randomUUID())).toThrow(QueuedPromptRefused);
  expect(sqlite.prepare("SELECT id FROM run_attachments").all()).toEqual([{ id: file.id }]);
  expect(runs.deleteQueuedPrompt(id, holdToken)).toEqual({ threadId, attachmentIds: [file.id] });
  expect(runs.find(id)).toBeNull();
});

test("a prompt that started is changed no more", async () => {
  const { runs, submit } = await busyThread();
  const { id } = submit();
  const { holdToken } = runs.holdQueuedPrompt(id);
  // The token was never given up, but every call below also requires the status `queued`.
  runs.transition(id, "preparing");
  expect(runs.renewQueuedPromptHold(id, holdToken)).toEqual({ ok: false });
  expect(runs.releaseQueuedPrompt(id, holdToken)).toBeNull();
  expect(() => runs.updateQueuedPrompt(id, holdToken, "Late")).toThrow(QueuedPromptRefused);
  expect(() => runs.deleteQueuedPrompt(id, holdToken)).toThrow(QueuedPromptRefused);
  expect(() => runs.moveQueuedPrompt(id, "current_work")).toThrow(QueuedPromptRefused);
  expect(() => runs.holdQueuedPrompt(id)).toThrow(QueuedPromptRefused);
});
