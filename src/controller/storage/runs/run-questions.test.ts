import { afterEach, expect, test, vi } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { temporaryRuns } from "#test/runs.ts";
import { parkOnAsk } from "./run-questions.ts";

afterEach(() => vi.useRealTimers());

const question = (token: string): TarnEvent => ({ kind: "question.ask", data: { token, prompt: `Which ${token}?` } });
const permission: TarnEvent = { kind: "permission.ask", data: { token: "p", toolName: "shell", reason: "Why not" } };

test("a running run is parked on its newest ask until just that one is answered", async () => {
  const { sqlite, runs, submit, bring } = await temporaryRuns();
  const run = submit();
  let seq = 0;
  const ask = (event: TarnEvent) => {
    sqlite
      .prepare("INSERT INTO run_events (run_id, seq, event_json) VALUES (?, ?, ?)")
      .run(run.id, ++seq, JSON.stringify(event));
    parkOnAsk(sqlite, run.id, event);
  };
  ask(question("early"));
  expect(runs.clearPendingAttention(run.id, "early")).toBe(false);

  bring(run, "running");
  ask(question("a"));
  ask(question("b"));
  ask({ kind: "session", data: { sessionId: "s" } });
  expect(runs.pendingQuestion(run.id, "a")).toBeNull();
  expect(runs.pendingQuestion(run.id, "b")).toEqual({ token: "b", prompt: "Which b?" });
  expect(runs.clearPendingAttention(run.id, "a")).toBe(false);
  expect(runs.clearPendingAttention(run.id, "b")).toBe(true);
  expect(runs.pendingQuestion(run.id, "b")).toBeNull();

  ask(permission);
  expect(runs.pendingQuestion(run.id, "p")).toBeNull();
  expect(runs.clearPendingAttention(run.id, "p")).toBe(true);
});

test("a paused run takes one answer and is resumed once", async () => {
  const { runs, submit, bring } = await temporaryRuns();
  const { id } = bring(submit(), "running");
  const checkpoint = { ask: { token: "t", toolName: "ask" }, priorMessages: [1] };
  expect(runs.answerSuspended(id, "t", "Yes")).toBe(false);
  expect(runs.saveSuspendCheckpoint(id, checkpoint)).toBe(true);
  runs.saveDaemonCursor(id, 7);

  expect(runs.claimResume(id, "key")).toBeNull();
  expect(runs.answerSuspended(id, "old", "Yes")).toBe(false);
  expect(runs.answerSuspended(id, "t", "")).toBe(true);
  expect(runs.answerSuspended(id, "t", "No")).toBe(false);
  expect(runs.claimResume(id, "key")).toEqual({ checkpoint: { ...checkpoint, answer: "" }, generation: 1 });
  expect(runs.claimResume(id, "key")).toBeNull();
  expect(runs.get(id)).toMatchObject({ engineGeneration: 1, engineDispatchKey: "key", daemonCursor: null });

  runs.saveSuspendCheckpoint(id, checkpoint);
  runs.transition(id, "cancelled");
  expect(runs.suspendCheckpoint(id)).toBeNull();
  expect(runs.saveSuspendCheckpoint(id, checkpoint)).toBe(false);
});

test("classifications are stored once, a response's only when the run is done", async () => {
  const { runs, submit, bring } = await temporaryRuns();
  const run = submit();
  const { id } = run;
  expect(runs.recordClassification(id, { mode: "asking" })).toBe(true);
  expect(runs.recordClassification(id, { mode: "planning" })).toBe(false);
  expect(runs.recordResponseClassification(id, { disposition: "complete" })).toBe(false);
  bring(run, "done");
  expect(runs.recordResponseClassification(id, { disposition: "complete" })).toBe(true);
  expect(runs.recordResponseClassification(id, { disposition: "needs_review" })).toBe(false);
  expect(runs.get(id)).toMatchObject({
    classifiedMode: "asking",
    classification: { mode: "asking" },
    responseClassification: { disposition: "complete" },
  });
});

test("a response is dismissed once, and only in its own thread", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: 0 });
  const { runs, threadId, newThread, submit, bring } = await temporaryRuns();
  const { id } = bring(submit(), "done");
  expect(() => runs.dismissResponseAttention(threadId, id)).toThrow("Completed response not found.");
  runs.recordResponseClassification(id, { disposition: "awaiting_user" });
  expect(() => runs.dismissResponseAttention(newThread(), id)).toThrow("Completed response not found.");
  runs.dismissResponseAttention(threadId, id);
  vi.setSystemTime(1_000);
  runs.dismissResponseAttention(threadId, id);
  expect(runs.get(id).responseClassification).toEqual({
    disposition: "awaiting_user",
    dismissedAt: "1970-01-01T00:00:00.000Z",
  });
});
