import type { RunIntent } from "#ipc/runs.ts";
import { runIntentSchema, runSettingsSchema } from "#ipc/runs.ts";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import { checked } from "../base/checked.ts";
import type { AttachmentFile, RunAttachments } from "../storage/attachments.ts";
import type { Database } from "../storage/database.ts";
import type { LocalGoals } from "../storage/goals/goals.ts";
import type { AcceptedRun } from "../storage/runs/new-runs.ts";
import type { Runs } from "../storage/runs/runs.ts";
import type { Threads } from "../storage/threads/threads.ts";
import type { Admission } from "./admission.ts";
import { acceptGoalPrompt } from "./goal-prompts.ts";
import type { Listeners } from "./listeners.ts";
import { withAttachments } from "./with-attachments.ts";

/** A prompt for a thread. The id of its run makes sending it again harmless. */
export type Submission = {
  runId: string;
  threadId: string;
  intent?: unknown;
  attachments?: unknown;
  /** Absent keeps those of the thread, null clears them. */
  runSettings?: unknown;
};

/** A question beside the thread's work; it may go on from an earlier one's answer. */
export type SideQuestion = Omit<Submission, "runSettings"> & { contextualFollowupOfRunId?: string | undefined };

type RunsFacadeOptions = {
  admission: Admission;
  database: Database;
  runs: Runs;
  threads: Threads;
  attachments: RunAttachments;
  goals: LocalGoals;
  listeners: Listeners;
};

/** The person's prompts to threads that exist, and what is read of a run. */
export class RunsFacade {
  readonly #options: RunsFacadeOptions;

  constructor(options: RunsFacadeOptions) {
    this.#options = options;
  }

  /** Accepts a prompt, or finds the run that the same request made before. */
  submitRun({ runId, threadId, intent: request, attachments, runSettings }: Submission): Promise<AcceptedRun> {
    const { admission, attachments: files, database, goals, listeners, runs, threads } = this.#options;
    return admission.admit(async () => {
      const asked = checked(runIntentSchema, request);
      const intent = withSelectedModel(asked, threads.starterChoices(threadId)?.modelSelection);
      const settings = checked(runSettingsSchema.optional(), runSettings);
      const accepted = await withAttachments(files, runId, attachments, (staged) =>
        database.transaction(() => {
          // They hold for this prompt too. A repeated request must not undo what came after the first one.
          if (settings !== undefined && !runs.find(runId)) threads.setRunSettings(threadId, settings);
          const stored = runs.insert(runId, threadId, intent, staged);
          if (stored.replay) return stored;
          acceptGoalPrompt(goals, threadId, runId, intent.prompt);
          threads.nameUntitled(threadId, intent.prompt);
          return stored;
        }),
      );
      listeners.notifyAccepted(threadId);
      return accepted;
    });
  }

  /** Accepts a question beside the thread's work, or finds its run. */
  acceptContextualAsk({
    runId,
    threadId,
    intent: request,
    attachments,
    contextualFollowupOfRunId,
  }: SideQuestion): Promise<AcceptedRun> {
    const { admission, attachments: files, listeners, runs } = this.#options;
    return admission.admit(async () => {
      const intent = checked(runIntentSchema, request);
      const accepted = await withAttachments(files, runId, attachments, (staged) =>
        runs.acceptContextualAsk({ runId, threadId, intent, attachments: staged, contextualFollowupOfRunId }),
      );
      if (!accepted.replay) listeners.notifyChanged(threadId);
      return accepted;
    });
  }

  runAttachment(runId: string, attachmentId: string): Promise<AttachmentFile> {
    const { admission, attachments } = this.#options;
    return admission.admit(() => {
      const file = attachments.content(runId, attachmentId);
      if (!file) throw new Error("Attachment not found.");
      return file;
    });
  }
}

/** The prompt with the model that its thread was made for, unless it names one itself. */
function withSelectedModel(intent: RunIntent, selection: ModelSelection | undefined): RunIntent {
  if (intent.engineId || selection?.kind !== "model") return intent;
  const { engineId, reasoningLevel, speed } = selection;
  const chosen = reasoningLevel === "auto" ? undefined : reasoningLevel;
  return { ...intent, engineId, reasoningLevel: chosen ?? intent.reasoningLevel, speed: speed ?? intent.speed };
}
