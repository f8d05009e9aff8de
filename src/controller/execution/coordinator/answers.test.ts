/*
 * Checks which answers a run accepts, in the two states in which it can wait: paused with its
 * engine gone, or with the engine still running. An answer must fit the open question, must not
 * contradict an earlier one, and must come before the run is told to stop. Questions for a secret
 * take nothing but a receipt from the secure form. Hidden turns, which nobody can see, are
 * answered by the controller itself.
 */
import { expect, test, vi } from "vitest";
import type { RunAnswer } from "#ipc/runs.ts";
import { asks, endOf, paused, temporaryRunSide, working, yes } from "#test/temporary-run-side.ts";
import { ThreadHolds } from "../../base/thread-holds.ts";
import type { AnswerSource } from "./answers.ts";

const REFUSED = "This question is no longer available. Refresh the thread before replying.";
const SECRET = "Use the secure secret form in Tarnwick; do not send this value as a chat answer.";

test("a paused run takes one answer, and only to what it asked", async () => {
  const holds = new ThreadHolds(() => {});
  const side = await temporaryRunSide({ holds });
  const run = side.startThread(...asks);
  const answer = (given: RunAnswer) => side.coordinator.answer(run.id, given);
  // Before the kick the run has not started, so there is no question yet to answer.
  await expect(answer(yes)).rejects.toThrow(REFUSED);
  side.coordinator.kick(run.threadId);
  await paused(side, run);
  // The answer further down is accepted although a delivery holds the thread.
  holds.take(run.threadId, "delivery");
  // A paused run keeps its running status in the store, but it does not count as work.
  expect(side.coordinator.activeRuns()).toEqual([]);
  expect(side.coordinator.workingRun(run.threadId)).toBeNull();
  // A paused run takes nothing but a text, so an approval is refused even with the right token.
  await expect(answer({ token: "q", decision: "approve" })).rejects.toThrow(REFUSED);
  await expect(answer({ ...yes, token: "other" })).rejects.toThrow(REFUSED);
  await answer(yes);
  // The question was used up by the first answer, so the same text is refused here. An engine that
  // still runs is more lenient, as the next test shows.
  await expect(answer(yes)).rejects.toThrow(REFUSED);
});

test("an engine takes the first answer, also once more, and none after it was told to stop", async () => {
  const side = await temporaryRunSide();
  const ask = (token: string) => ({
    write: { kind: "permission.ask" as const, data: { token, toolName: "Bash", reason: "Push" } },
  });
  const run = side.startThread([ask("a"), ask("b"), { hang: true }]);
  side.coordinator.kick(run.threadId);
  await vi.waitFor(() => expect(side.bus.read(run.id).at(-1)?.event).toMatchObject({ data: { token: "b" } }));
  const answer = (token: string, decision: "approve" | "deny") => side.coordinator.answer(run.id, { token, decision });
  await answer("a", "approve");
  // Repeating the same decision agrees with what the engine holds and passes. The denial below
  // differs from it and is refused.
  await answer("a", "approve");
  await expect(answer("a", "deny")).rejects.toThrow(REFUSED);
  // Left unawaited on purpose for the next line, so that the answer comes while the engine is
  // still being stopped.
  const cancelled = side.coordinator.cancel(run.id);
  await expect(answer("b", "approve")).rejects.toThrow(REFUSED);
  await cancelled;
});

test("a question for a secret is answered by the secret form alone", async () => {
  // Two receipts are valid for the same secret, and the accepted answer uses the second.
  const side = await temporaryRunSide({ secretReceipts: () => ["Saved.", "Saved for the project."] });
  const question = { token: "q", prompt: "Key?", sandboxSecret: { app: "web", name: "API_KEY" } };
  const run = side.startThread([{ write: { kind: "question.ask", data: question } }, { hang: true }]);
  side.coordinator.kick(run.threadId);
  await vi.waitFor(() => expect(side.runs.pendingQuestion(run.id, "q")).toEqual(question));
  const answer = (text: string, source?: AnswerSource) =>
    side.coordinator.answer(run.id, { token: "q", decision: "answer", text }, source);
  const fromForm = { sandboxSecretSaved: true };
  // Three refusals follow: the value typed in the chat, a receipt text typed in the chat, and the
  // value sent with the form's flag. Flag and receipt are needed together.
  await expect(answer("hunter2")).rejects.toThrow(SECRET);
  await expect(answer("Saved.")).rejects.toThrow(SECRET);
  await expect(answer("hunter2", fromForm)).rejects.toThrow(SECRET);
  // None of the refused texts got as far as the engine, whose first start has the number 1.
  expect(side.engine.answered(run.id, 1, "q")).toBeNull();
  await answer("Saved for the project.", fromForm);
  expect(side.engine.answered(run.id, 1, "q")).toEqual({ decision: "answer", text: "Saved for the project." });
  expect(side.runs.pendingQuestion(run.id, "q")).toBeNull();
});

test.each([
  ["writer", { decision: "answer", text: expect.stringMatching(/^Nobody can reply during a forum turn\. /) }],
  ["project_lead", { decision: "answer", text: expect.stringMatching(/^Ask the person in the Tarn conversation /) }],
])("a hidden turn of %s gets its answer at once", async (botSlug, expected) => {
  const side = await temporaryRunSide();
  const run = side.startThread([working, { ask: "q" }, { done: "Posted." }]);
  // Changed before the kick, so that the run already belongs to the hidden bot when it starts. The
  // statement has no condition, which is fine with a single run in the store.
  side.database.sqlite.prepare("UPDATE runs SET bot_slug = ?").run(botSlug);
  side.coordinator.kick(run.threadId);
  await vi.waitFor(() => expect(endOf(side, run)).toEqual(["done", null, "Posted."]));
  // The engine received a text that depends on the bot, while the label checked below is the same
  // for both.
  expect(side.engine.answered(run.id, 1, "q")).toEqual(expected);
  const labels = side.bus.read(run.id).flatMap(({ event }) => (event.kind === "status" ? [event.data.label] : []));
  expect(labels).toContain("Answered its own question: nobody can reply during a forum turn");
});
