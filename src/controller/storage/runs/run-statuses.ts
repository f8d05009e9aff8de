import type { RunStatus } from "#ipc/runs.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { laterOf } from "./new-runs.ts";
import type { Run } from "./run.ts";
import type { RunFinder } from "./run-finder.ts";
import { IS_ENDED, IS_LIVE, IS_WORKER, WORKER_BOT_SLUG } from "./run-kinds.ts";
import { selectRunIds, selectRuns } from "./run-rows.ts";

const WORKER_OUTLIVED_MESSAGE = "The run ended before this implementer worker reported its result.";

/** What each status may become; one that leads nowhere is an end. */
const NEXT: Record<RunStatus, readonly RunStatus[]> = {
  queued: ["preparing", "cancelled", "error"],
  preparing: ["running", "error", "cancelled"],
  running: ["done", "error", "cancelled"],
  done: [],
  error: [],
  cancelled: [],
};

/** Who is told of ends, each once it is committed. Neither function may throw. */
export type RunEndListeners = { onEnded(runId: string): void; onWorkerEnded(runId: string): void };

type RunStatusesOptions = { database: Database; finder: RunFinder; listeners: RunEndListeners };

/** Moves runs along their statuses. The workers of a main run end with it. */
export class RunStatuses {
  readonly #options: RunStatusesOptions;
  readonly #sqlite: Connection;

  constructor(options: RunStatusesOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /**
   * Moves a run along its statuses; a move to the status that it has changes nothing. The model is the one that the
   * engine names at the end. This opens a transaction of its own.
   */
  transition(runId: string, to: RunStatus, errorMessage?: string, model?: string): Run {
    const { database, finder, listeners } = this.#options;
    const isEnd = NEXT[to].length === 0;
    const moved = database.transaction(() => {
      const run = finder.get(runId);
      if (run.status === to) return null;
      if (!NEXT[run.status].includes(to)) throw new Error(`A ${run.status} run cannot become ${to}.`);
      const now = laterOf(new Date().toISOString(), run.startedAt ?? run.submittedAt);
      this.#sqlite
        .prepare(
          `UPDATE runs SET status = :to, started_at = coalesce(:startedAt, started_at),
             ended_at = coalesce(:endedAt, ended_at), error_message = coalesce(:errorMessage, error_message),
             model = coalesce(:model, model), pending_attention = iif(:endedAt IS NULL, pending_attention, NULL),
             pending_attention_token = iif(:endedAt IS NULL, pending_attention_token, NULL)
           WHERE id = :runId`,
        )
        .run({
          runId,
          to,
          startedAt: to === "running" ? now : null,
          endedAt: isEnd ? now : null,
          errorMessage: errorMessage ?? null,
          model: isEnd && model ? model : null,
        });
      return run;
    });
    if (moved && isEnd) {
      listeners.onEnded(runId);
      if (!moved.parentRunId) this.endWorkersOf(runId, to);
      else if (moved.botSlug === WORKER_BOT_SLUG) listeners.onWorkerEnded(runId);
    }
    return finder.get(runId);
  }

  /** Ends, when the controller starts, what was accepted and never reached an engine. Gives how many runs that were. */
  failUnstarted(message: string): number {
    const { changes } = this.#sqlite
      .prepare(
        `UPDATE runs SET status = 'error', error_message = ?, ended_at = ?
         WHERE parent_run_id IS NULL AND status IN ('queued', 'preparing') AND engine_dispatch_key IS NULL`,
      )
      .run(message, new Date().toISOString());
    return Number(changes);
  }

  /** The parent's live workers, oldest first. */
  liveWorkerIds(parentRunId: string): string[] {
    return selectRunIds(this.#sqlite, `parent_run_id = ? AND ${IS_LIVE} AND ${IS_WORKER}`, parentRunId);
  }

  /** Ends the workers that outlive their main run, each in a transaction of its own. Gives their ids. */
  endWorkersOf(parentRunId: string, parentStatus: RunStatus): string[] {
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
    // "IS TRUE" keeps SQLite from reading every run that ever ended for the few that are looked for.
    const parents = `id IN (SELECT parent_run_id FROM runs WHERE ${IS_LIVE} AND ${IS_WORKER}) AND (${IS_ENDED}) IS TRUE`;
    return selectRuns(this.#sqlite, parents).flatMap(({ id, status }) => this.endWorkersOf(id, status));
  }
}
