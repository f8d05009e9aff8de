import type { InjectionKey, Ref } from "vue";
import type { PermissionAsk, QuestionAsk } from "#shared/events/asks.ts";
import type { staleThreadData } from "../../conversation/live/stale-thread-data.ts";
import type { AnswerAvailability, useRunAnswers } from "../../conversation/submit/run-answers.ts";
import type { useRunCancel } from "../../conversation/submit/run-cancel.ts";
import type { QueuedRunItem } from "../queued/queued-runs.ts";
import type { useTodoPanel } from "../todo/todo-panel.ts";

/** What stands above the composer: what the thread waits for, and what waits for the thread. */
export type ThreadComposerDocks = ReturnType<typeof staleThreadData> &
  ReturnType<typeof useTodoPanel> &
  Pick<ReturnType<typeof useRunAnswers>, "answerQuestion" | "answerPermission"> &
  Pick<ReturnType<typeof useRunCancel>, "cancelRun" | "cancelQueuedRun" | "cancellingQueuedRunIds"> & {
    latestRunId: Readonly<Ref<string | null>>;
    latestPendingQuestion: Readonly<Ref<QuestionAsk | null>>;
    questionAnswerAvailability: Readonly<Ref<AnswerAvailability>>;
    latestPendingPermission: Readonly<Ref<PermissionAsk | null>>;
    permissionAnswerAvailability: Readonly<Ref<AnswerAvailability>>;
    queuedRunItemsForFooter: Readonly<Ref<readonly QueuedRunItem[]>>;
    /** Opens a queued prompt to be read and changed. */
    selectQueuedRun(runId: string): void;
    /** Where the person goes on once a dock is dealt with, and gone. */
    focusComposer(): void;
  };
export const threadComposerDocksKey: InjectionKey<ThreadComposerDocks> = Symbol("tarn.thread-composer-docks");
