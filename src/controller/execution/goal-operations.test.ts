/*
 * Exercises how a thread's goal is set, steered, shown and ended, at two levels. Some tests build
 * the operations over a temporary controller with stubbed callbacks, so that they can count the
 * notifications and stops; the others send named requests to a scripted controller, and so pass
 * through the request layer too. In the first kind, prompts go through the controller and commands
 * through the operations, and the two meet in the same stored goals and runs. A live run blocks a
 * resume, so these tests end runs by hand before they take a goal up again.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import type { GoalView } from "#ipc/goals.ts";
import { goalCommandReplySchema, goals as operations } from "#ipc/goals.ts";
import { Conversation, startScriptedController } from "#test/conversation.ts";
import { addProject } from "#test/projects.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { worksOn } from "#test/temporary-run-side.ts";
import { standstillOf } from "./goal/standstill.ts";
import { LocalGoalOperations } from "./goal-operations.ts";

/** A controller, and the operations over it as the run side has them. */
async function open() {
  const controller = await temporaryController();
  const { goals, runs } = controller;
  const project = await addProject(controller.database, await temporaryFolder());
  const threadId = randomUUID();
  const [changed, stopWork] = [vi.fn(), vi.fn()];
  const operations = new LocalGoalOperations({
    goals,
    runs,
    // This reads stored state alone. The not_ready case that goalOperations() puts before it needs
    // a run coordinator, which is not set up here.
    standstillOf: (goal) => standstillOf(controller, goal),
    stageBusy: () => false,
    stopWork,
    answer: async () => {},
    resumeRun: (thread) => controller.resumeGoalRun(thread, false),
    changed,
  });
  const intent = (prompt: string) => ({ prompt, engineId: "codex/fast" });
  return {
    controller,
    goals,
    changed,
    stopWork,
    operations,
    threadId,
    // The thread ID is fixed by open(), so a second start with the same prompt is the same request
    // again, not a new thread.
    start: (prompt: string) =>
      controller.startThread({ threadId, projectId: project.id, place: "directory", intent: intent(prompt) }),
    // Each call is a new run unless the caller passes a run ID, which is how a test repeats a
    // request.
    submit: (prompt: string, runId: string = randomUUID()) =>
      controller.submitRun({ runId, threadId, intent: intent(prompt) }),
    /** Ends the thread's runs. */
    settle() {
      for (const id of runs.liveIds(threadId)) runs.transition(id, "cancelled");
    },
    command: (args: string) => goalCommandReplySchema.parse(operations.command(threadId, args)),
    count: () => runs.listAllForThread(threadId).length,
  };
}

test("a prompt sets the thread's goal and another takes it up again, each once", async () => {
  const { command, controller, count, goals, operations, settle, start, submit, threadId } = await open();
  // The option becomes budgetUsd 5 and is cut from the objective, which ends at the line break:
  // "Ship it".
  const prompt = "/goal --budget 5 Ship it\nDone when:\n- tests pass";
  const { replay } = await start(prompt);
  // The repeat must be recognized before the goal is created, or it would be refused because of
  // the live goal that the first one set.
  expect([replay, (await start(prompt)).replay]).toEqual([false, true]);
  const { goal } = operations.get(threadId);
  expect(goal).toMatchObject({ objective: "Ship it", state: "pursuing", budgetUsd: 5, spentUsd: 0 });
  expect(operations.get(threadId, true).goal).not.toHaveProperty("spentUsd");

  // Compares the number of runs before and after, because a refused prompt must not leave a run
  // behind.
  const refused = async (text: string, error: string) => {
    const runs = count();
    await expect(submit(text)).rejects.toThrow(error);
    expect(count()).toBe(runs);
  };
  await refused("/goal Polish it", "This thread already has a live goal. End it before starting another.");
  await refused("/goal", "Give the goal an objective:");
  await refused("/goal pause", "A new thread goal must include an objective.");
  await refused("/goal resume", "No paused goal to resume.");
  // stopWork is a stub here, so the pause leaves the first run live, and the resume is refused
  // until settle() has ended it.
  command("pause");
  await refused("/goal resume", "Wait for the current work to stop before resuming the goal.");

  settle();
  const runId = randomUUID();
  await submit("/goal resume", runId);
  expect(goals.live(threadId)?.state).toBe("pursuing");
  command("pause");
  // The same run ID is acknowledged as a replay without being carried out again, so the pause that
  // came in between still stands.
  expect(await submit("/goal resume", runId)).toMatchObject({ replay: true });
  expect(goals.live(threadId)?.state).toBe("paused");

  settle();
  expect(command("resume")).toMatchObject({ kind: "resume", message: "Goal resumed.", goal: { state: "pursuing" } });
  expect(controller.runs.listForThread(threadId).at(-1)?.intent.prompt).toBe(
    "Continue working toward the standing goal.",
  );
  operations.dismiss(goal!.id);
  expect(operations.get(threadId)).toEqual({ goal: null });
});

test("a prompt that is cancelled while it waits takes its goal along", async () => {
  const { controller, projectId } = await startScriptedController();
  const conversation = new Conversation(controller);
  // The first run occupies the thread, so the prompt that follows has to wait. Its goal is shown
  // already while it does.
  await conversation.start(projectId, worksOn);
  const runId = await conversation.send([[]], { prompt: "/goal Ship it" });
  const shown = () => controller.request("goalsGet", { threadId: conversation.threadId });
  expect(await shown()).toMatchObject({ goal: { objective: "Ship it" } });
  await controller.request("cancelRun", { runId });
  expect(await shown()).toEqual({ goal: null });
});

test("a command tells what it did, or why it did nothing", async () => {
  const { changed, command, start, stopWork, threadId } = await open();
  await start("Go");
  const nothing = { kind: "error", goal: null };
  const none = "No live goal on this thread. Set one with `/goal <objective>`.";
  expect(command("status")).toEqual({ kind: "status", message: none, goal: null });
  expect(command("pause")).toEqual({ ...nothing, message: "No pursuing goal to pause." });
  expect(command("clear")).toEqual({ ...nothing, message: "No live goal to clear." });
  expect(command("resume")).toEqual({ ...nothing, message: "No paused goal to resume." });
  expect(command("--budget 0 x")).toEqual({ ...nothing, message: "The budget of a goal must be more than $0." });
  expect(command("")).toMatchObject(nothing);
  // Neither the status nor a refusal gets as far as done() or stopWork(): errors are thrown before
  // that, and command() turns them into replies.
  expect(changed).not.toHaveBeenCalled();
  expect(stopWork).not.toHaveBeenCalled();

  const { goal } = command("Ship it\nCriteria: tests pass");
  expect(goal).toMatchObject({ objective: "Ship it", criteria: [{ text: "tests pass", checkKind: "test" }] });
  expect(command("STATUS")).toEqual({ kind: "status", message: null, goal });
  // This error carries the live goal along, taken from the ActiveGoalExists that goals.create()
  // throws. The refusals above carry null.
  expect(command("Polish it")).toEqual({
    kind: "error",
    message: "This thread already has a live goal. `/goal clear` it before setting a new one.",
    goal,
  });
  const cleared = { ...goal, state: "unmet", stopReason: "user_cleared", criteria: [] };
  expect(command("clear")).toEqual({ kind: "clear", message: "Goal cleared (ended as unmet).", goal: cleared });
  // Two changes, for the set and the clear; the refused second objective is not one. Only the
  // clear stops work.
  expect(changed).toHaveBeenCalledTimes(2);
  expect(stopWork.mock.calls).toEqual([[threadId]]);
});

test("evidence shows its text, else its error", async () => {
  const { command, goals, operations, start, threadId } = await open();
  await start("Go");
  const { goal } = command("Ship it\nCriteria:\n- a\n- b\n- c");
  // One case for each outcome: text wins over an error, an error alone is shown, and a text that
  // is not a string counts as missing, which leaves null.
  const found = [{ text: "Seen.", error: "Late." }, { error: "Timed out." }, { text: 1 }];
  found.forEach((evidence, index) => {
    const criterionId = goal!.criteria[index]!.id;
    goals.recordVerification({ goalId: goal!.id, criterionId, status: null, evidence, checkedByRunId: "check" });
  });
  expect(operations.get(threadId).goal?.criteria.map(({ evidence }) => evidence)).toEqual([
    "Seen.",
    "Timed out.",
    null,
  ]);
});

test("a window approves the criteria that a run proposes, and edits and dismisses the goal", async () => {
  const { controller, projectId } = await startScriptedController();
  const conversation = new Conversation(controller);
  const { threadId } = conversation;
  // The cast is for the compiler only. Once the goal is dismissed, this gives null.
  const goal = async () => {
    const reply = await controller.request("goalsGet", { threadId });
    return operations["goals.get"].reply.parse(reply).goal as GoalView;
  };
  const data = { token: "q", prompt: "Are these right?", goalCriteria: ["It works"] };
  // The hang keeps the run alive after its question, so that the question stays pending for the
  // approvals below.
  const queryId = await conversation.start(projectId, [[{ write: { kind: "question.ask", data } }, { hang: true }]]);
  await expect.poll(() => conversation.events(queryId).some(({ kind }) => kind === "question.ask")).toBe(true);
  await controller.request("goalsCommand", { threadId, args: "Ship it" });
  const { id: goalId } = await goal();

  // The approved list has one criterion more than the run proposed. It is the person's list that
  // is stored, without a comparison with the proposal.
  const approval = { threadId, goalId, queryId, token: "q", criteria: ["It works", "Tests pass"] };
  const approve = (change: object) => controller.request("goalsApproveCriteria", { ...approval, ...change });
  await expect(approve({ queryId: randomUUID() })).rejects.toMatchObject({
    message: "This approval request is no longer available.",
    acceptance: "rejected",
  });
  await expect(approve({ token: "p" })).rejects.toThrow(
    "This approval request is stale. Refresh the thread to continue.",
  );
  // The goal is looked up last, but still before the answer is sent, so the question stays open
  // and the valid approval below can use it.
  await expect(approve({ goalId: randomUUID() })).rejects.toThrow(
    "This goal is no longer active. Refresh the thread to see the current goal.",
  );
  expect((await goal()).criteria).toEqual([]);
  // The same numbered text goes to the waiting run and back to the window.
  expect(await approve({})).toEqual({ answer: "Approved success criteria:\n1. It works\n2. Tests pass" });
  const { criteria } = await goal();
  expect(criteria.map(({ ordinal, checkKind }) => [ordinal, checkKind])).toEqual([
    [1, "human"],
    [2, "test"],
  ]);

  const accept = controller.request("goalsAcceptCriterion", { threadId, goalId, criterionId: criteria[0]!.id });
  await expect(accept).rejects.toThrow("This goal is no longer awaiting review.");
  // The hanging run does not end by itself, so it is cancelled and waited for, and the goal is
  // paused, before the settings are edited.
  await controller.request("cancelRun", { runId: queryId });
  await conversation.ended(queryId);
  await controller.request("goalsCommand", { threadId, args: "pause" });
  // A check kind that the person gives is kept: "It works" was classified as human before and is
  // now command. The list replaces both earlier criteria.
  const edited = [{ text: "It works", checkKind: "command" }];
  const settings = { threadId, goalId, objective: "Ship all", criteria: edited, maxTurns: 3, budgetUsd: 2 };
  expect(await controller.request("goalsUpdate", settings)).toBe(null);
  expect(await goal()).toMatchObject({ objective: "Ship all", criteria: edited, maxTurns: 3, budgetUsd: 2 });
  expect(await controller.request("goalsDismiss", { goalId })).toBe(null);
  expect(await goal()).toBe(null);
});
