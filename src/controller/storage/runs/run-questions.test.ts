/*
 * Stores events for one run, parks the run on them and reads both sides back. The parked token
 * lives on the run's row and holds one ask, while the list of questions is rebuilt from the stored
 * events.
 */
import { expect, test } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { temporaryRuns } from "#test/runs.ts";
import { parkOnAsk } from "./run-questions.ts";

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
  // The run isn't running yet, so this ask is stored but parks nothing.
  ask(question("early"));
  expect(runs.clearPendingAttention(run.id, "early")).toBe(false);

  bring(run, "running");
  ask(question("a"));
  ask(question("b"));
  // An event that is no ask must leave the run parked on "b".
  ask({ kind: "session", data: { sessionId: "s" } });
  expect(runs.pendingQuestion(run.id, "a")).toBeNull();
  expect(runs.pendingQuestion(run.id, "b")).toEqual({ token: "b", prompt: "Which b?" });
  expect(runs.clearPendingAttention(run.id, "a")).toBe(false);
  expect(runs.clearPendingAttention(run.id, "b")).toBe(true);
  expect(runs.pendingQuestion(run.id, "b")).toBeNull();

  ask(permission);
  // The token matches, but the run is parked on a permission, not a question.
  expect(runs.pendingQuestion(run.id, "p")).toBeNull();
  expect(runs.clearPendingAttention(run.id, "p")).toBe(true);

  // Answers pair with asks by token, so "b" stays null although its wait was cleared.
  ask({ kind: "question.answered", data: { token: "a", answer: "This one" } });
  const answers = runs.questions(run.id).map((asked) => [asked.ask.token, asked.answer]);
  expect(answers).toEqual([
    ["early", null],
    ["a", "This one"],
    ["b", null],
  ]);
});
