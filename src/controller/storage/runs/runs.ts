import type { RunIntent, RunStatus } from "#ipc/runs.ts";
import { runIntentSchema } from "#ipc/runs.ts";
import { cutText } from "#shared/cut-text.ts";
import { Refusal } from "#shared/refusal.ts";
import { requestHash } from "../canonical-json.ts";
import type { Run } from "./run.ts";
import { storedIntent } from "./run.ts";
import { RunAttention } from "./run-attention.ts";
import {
  CONCURRENT_ASIDE_BOT_SLUGS,
  CONTEXTUAL_ASK_BOT_SLUG,
  IS_ASIDE,
  IS_ENDED,
  IS_LIVE,
  IS_NO_ASIDE,
  IS_STAGE,
  IS_WORKER,
  WORKER_BOT_SLUG,
} from "./run-kinds.ts";
import type { AcceptedRun } from "./run-records.ts";
import { hashWithFiles } from "./run-records.ts";
import type { StagedAttachment } from "./staged-attachment.ts";

const MAX_PROMPT = runIntentSchema.shape.prompt.maxLength!;
const WORKER_OUTLIVED_MESSAGE = "The run ended before this implementer worker reported its result.";

/** Declines a side question that its conversation cannot take. */
export class ContextualAskRefused extends Refusal {}

/** What a run of the system's own is asked, and by which model it is answered. */
type Task = { id: string; prompt: string; engineId: string; model: string };

/**
 * The store of every run of every thread. It stands on three floors, each of which knows only those below it:
 * `RunRecords` accepts, moves and finds runs, `RunQueue` has the prompts that wait, `RunAttention` what runs need of the
 * person. On top are the runs under and beside a thread's own turns: stages, workers and asides.
 */
export class Runs extends RunAttention {
  /** Writes a stage run under one of the thread's runs. It never queues: its stage service starts it. */
  insertStage({
    id,
    threadId,
    parentRunId,
    botSlug,
    status,
    ...task
  }: Task & { threadId: string; parentRunId: string; botSlug: string; status: "preparing" | "running" }): Run {
    const intent = runIntentSchema.parse({ ...task, mode: "asking" });
    const hash = requestHash({ stage: botSlug, parentRunId, id });
    return this.database.transaction(() => {
      const parent = this.find(parentRunId);
      if (parent?.threadId !== threadId || parent.parentRunId) {
        throw new Error("A stage run belongs to one of its thread's runs.");
      }
      return this.add({ id, threadId, requestHash: hash, intent, status, parentRunId, botSlug });
    });
  }

  /** Writes an aside, which its service starts. */
  insertAside({ id, threadId, botSlug, ...task }: Task & { threadId: string; botSlug: string }): Run {
    if (!CONCURRENT_ASIDE_BOT_SLUGS.some((slug) => slug === botSlug)) throw new Error("Not a concurrent aside.");
    const intent = runIntentSchema.parse({ ...task, mode: "asking" });
    const hash = requestHash({ aside: botSlug, id });
    return this.database.transaction(() => {
      this.assertThread(threadId);
      return this.add({ id, threadId, requestHash: hash, intent, status: "preparing", botSlug });
    });
  }

  /**
   * Writes the run of a worker that a main run dispatched, or finds it when the start is reported again. Null when the
   * start fits no run.
   */
  insertWorker({ id, parentRunId, prompt, ...task }: Task & { parentRunId: string }): Run | null {
    const intent = runIntentSchema.safeParse({
      ...task,
      prompt: cutText(prompt.trim() || "delegated implementation", MAX_PROMPT),
      mode: "implementing",
    }).data;
    if (!intent) return null;
    const hash = requestHash({ worker: id, parentRunId });
    return this.database.transaction(() => {
      const earlier = this.find(id);
      if (earlier) return earlier.parentRunId === parentRunId ? earlier : null;
      const parent = this.find(parentRunId);
      if (!parent || parent.parentRunId) return null;
      const { threadId } = parent;
      return this.add({
        id,
        threadId,
        requestHash: hash,
        intent,
        status: "running",
        parentRunId,
        botSlug: WORKER_BOT_SLUG,
      });
    });
  }

  /** The parent's live workers, oldest first. */
  liveWorkerIds(parentRunId: string): string[] {
    return this.selectIds(`parent_run_id = ? AND ${IS_LIVE} AND ${IS_WORKER}`, parentRunId);
  }

  override endWorkersOf(parentRunId: string, parentStatus: RunStatus): string[] {
    return this.liveWorkerIds(parentRunId).filter((id) => {
      try {
        if (parentStatus === "cancelled") this.transition(id, "cancelled");
        else this.transition(id, "error", WORKER_OUTLIVED_MESSAGE);
        return true;
      } catch {
        return false; // The other workers still have to end; this one does when the controller starts next.
      }
    });
  }

  /** Ends, when the controller starts, the workers whose main run ended without them. Gives their ids. */
  endOrphanedWorkers(): string[] {
    return this.select(
      `${IS_ENDED} AND id IN (SELECT parent_run_id FROM runs WHERE ${IS_LIVE} AND ${IS_WORKER})`,
    ).flatMap(({ id, status }) => this.endWorkersOf(id, status));
  }

  /** The live stage runs of every thread, oldest first. */
  liveStageIds(): string[] {
    return this.selectIds(`${IS_LIVE} AND ${IS_STAGE}`);
  }

  /** Whether a stage, such as a review, holds the thread's queue. */
  hasActiveStage(threadId: string): boolean {
    return this.exists(`thread_id = ? AND ${IS_LIVE} AND ${IS_STAGE} AND ${IS_NO_ASIDE}`, threadId);
  }

  /** The live asides of every thread, all or of one kind, oldest first. */
  liveAsideIds(botSlug?: string): string[] {
    return this.selectIds(`${IS_LIVE} AND ${IS_ASIDE} AND bot_slug = ifnull(?, bot_slug)`, botSlug ?? null);
  }

  /** Accepts a side question of the person, or finds the run that the same request made before. */
  acceptContextualAsk({
    runId,
    threadId,
    intent,
    attachments = [],
    contextualFollowupOfRunId,
  }: {
    runId: string;
    threadId: string;
    intent: RunIntent;
    attachments?: readonly StagedAttachment[];
    /** The newest answer of the side conversation that the question goes on with. */
    contextualFollowupOfRunId?: string | undefined;
  }): AcceptedRun {
    const question = runIntentSchema.parse({ ...intent, mode: "asking" });
    const followup = contextualFollowupOfRunId ?? null;
    const hash = hashWithFiles(
      { contextualAsk: true, threadId, intent: storedIntent(question), followup },
      attachments,
    );
    return this.database.transaction(() => {
      const earlier = this.findRepeated(runId, hash, question);
      if (earlier) return { run: earlier, replay: true };
      this.assertThreadTakesPrompts(threadId);
      // Only the newest answer can be followed up, and another question may have come since the conversation was read.
      if (followup && this.exists("contextual_followup_of_run_id = ?", followup)) {
        throw new ContextualAskRefused(
          "This contextual conversation already has a newer follow-up. Refresh and continue from the latest answer.",
        );
      }
      const run = this.add(
        {
          id: runId,
          threadId,
          requestHash: hash,
          intent: question,
          status: "preparing",
          botSlug: CONTEXTUAL_ASK_BOT_SLUG,
          contextualFollowupOfRunId: followup,
        },
        attachments,
      );
      return { run, replay: false };
    });
  }

  /** The thread's side questions, oldest first. */
  contextualAskRows(threadId: string): Run[] {
    return this.select("thread_id = ? AND parent_run_id IS NULL AND bot_slug = ?", threadId, CONTEXTUAL_ASK_BOT_SLUG);
  }
}
