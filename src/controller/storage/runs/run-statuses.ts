import type { RunStatus } from "#ipc/runs.ts";
import type { EndCause } from "#shared/product/run-rules.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { laterOf } from "./new-runs.ts";
import type { Run } from "./run.ts";
import type { RunFinder } from "./run-finder.ts";
import { IS_ASIDE, IS_ENDED, IS_LIVE, IS_MAIN_RUN, IS_WORKER, WORKER_BOT_SLUG, whereRule } from "./run-kinds.ts";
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

const TOO_MANY_STARTS =
  "Tarnwick closed each time before this run started, so it no longer begins by itself. Retry to run it.";
/** What ends the application each time that it begins must not begin forever. */
export const MOST_STARTS = 3;

const USUAL_CAUSES = { done: "done", error: "failed", cancelled: "stopped" } as const;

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
   * engine names at the end. The cause is for ends that the status does not explain. This opens a transaction of its own.
   */
  transition(runId: string, to: RunStatus, errorMessage?: string, model?: string, cause?: EndCause): Run {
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
             model = coalesce(:model, model), end_cause = :cause, pending_attention = iif(:endedAt IS NULL, pending_attention, NULL),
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
          cause: isEnd ? (cause ?? USUAL_CAUSES[to as keyof typeof USUAL_CAUSES]) : null,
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

  /**
   * Ends, when the controller starts, what was accepted and never reached an engine. Gives how many runs that were. What
   * waits for a run that may have its engine still goes on waiting, and so does what nobody else would ask for again.
   */
  failUnstarted(message: string): number {
    const isLeft = "parent_run_id IS NULL AND status IN ('queued', 'preparing') AND engine_dispatch_key IS NULL";
    const waitsOn = whereRule("cutOff", "waits", "again");
    const now = new Date().toISOString();
    return this.#options.database.transaction(() => {
      this.#sqlite.exec(
        `UPDATE runs SET cut_starts = cut_starts + (status = 'preparing'), status = 'queued'
         WHERE ${isLeft} AND ${waitsOn}`,
      );
      const { changes } = this.#sqlite
        .prepare(
          `UPDATE runs SET status = 'error', ended_at = :now, end_cause = iif(cut_starts < ${MOST_STARTS}, 'quit', 'failed'),
             error_message = iif(cut_starts < ${MOST_STARTS}, :message, '${TOO_MANY_STARTS}')
           WHERE ${isLeft} AND (cut_starts >= ${MOST_STARTS} OR NOT ${waitsOn} AND (${IS_ASIDE} OR NOT EXISTS (
             SELECT 1 FROM runs AS working WHERE working.thread_id = runs.thread_id AND working.parent_run_id IS NULL
               AND working.status IN ('preparing', 'running') AND working.engine_dispatch_key IS NOT NULL)))`,
        )
        .run({ message, now });
      return Number(changes);
    });
  }

  /** The runs that the application's end has cut off, that are to begin anew, and after which nothing has begun yet. */
  cutOffIds(runId?: string): string[] {
    const isMeant = runId === undefined ? "" : "id = ? AND";
    // The plus has SQLite look at the few runs of the thread, in place of all that came later.
    return selectRunIds(
      this.#sqlite,
      `${isMeant} end_cause IN ('quit', 'lost') AND ${whereRule("cutOff", "again")}
         AND NOT EXISTS (SELECT 1 FROM runs AS newer WHERE newer.replaces = runs.id)
         AND NOT EXISTS (SELECT 1 FROM runs AS newer WHERE newer.thread_id = runs.thread_id
           AND +newer.rowid > runs.rowid AND ${IS_MAIN_RUN} AND started_at IS NOT NULL)`,
      ...(runId === undefined ? [] : [runId]),
    );
  }

  /**
   * Whether a run that was cut off may begin once more. The last time it counts as failed, so that the person hears of it:
   * it may be what brings the application down.
   */
  mayBeginAnew(runId: string): boolean {
    const { cuts } = this.#sqlite
      .prepare(
        `WITH RECURSIVE earlier(id, replaces) AS (
           SELECT id, replaces FROM runs WHERE id = ? UNION ALL
           SELECT runs.id, runs.replaces FROM runs JOIN earlier ON runs.id = earlier.replaces
             WHERE runs.end_cause IN ('quit', 'lost')
         ) SELECT count(*) AS cuts FROM earlier`,
      )
      .get(runId) as { cuts: number };
    if (cuts < MOST_STARTS) return true;
    this.#sqlite.prepare("UPDATE runs SET end_cause = 'failed' WHERE id = ?").run(runId);
    return false;
  }

  /** Lets a run that was about to start wait again. */
  putBack(runId: string): void {
    this.#sqlite
      .prepare(
        "UPDATE runs SET status = 'queued' WHERE id = ? AND status = 'preparing' AND engine_dispatch_key IS NULL",
      )
      .run(runId);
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
