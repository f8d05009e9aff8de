import type { RunIntent } from "#ipc/runs.ts";
import { runIntentSchema } from "#ipc/runs.ts";
import { Refusal } from "#shared/refusal.ts";
import { requestHash } from "../canonical-json.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { Task } from "./child-runs.ts";
import type { AcceptedRun, NewRuns } from "./new-runs.ts";
import { hashWithFiles } from "./new-runs.ts";
import type { Run } from "./run.ts";
import { storedIntent } from "./run.ts";
import { CONCURRENT_ASIDE_BOT_SLUGS, CONTEXTUAL_ASK_BOT_SLUG, IS_ASIDE, IS_LIVE, kindBeside } from "./run-kinds.ts";
import { runExists, selectRunIds, selectRuns } from "./run-rows.ts";
import type { StagedAttachment } from "./staged-attachment.ts";

/** Declines a side question that its conversation cannot take. */
export class ContextualAskRefused extends Refusal {}

/** The runs beside a thread's work, such as the person's side questions. They wait for nothing and hold up nothing. */
export class Asides {
  readonly #database: Database;
  readonly #sqlite: Connection;
  readonly #newRuns: NewRuns;

  constructor({ database, newRuns }: { database: Database; newRuns: NewRuns }) {
    this.#database = database;
    this.#sqlite = database.sqlite;
    this.#newRuns = newRuns;
  }

  /** Writes an aside, which its service starts. */
  insertAside({ id, threadId, botSlug, ...task }: Task & { threadId: string; botSlug: string }): Run {
    if (!CONCURRENT_ASIDE_BOT_SLUGS.some((slug) => slug === botSlug)) throw new Error("Not a concurrent aside.");
    const intent = runIntentSchema.parse({ ...task, mode: "asking" });
    const hash = requestHash({ aside: botSlug, id });
    return this.#database.transaction(() => {
      this.#newRuns.assertThreadTakesPrompts(threadId);
      const kind = kindBeside(botSlug);
      return this.#newRuns.add({ id, threadId, requestHash: hash, intent, status: "preparing", botSlug, kind });
    });
  }

  /** The live asides of every thread, all or of one kind, oldest first. */
  liveAsideIds(botSlug?: string): string[] {
    return selectRunIds(this.#sqlite, `${IS_LIVE} AND ${IS_ASIDE} AND bot_slug = ifnull(?, bot_slug)`, botSlug ?? null);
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
    const newRuns = this.#newRuns;
    const question = runIntentSchema.parse({ ...intent, mode: "asking" });
    const followup = contextualFollowupOfRunId ?? null;
    const hash = hashWithFiles(
      { contextualAsk: true, threadId, intent: storedIntent(question), followup },
      attachments,
    );
    return this.#database.transaction(() => {
      const earlier = newRuns.findRepeated(runId, hash, question);
      if (earlier) return { run: earlier, replay: true };
      newRuns.assertThreadTakesPrompts(threadId);
      // Only the newest answer can be followed up, and another question may have come since the conversation was read.
      if (followup && runExists(this.#sqlite, "contextual_followup_of_run_id = ?", followup)) {
        throw new ContextualAskRefused(
          "This contextual conversation already has a newer follow-up. Refresh and continue from the latest answer.",
        );
      }
      const run = newRuns.add(
        {
          id: runId,
          threadId,
          requestHash: hash,
          intent: question,
          status: "preparing",
          botSlug: CONTEXTUAL_ASK_BOT_SLUG,
          kind: kindBeside(CONTEXTUAL_ASK_BOT_SLUG),
          contextualFollowupOfRunId: followup,
        },
        attachments,
      );
      return { run, replay: false };
    });
  }

  /** The thread's side questions, oldest first. */
  contextualAskRows(threadId: string): Run[] {
    const isQuestion = "thread_id = ? AND parent_run_id IS NULL AND bot_slug = ?";
    return selectRuns(this.#sqlite, isQuestion, threadId, CONTEXTUAL_ASK_BOT_SLUG);
  }
}
