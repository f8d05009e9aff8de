import { useDocumentVisibility, useIntervalFn } from "@vueuse/core";
import { computed, type Ref, ref, shallowReadonly, shallowRef, watch } from "vue";
import type { GoalCommandReply, GoalView } from "#ipc/goals.ts";
import type { OperationRequest } from "#ipc/operations.ts";
import { toast } from "#kit/toast.ts";
import { type GoalCommand, parseGoalCommand } from "#lib/goals/goal-command.ts";
import { parseGoalSlashCommand } from "#lib/goals/slash-command.ts";
import type { QuestionAsk } from "#shared/events/asks.ts";
import type { ChatStore } from "../../conversation/store/chat.ts";
import type { SubmitInterceptor } from "../../conversation/submit/followup-submission.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import { isGoalOver, plainWords } from "./goal-texts.ts";

type GoalService = {
  get(threadId: string, options: { progressOnly?: boolean; signal?: AbortSignal }): Promise<{ goal: GoalView | null }>;
  command(threadId: string, args: string): Promise<GoalCommandReply>;
  approveCriteria(request: OperationRequest<"goals.approveCriteria">): Promise<{ answer: string }>;
  acceptCriterion(request: OperationRequest<"goals.acceptCriterion">): Promise<void>;
  dismiss(goalId: string): Promise<void>;
  update(request: OperationRequest<"goals.update">): Promise<void>;
};

type ThreadGoalOptions = {
  threadId: string;
  chat: Pick<ChatStore, "apply">;
  /** Both are shared with the composer. */
  followupBusy: Ref<boolean>;
  followupError: Ref<Error | null>;
  service: GoalService | undefined;
  /** What works now: the thread's runs, or the stage that checks the goal. */
  isStreaming: Readonly<Ref<boolean>>;
  goalVerifying: Readonly<Ref<boolean>>;
  refreshThread(): Promise<unknown>;
  latestPendingQuestion: Readonly<Ref<QuestionAsk | null>>;
  latestRunId: Readonly<Ref<string | null>>;
  /** A change of it says that the thread was loaded again. */
  thread: Readonly<Ref<unknown>>;
  restreamRun(runId: string): void;
};

const POLL_MS = 5_000;
const UNAVAILABLE = "Goals are not available here.";

/** The thread's standing goal: what it is, how far it is, and what the person decides about it. */
export function useThreadGoal(options: ThreadGoalOptions) {
  const { threadId, chat, followupBusy, followupError, service, refreshThread, restreamRun } = options;
  const { isStreaming, goalVerifying, latestPendingQuestion, latestRunId, thread } = options;
  const threadGoal = shallowRef<GoalView | null>(null);
  const goalActionBusy = ref(false);
  const goalSettingsOpen = ref(false);
  let newest = 0;
  /** The last prompt sets a goal, which is told once it is there. */
  let isSetting = false;

  /** Its failure is not told: the goal that is shown stays. */
  async function refreshThreadGoal(progressOnly = false): Promise<void> {
    if (!service) return;
    const current = ++newest;
    try {
      const { goal } = await service.get(threadId, { progressOnly });
      if (current !== newest) return;
      const shown = threadGoal.value;
      // A look at the progress leaves out what was spent.
      const isSame = progressOnly && goal !== null && shown?.id === goal.id && shown.spentUsd !== undefined;
      threadGoal.value = isSame ? { ...goal, spentUsd: shown.spentUsd! } : goal;
      if (!isSetting || !goal || goal.id === shown?.id) return;
      isSetting = false;
      tell({ kind: "set", goal, message: null });
    } catch {}
  }

  const visibility = useDocumentVisibility();
  const isFollowed = computed(
    () => visibility.value === "visible" && (threadGoal.value !== null || isStreaming.value || goalVerifying.value),
  );
  const polling = useIntervalFn(() => void refreshThreadGoal(true), POLL_MS, { immediate: false });
  watch(isFollowed, (follow) => (follow ? polling.resume() : polling.pause()), { immediate: true });
  watch([isStreaming, goalVerifying], ([streams, verifies], [streamed, verified]) => {
    if ((streamed && !streams) || (verified && !verifies)) void refreshThreadGoal();
  });
  watch(thread, () => void refreshThreadGoal(), { immediate: true });

  /** A goal that is over takes no criteria; the question is then answered like any other. */
  const pendingGoalApproval = computed(() => {
    const [question, goal, queryId] = [latestPendingQuestion.value, threadGoal.value, latestRunId.value];
    if (!question?.goalCriteria?.length || !goal || isGoalOver(goal) || !queryId) return null;
    return { question, goal, queryId };
  });

  async function runGoalCommand(args: string): Promise<GoalCommandReply | null> {
    followupError.value = null;
    followupBusy.value = true;
    try {
      if (!service) throw new Error(UNAVAILABLE);
      const reply = await service.command(threadId, args);
      if (reply.kind === "error") fail(reply.message ?? "Goal command failed.");
      else tell(reply);
      await refreshThreadGoal();
      return reply;
    } catch (error) {
      fail(failureMessage(error, "Goal command failed."));
      return null;
    } finally {
      followupBusy.value = false;
    }
  }

  function fail(message: string): void {
    const words = plainWords(message);
    toast.error(words);
    followupError.value = new Error(words);
  }

  const liveGoal = () => (threadGoal.value && !isGoalOver(threadGoal.value) ? threadGoal.value : null);

  /** Why the thread would refuse the command as a prompt, however often it is sent. */
  function hindranceOf(command: GoalCommand): string | null {
    if (command.kind === "error") return command.message;
    const live = liveGoal();
    if (command.kind === "resume")
      return live && (live.state !== "pursuing" || (live.standstill && live.standstill !== "asks"))
        ? null
        : "No paused goal to resume.";
    if (command.kind === "set" && live) return "This thread already has a live goal. End it before starting another.";
    return null;
  }

  async function whileBusy(action: () => Promise<unknown>): Promise<void> {
    goalActionBusy.value = true;
    try {
      await action();
    } finally {
      goalActionBusy.value = false;
    }
  }

  return {
    threadGoal: shallowReadonly(threadGoal),
    goalSettingsOpen,
    goalActionBusy: shallowReadonly(goalActionBusy),
    goalVerifying,
    pendingGoalApproval,
    refreshThreadGoal,
    runGoalCommand,

    /** Takes what is only asked of the goal. One that is set or resumed is a prompt, which begins its work. */
    followupHost:
      (next: SubmitInterceptor): SubmitInterceptor =>
      async (prompt) => {
        isSetting = false;
        const slashCommand = parseGoalSlashCommand(prompt.text);
        if (!slashCommand) return next(prompt);
        const command = parseGoalCommand(slashCommand.args);
        if (command.kind === "set" || command.kind === "resume") {
          followupBusy.value = true;
          await refreshThreadGoal();
          followupBusy.value = false;
        }
        const hindrance = hindranceOf(command);
        if (hindrance !== null) {
          fail(hindrance);
          return { handled: true, result: false };
        }
        isSetting = command.kind === "set";
        if (isSetting || command.kind === "resume") return next(prompt);
        const reply = await runGoalCommand(command.kind);
        return { handled: true, result: reply !== null && reply.kind !== "error" };
      },

    /** The words with which an earlier prompt is sent again: the goal that it set or resumed may still be there. */
    wordsToRepeat({ runId, prompt }: { runId: string; prompt: string }): string {
      const slashCommand = parseGoalSlashCommand(prompt);
      const live = liveGoal();
      if (!slashCommand || !live) return prompt;
      const { kind } = parseGoalCommand(slashCommand.args);
      // A goal has the id of the run that set it.
      const isInForce = kind === "set" ? live.id === runId : kind === "resume" && live.state === "pursuing";
      return isInForce ? slashCommand.args : prompt;
    },

    /** Carries out what the person could also write after `/goal`. */
    goalAction: (args: string) =>
      whileBusy(async () => {
        await runGoalCommand(args);
        await refreshThread();
      }),

    acceptGoalCriterion: (criterionId: string) =>
      whileBusy(async () => {
        const goal = threadGoal.value;
        if (!goal || !service) return;
        try {
          await service.acceptCriterion({ threadId, goalId: goal.id, criterionId });
          await refreshThreadGoal();
          toast.success("Your acceptance was saved.");
        } catch (error) {
          toast.error(failureMessage(error, "Could not save your acceptance."));
        }
      }),

    /** Lets the run that proposed the criteria go on with these. Its failure is for the caller to tell. */
    async approveGoalCriteria(criteria: string[]): Promise<void> {
      const approval = pendingGoalApproval.value;
      if (!approval || !service) {
        throw new Error("This approval request is no longer available. Refresh the thread.");
      }
      const { goal, queryId, question } = approval;
      const { token } = question;
      const { answer } = await service.approveCriteria({ threadId, goalId: goal.id, queryId, token, criteria });
      chat.apply(queryId, { kind: "question.answered", data: { token, answer, answeredAt: Date.now() } });
      await refreshThreadGoal();
      restreamRun(queryId);
    },

    async dismissThreadGoal(): Promise<void> {
      const goal = threadGoal.value;
      if (!goal || !service) return;
      newest++;
      threadGoal.value = null;
      await service.dismiss(goal.id).catch(() => refreshThreadGoal());
    },

    /** Its failure is for the caller to tell. */
    async updateGoal(settings: Omit<OperationRequest<"goals.update">, "threadId" | "goalId">): Promise<void> {
      if (!service) throw new Error(UNAVAILABLE);
      await service.update({ threadId, goalId: threadGoal.value!.id, ...settings });
      await refreshThreadGoal();
    },
  };
}

function tell({ kind, goal, message }: GoalCommandReply): void {
  if (kind === "status" && goal) {
    const proven = goal.criteria.filter(({ status }) => status === "proven").length;
    toast.info(
      `Goal is ${goal.state} — ${proven}/${goal.criteria.length} criteria proven, turn ${goal.turnsUsed}/${goal.maxTurns}.`,
    );
  } else if (kind === "set") {
    toast.success(
      goal?.criteria.length
        ? "Goal set — starting work on it."
        : "Goal set — the agent will propose acceptance criteria to agree on.",
    );
  } else if (message) {
    const words = plainWords(message);
    if (kind === "status") toast.info(words);
    else toast.success(words);
  }
}
