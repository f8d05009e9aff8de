/*
 * Checks the prompts that AutomationRuns submits by itself against temporary stores and a real
 * Admission, with only the goals and the listener mocked. Each test stores some earlier runs,
 * submits through one of the methods, and reads back the stored run for its mode, its model and
 * its origin. Repeats, refusals and rollbacks are told apart by the returned id or null and by how
 * often the listener was notified.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import { temporaryThreads } from "#test/threads.ts";
import { Admission } from "./admission.ts";
import { AutomationRuns } from "./automation-runs.ts";

async function open() {
  const stores = await temporaryThreads();
  const admission = new Admission({ closeDatabase: () => {}, log: () => {} });
  // By default no goal is live but any goal counts as pursued; single tests override this where it
  // matters.
  const goals = { live: vi.fn(() => null), resumeWithRun: vi.fn(), pursuing: vi.fn(() => true) };
  const notifyAccepted = vi.fn();
  return {
    ...stores,
    admission,
    goals,
    notifyAccepted,
    automation: new AutomationRuns({ ...stores, admission, goals, listeners: { notifyAccepted } }),
  };
}

test("a finished turn has one continuation, while its goal is pursued", async () => {
  const { automation, goals, notifyAccepted, runs, start } = await open();
  const chosen = { engineId: "codex/fast", reasoningLevel: "low" } as const;
  const { thread, firstRun } = start({ intent: { prompt: "Go", ...chosen } });
  const turn = { parentRunId: firstRun.id, threadId: thread.id, goalId: randomUUID(), prompt: "Go on" };
  // Holds for one call. That call gives null and stores nothing, so the next one can still create
  // the continuation.
  goals.pursuing.mockReturnValueOnce(false);
  expect(automation.submitGoalContinuation(turn)).toBe(null);

  const runId = automation.submitGoalContinuation(turn)!;
  // The goal is no longer pursued, yet the same id comes back: the run's id is derived from the
  // finished turn, and an earlier run is found before the goal is asked about.
  goals.pursuing.mockReturnValue(false);
  expect(automation.submitGoalContinuation(turn)).toBe(runId);
  expect(runs.get(runId)).toMatchObject({ mode: "implementing", promptOrigin: "automation", status: "queued" });
  expect(runs.get(runId).intent).toMatchObject(chosen);
  // One notification for three calls, since neither the refusal nor the repeat tells the
  // listeners.
  expect(notifyAccepted.mock.calls).toEqual([[thread.id]]);
});

test("a goal is resumed with the thread's last model, or nothing is stored", async () => {
  const { automation, goals, notifyAccepted, runs, start, submit } = await open();
  const { id: threadId } = start().thread;
  expect(() => automation.resumeGoalRun(threadId, false)).toThrow(
    "Choose a model and submit /goal resume to continue.",
  );
  const chosen = { engineId: "codex/fast", reasoningLevel: "low" } as const;
  submit(threadId, chosen);
  // Neither this later prompt nor the contextual ask after it may displace the model chosen above.
  submit(threadId);
  runs.acceptContextualAsk({ runId: randomUUID(), threadId, intent: { prompt: "Why?", engineId: "claude/other" } });
  expect(() => automation.resumeGoalRun(threadId, true)).toThrow(
    "Wait for the current work to stop before resuming the goal.",
  );
  // Fails after the run was inserted in the same transaction, which therefore has to take the run
  // back.
  goals.resumeWithRun.mockImplementationOnce(() => {
    throw new Error("No paused goal to resume.");
  });
  expect(() => automation.resumeGoalRun(threadId, false)).toThrow("No paused goal to resume.");
  // The start and the two submitted prompts make three. A fourth would be the goal turn that
  // should have been rolled back.
  expect(runs.listForThread(threadId)).toHaveLength(3);
  expect(notifyAccepted).not.toHaveBeenCalled();

  const run = runs.get(automation.resumeGoalRun(threadId, false));
  expect(run).toMatchObject({ intent: { ...chosen, mode: "implementing" }, promptOrigin: "manual" });
  expect(goals.resumeWithRun).toHaveBeenLastCalledWith(threadId, run.id, false);

  // A run that ended in error may be repeated. Nobody marks this repeat as unasked, so the missing
  // live goal doesn't stop it.
  runs.transition(run.id, "error");
  expect(runs.get(automation.repeat(run.id))).toMatchObject({ kind: "goal-turn", replaces: run.id });
});

test("a wake-up runs once, as the thread's latest prompt ran, and only while its fire is its own", async () => {
  const { automation, notifyAccepted, runs, start, submit } = await open();
  const { id: threadId } = start({ intent: { prompt: "Go", mode: "implementing" } }).thread;
  const shellEnv = { PATH: "/bin", TOKEN: "secret" };
  // Serves as both the setter, which decides the mode, and the latest prompt, which gives the
  // model and the shell environment. The thread itself began in another mode.
  const setter = submit(threadId, { engineId: "codex/fast", reasoningLevel: "low", mode: "planning", shellEnv });
  const fire = { runId: randomUUID(), threadId, prompt: "Wake up", setterRunId: setter.id };

  // A claim that fails leaves no run behind, so the same fire can still be accepted below.
  expect(automation.submitWakeupRun({ ...fire, claim: () => false })).toBe(null);
  expect(runs.find(fire.runId)).toBe(null);
  expect(automation.submitWakeupRun({ ...fire, claim: () => true })).toBe(fire.runId);
  const claim = vi.fn(() => true);
  // The run exists already, so the answer is null and the claim is not even tried. A repeated goal
  // continuation gives the earlier id instead.
  expect(automation.submitWakeupRun({ ...fire, claim })).toBe(null);
  expect(claim).not.toHaveBeenCalled();

  const run = runs.get(fire.runId);
  expect(run.intent).toMatchObject({ engineId: "codex/fast", reasoningLevel: "low", mode: "planning" });
  expect(runs.shellEnvOf(run)).toEqual(shellEnv);
  expect(notifyAccepted.mock.calls).toEqual([[threadId]]);
});

test("an event of a pull request is followed up where the thread still takes prompts", async () => {
  const { automation, runs, start, threads } = await open();
  const { id: threadId } = start({ intent: { prompt: "Go", engineId: "codex/fast" } }).thread;
  const followUp = { threadId, prompt: "Fix the checks", githubContext: { pullRequest: 7 } };
  expect(runs.get(automation.submitGithubFollowUp(followUp))).toMatchObject({
    status: "queued",
    intent: { engineId: "codex/fast", mode: "implementing" },
    promptOrigin: "automation",
    githubContext: { pullRequest: 7 },
  });
  threads.setArchived(threadId, true);
  expect(() => automation.submitGithubFollowUp(followUp)).toThrow("This thread is archived. Restore it to continue.");
});

test("nothing is accepted during a close", async () => {
  const { admission, automation, everything, start } = await open();
  const { thread, firstRun } = start();
  // A snapshot of the stores, compared at the end to show that the refused submissions wrote
  // nothing.
  const stored = everything();
  // Not awaited, because the closing mark is set before close() returns.
  void admission.close();
  const { id: threadId } = thread;
  const prompt = "Go on";
  const submissions = [
    () => automation.resumeGoalRun(threadId, false),
    () => automation.submitGoalContinuation({ parentRunId: firstRun.id, threadId, goalId: randomUUID(), prompt }),
    () => automation.submitWakeupRun({ runId: randomUUID(), threadId, prompt, claim: () => true }),
    () => automation.submitGithubFollowUp({ threadId, prompt, githubContext: {} }),
  ];
  // These methods throw synchronously instead of returning a rejected promise, as they check the
  // admission without being admitted.
  for (const submission of submissions) expect(submission).toThrow("The local controller is closing.");
  expect(everything()).toEqual(stored);
});
