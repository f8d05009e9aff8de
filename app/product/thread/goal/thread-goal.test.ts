/*
 * Checks the wording of stop reasons, and drives the thread's goal through a fake service without
 * mounting a component. `open` builds a fresh composable with its own mocks, and the tests then
 * change what `get` answers and refresh to bring the goal into another state. The first load
 * starts inside `open` and is asynchronous, so a test that needs the goal at once waits for it.
 * The toast is the one thing shared between tests, and its spies are taken off after each.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope, nextTick, ref, shallowRef } from "vue";
import type { GoalView } from "#ipc/goals.ts";
import { toast } from "#kit/toast.ts";
import type { QuestionAsk } from "#shared/events/asks.ts";
import { stopReasonText } from "./goal-texts.ts";
import { useThreadGoal } from "./thread-goal.ts";

// The rows cover no reason, an exact key, a pattern with two amounts, a note whose trailing space
// is trimmed, and a name that objects inherit, which must come back as it stands.
test.each([
  [null, null],
  ["user_paused", "Automatic continuation is paused. Current work may still finish."],
  ["budget reached ($4.10 of $5)", "Stopped at the spending limit ($4.10 of $5). Adjust limits to continue."],
  ["lead_stopped: wrong repo ", "The project lead stopped this work: wrong repo"],
  ["toString", "toString"],
])("a goal that stopped with %j says %j", (reason, text) => {
  expect(stopReasonText(reason)).toBe(text);
});

/**
 * `as const` keeps "test" a literal, as the type of a criterion's check demands, instead of
 * widening it to string.
 */
const criterion = { ordinal: 1, text: "It works", checkKind: "test", agentDone: false, evidence: null } as const;
const goal: GoalView = {
  id: "goal",
  objective: "Ship",
  state: "pursuing",
  stopReason: null,
  standstill: null,
  budgetUsd: null,
  spentUsd: 1.5,
  maxTurns: 20,
  turnsUsed: 4,
  criteria: [
    { ...criterion, id: "1", status: "proven" },
    { ...criterion, id: "2", status: "unknown" },
  ],
};

// `void` matters here: Vitest takes a function returned from `beforeEach` for a cleanup and would
// call the spy after the test.
beforeEach(() => void vi.spyOn(toast, "show"));
afterEach(() => void vi.restoreAllMocks());

/**
 * The effect scope stands in for a component, so that the watchers and computed values have an
 * owner. The refs and mocks come back with the composable for a test to steer.
 */
function open() {
  const { spentUsd: _, ...progress } = goal;
  // A look at the progress answers as the real one is expected to: without `spentUsd`, and one
  // turn further (5 instead of 4), so that a test can tell which kind of answer is shown.
  const service = {
    get: vi.fn(async (_threadId: string, { progressOnly = false }) => ({
      goal: progressOnly ? { ...progress, turnsUsed: 5 } : goal,
    })),
    command: vi.fn(),
    approveCriteria: vi.fn(async () => ({ answer: "Approved success criteria:\n1. It works" })),
    acceptCriterion: vi.fn(async () => {}),
    dismiss: vi.fn(async () => {}),
    update: vi.fn(async () => {}),
  };
  const isStreaming = ref(false);
  const latestPendingQuestion = shallowRef<QuestionAsk | null>(null);
  const chat = { apply: vi.fn() };
  const followupError = shallowRef<Error | null>(null);
  const scope = effectScope();
  const opened = scope.run(() =>
    useThreadGoal({
      threadId: "thread",
      chat,
      followupBusy: ref(false),
      followupError,
      service,
      isStreaming,
      goalVerifying: ref(false),
      refreshThread: async () => {},
      latestPendingQuestion,
      latestRunId: ref("run"),
      thread: shallowRef({}),
      restreamRun: () => {},
    }),
  )!;
  return { ...opened, service, isStreaming, latestPendingQuestion, chat, followupError };
}

test("a look at the progress keeps what was spent, and a dismissal that failed brings the goal back", async () => {
  const { threadGoal, refreshThreadGoal, dismissThreadGoal, service } = open();
  await vi.waitFor(() => expect(threadGoal.value).toEqual(goal));
  await refreshThreadGoal(true);
  expect(threadGoal.value).toMatchObject({ spentUsd: 1.5, turnsUsed: 5 });

  service.dismiss.mockRejectedValue(new Error("No."));
  // Not awaited yet, because the next check is that the goal disappears before the service has
  // answered.
  const dismissal = dismissThreadGoal();
  expect(threadGoal.value).toBeNull();
  await dismissal;
  // Equal to the whole goal, with 4 turns and not 5: the failed dismissal loads in full, not only
  // the progress.
  expect(threadGoal.value).toEqual(goal);
});

test("what is typed about a goal is asked of it, and a refusal stands in the composer; a new goal is a prompt", async () => {
  const { followupHost, service, followupError, refreshThreadGoal } = open();
  service.command.mockResolvedValue({ kind: "error", message: "No live goal to clear.", goal: null });
  // Stands for the rest of the submission. Whether it is called shows if the text went on as a
  // prompt or was taken here.
  const next = vi.fn(async () => ({ handled: false }) as const);
  const take = followupHost(next);
  expect(await take({ text: "/goal clear" })).toEqual({ handled: true, result: false });
  expect(service.command.mock.calls).toEqual([["thread", "clear"]]);
  expect(followupError.value?.message).toBe("No live goal to clear.");
  const refused = { handled: true, result: false };
  // The goal is pursued and has no standstill, so there is nothing to resume.
  expect(await take({ text: "/goal resume" })).toEqual(refused);
  // Words after "clear" make this the objective of a new goal, which the live one hinders.
  expect(await take({ text: "/goal clear the old carts" })).toEqual(refused);
  expect(followupError.value?.message).toBe("This thread already has a live goal. End it before starting another.");
  expect(await take({ text: "/goal " })).toEqual(refused);
  expect(followupError.value?.message).toMatch(/^Give the goal an objective: \/goal <what you want done>\./);
  expect(next).not.toHaveBeenCalled();
  // The host refreshes before it judges "set" or "resume", so the changed answer counts without a
  // refresh here.
  service.get.mockResolvedValue({ goal: { ...goal, state: "paused" } });
  await take({ text: "/goal resume" });
  service.get.mockResolvedValue({ goal: { ...goal, state: "unmet" } });
  await take({ text: "/goal clear the old carts" });
  expect(next).toHaveBeenCalledTimes(2);
  // The one call is the "clear" at the start; neither the refusals nor the prompts reach the
  // command.
  expect(service.command).toHaveBeenCalledOnce();

  const told = vi.spyOn(toast, "success");
  // A goal is now being set, but the answer still has the id of the old one, so nothing is told.
  await refreshThreadGoal();
  expect(told).not.toHaveBeenCalled();
  service.get.mockResolvedValue({ goal: { ...goal, id: "new", criteria: [] } });
  await refreshThreadGoal();
  // The second refresh finds the same goal and must not tell it again.
  await refreshThreadGoal();
  expect(told.mock.calls).toEqual([["Goal set — the agent will propose acceptance criteria to agree on."]]);
});

test("an earlier prompt goes again without its command while the goal is there that the command would ask for", async () => {
  const { wordsToRepeat, refreshThreadGoal, service } = open();
  const prompts = ["/goal Ship", "/goal Ship", "/goal resume", "Ship"];
  // Paired with the prompts by index. Only the first run has the goal's id, which marks it as the
  // run that set this goal.
  const runIds = [goal.id, "another goal's", "r", "s"];
  const repeated = async (state: GoalView["state"]) => {
    service.get.mockResolvedValue({ goal: { ...goal, state } });
    await refreshThreadGoal();
    return prompts.map((prompt, index) => wordsToRepeat({ runId: runIds[index]!, prompt }));
  };
  expect(await repeated("pursuing")).toEqual(["Ship", "/goal Ship", "resume", "Ship"]);
  // A paused goal is still live, so its objective goes without the command, but "/goal resume" has
  // to resume it again.
  expect(await repeated("paused")).toEqual(["Ship", "/goal Ship", "/goal resume", "Ship"]);
  expect(await repeated("unmet")).toEqual(prompts);
});

test("criteria are approved for the question that proposed them, and for no other, while the goal lives", async () => {
  const { threadGoal, pendingGoalApproval, refreshThreadGoal, approveGoalCriteria, ...rest } = open();
  const { latestPendingQuestion, chat, service } = rest;
  await vi.waitFor(() => expect(threadGoal.value).not.toBeNull());
  // The goal is loaded by now, so it is the absence of a question that makes this fail.
  await expect(approveGoalCriteria(["It works"])).rejects.toThrow("no longer available");
  latestPendingQuestion.value = { token: "t", prompt: "Agreed?", goalCriteria: ["It works"] };
  await nextTick();
  // The list differs from the proposed one: what the person agreed on is sent, not what the
  // question held.
  await approveGoalCriteria(["It works", "It is fast"]);
  expect(service.approveCriteria.mock.lastCall).toEqual([
    { threadId: "thread", goalId: "goal", queryId: "run", token: "t", criteria: ["It works", "It is fast"] },
  ]);
  expect(chat.apply.mock.lastCall?.[1]).toMatchObject({ kind: "question.answered", data: { token: "t" } });

  // The question ref still holds the question, so only the end of the goal below withdraws the
  // approval.
  expect(pendingGoalApproval.value).not.toBeNull();
  service.get.mockResolvedValue({ goal: { ...goal, state: "unmet" } });
  await refreshThreadGoal();
  expect(pendingGoalApproval.value).toBeNull();
});
