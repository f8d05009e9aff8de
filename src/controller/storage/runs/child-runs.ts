import { runIntentSchema } from "#ipc/runs.ts";
import { cutText } from "#shared/cut-text.ts";
import { requestHash } from "../canonical-json.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { NewRuns } from "./new-runs.ts";
import type { Run } from "./run.ts";
import type { RunFinder } from "./run-finder.ts";
import { IS_LIVE, IS_NO_ASIDE, IS_STAGE, kindBeside, WORKER_BOT_SLUG } from "./run-kinds.ts";
import { runExists, selectRunIds } from "./run-rows.ts";

const MAX_PROMPT = runIntentSchema.shape.prompt.maxLength!;

/** What a run of the system's own is asked, and by which model it is answered. */
export type Task = { id: string; prompt: string; engineId: string; model: string };

type ChildRunsOptions = { database: Database; finder: RunFinder; newRuns: NewRuns };

/** The runs under a main run: stages, such as a review, and the workers that it dispatched. */
export class ChildRuns {
  readonly #options: ChildRunsOptions;
  readonly #sqlite: Connection;

  constructor(options: ChildRunsOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /** Writes a stage run under one of the thread's runs. It never queues: its stage service starts it. */
  insertStage({
    id,
    threadId,
    parentRunId,
    botSlug,
    status,
    ...task
  }: Task & { threadId: string; parentRunId: string; botSlug: string; status: "preparing" | "running" }): Run {
    const { database, finder, newRuns } = this.#options;
    const intent = runIntentSchema.parse({ ...task, mode: "asking" });
    const hash = requestHash({ stage: botSlug, parentRunId, id });
    return database.transaction(() => {
      const parent = finder.find(parentRunId);
      if (parent?.threadId !== threadId || parent.parentRunId) {
        throw new Error("A stage run belongs to one of its thread's runs.");
      }
      const kind = kindBeside(botSlug);
      return newRuns.add({ id, threadId, requestHash: hash, intent, status, parentRunId, botSlug, kind });
    });
  }

  /**
   * Writes the run of a worker that a main run dispatched, or finds it when the start is reported again. Null when the
   * start fits no run.
   */
  insertWorker({ id, parentRunId, prompt, ...task }: Task & { parentRunId: string }): Run | null {
    const { database, finder, newRuns } = this.#options;
    const intent = runIntentSchema.safeParse({
      ...task,
      prompt: cutText(prompt.trim() || "delegated implementation", MAX_PROMPT),
      mode: "implementing",
    }).data;
    if (!intent) return null;
    const hash = requestHash({ worker: id, parentRunId });
    return database.transaction(() => {
      const earlier = finder.find(id);
      if (earlier) return earlier.parentRunId === parentRunId ? earlier : null;
      const parent = finder.find(parentRunId);
      if (!parent || parent.parentRunId) return null;
      const { threadId } = parent;
      return newRuns.add({
        id,
        threadId,
        requestHash: hash,
        intent,
        status: "running",
        parentRunId,
        botSlug: WORKER_BOT_SLUG,
        kind: kindBeside(WORKER_BOT_SLUG),
      });
    });
  }

  /** The live stage runs of every thread, oldest first. */
  liveStageIds(): string[] {
    return selectRunIds(this.#sqlite, `${IS_LIVE} AND ${IS_STAGE}`);
  }

  /** Whether a stage, such as a review, holds the thread's queue. */
  hasActiveStage(threadId: string): boolean {
    return runExists(this.#sqlite, `thread_id = ? AND ${IS_LIVE} AND ${IS_STAGE} AND ${IS_NO_ASIDE}`, threadId);
  }
}
