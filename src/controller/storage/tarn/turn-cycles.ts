import type { EndCause } from "#shared/product/run-rules.ts";
import { CUT_OFF_CAUSES } from "#shared/product/run-rules.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { AutonomySettings } from "./autonomy-settings.ts";
import type { TarnClock } from "./clock.ts";
import { DAY_MS } from "./clock.ts";
import type { CycleStart, RunningCycle, TarnCycles } from "./cycles.ts";
import type { TarnReviews } from "./reviews.ts";
import type { TarnTurn, TurnQueue } from "./turn-queue.ts";

/** How long a review waits that was not let in: what held it back may be over soon. */
const HELD_MS = 30_000;
/** After so many tries the next one comes a day later. */
const QUICK_RETRIES = 2;
export const NO_REPLY = "Tarn ended without a reply. Send a message to try again.";

type EndedRun = { status: "done" | "error" | "cancelled"; error: string | null; endCause: EndCause | null };

type Retry = {
  /** In milliseconds. */
  delay?: number;
  /** Else nothing went wrong with the turn itself, and the try does not count. */
  isFailure?: boolean;
};

type TurnCyclesOptions = {
  database: Database;
  turns: TurnQueue;
  settings: AutonomySettings;
  cycles: TarnCycles;
  reviews: TarnReviews;
  clock: TarnClock;
};

/** Leads each turn through its cycle. No message and no worker's news is lost on the way, whatever becomes of the run. */
export class TurnCycles {
  readonly #options: TurnCyclesOptions;
  readonly #sqlite: Connection;

  constructor(options: TurnCyclesOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /**
   * Begins the cycle of a turn whose run is being accepted; the caller holds that transaction. The turn answers every
   * message and every worker's news up to `capturedThrough`, the last that its prompt has seen.
   */
  started(turn: TarnTurn, capturedThrough: number): void {
    const { clock, cycles, turns } = this.#options;
    const { id: turnId, scopeKey } = turn;
    const cycleId = turn.cycleId ?? this.#addCycle(turn);
    const seen = this.#sqlite
      .prepare(
        `SELECT id FROM tarn_turns WHERE id = :turnId OR (scope_key = :scopeKey AND status = 'pending'
           AND origin IN ('human', 'worker') AND rowid <= :capturedThrough)`,
      )
      .all({ turnId, scopeKey, capturedThrough }) as { id: string }[];
    for (const { id } of seen) {
      this.#sqlite.prepare("INSERT OR IGNORE INTO tarn_turn_claims (cycle_id, turn_id) VALUES (?, ?)").run(cycleId, id);
      turns.cover(id);
    }
    this.#noteLastStart(scopeKey, cycles.start(cycleId));
    this.#sqlite
      .prepare(
        `UPDATE tarn_autonomy_events SET consumed_at = :now, turn_id = :turnId
         WHERE scope_key = :scopeKey AND consumed_at IS NULL AND ifnull(turn_id, :turnId) = :turnId`,
      )
      .run({ now: clock.instant(), turnId, scopeKey });
    this.#sqlite
      .prepare(
        `UPDATE tarn_autonomy SET blocked_reason = NULL, last_run_outcome = 'started', last_run_reason = NULL
         WHERE scope_key = ?`,
      )
      .run(scopeKey);
  }

  /** Notes that a turn could not start, and sees to it that what it was for is tried again. */
  failedTurn(turn: TarnTurn, error: string): void {
    const { cycles, database, settings } = this.#options;
    const { id: turnId, scopeKey, cycleId, origin } = turn;
    database.atomically(() => {
      if (cycleId) cycles.end(cycleId, "failed", error);
      else
        cycles.add({
          scopeKey,
          turnId,
          origin,
          status: "failed",
          reason: "Review could not start",
          settingsRevision: settings.revision(scopeKey),
          error,
        });
      this.#sqlite
        .prepare("UPDATE tarn_autonomy_events SET turn_id = NULL WHERE turn_id = ? AND consumed_at IS NULL")
        .run(turnId);
      if (isMessage(turn)) this.#retry(turn, error);
    });
  }

  /** Ends the cycle of a run that is over. Call it when the run's answer, if it gave one, is posted. */
  settled(runId: string): void {
    const { cycles, database, turns } = this.#options;
    database.atomically(() => {
      const cycle = cycles.cycleForRun(runId);
      if (cycle?.status !== "pending" && cycle?.status !== "running") return;
      const run = this.#sqlite
        .prepare("SELECT status, error_message AS error, end_cause AS endCause FROM runs WHERE id = ?")
        .get(runId);
      const { status, error, endCause } = run as EndedRun;
      const hasReplied = turns.replyOf(runId) !== null;
      const isCalledOff = cycle.startedAt === null;
      // Nothing has failed, however often the person pauses or quits: what was not answered yet is taken up when they let
      // Tarn go on.
      if (isCalledOff || CUT_OFF_CAUSES.has(endCause)) {
        if (hasReplied) cycles.end(cycle.id, "completed", null);
        else this.#release(cycle, error, { isHeld: isCalledOff && status === "error" });
        return;
      }
      const problem = cycle.error ?? error;
      cycles.end(cycle.id, hasReplied || status === "done" ? "completed" : "failed", problem);
      if (hasReplied) return;
      if (status === "error") {
        this.#releaseEvents(cycle);
        this.#retryClaimed(cycle, problem ?? "Review failed.");
      } else if (status === "done") {
        // Its own turn fails for all to see. The others count as answered, and nobody would ever tell of them.
        this.#retryClaimed(cycle, NO_REPLY, { exceptId: cycle.turnId });
      } else if (cycle.error !== null) {
        this.#retryClaimed(cycle, cycle.error);
      }
    });
  }

  /** Puts everything back that a review was for which was not let in, or ended by a pause or a quit. It counts for no allowance. */
  #release(cycle: RunningCycle, runError: string | null, { isHeld = true } = {}): void {
    const { cycles, reviews } = this.#options;
    const reason = cycle.error ?? runError ?? "Pending work is held until admission is available.";
    cycles.hold(cycle.id, reason);
    cycles.end(cycle.id, "skipped", reason);
    // Else the next try would find its own look at the work, and nothing new in it.
    this.#noteLastStart(cycle.scopeKey, cycles.lastStarted(cycle.scopeKey));
    this.#releaseEvents(cycle);
    this.#retryClaimed(cycle, isHeld ? reason : null, { delay: isHeld ? HELD_MS : 0, isFailure: false });
    if (isHeld) reviews.block(cycle.scopeKey, reason);
  }

  #addCycle(turn: TarnTurn): string {
    const { cycles, reviews, settings, turns } = this.#options;
    const { id: turnId, scopeKey, origin } = turn;
    settings.ensureSettings(scopeKey);
    const settingsRevision = settings.revision(scopeKey);
    const cycleId = cycles.add({
      scopeKey,
      turnId,
      origin,
      status: "pending",
      reason: origin === "worker" ? "Worker outcome" : "Human direction",
      snapshotHash: reviews.snapshot(scopeKey),
      settingsRevision,
    });
    turns.setCycle(turnId, cycleId, settingsRevision);
    return cycleId;
  }

  /** Lets the cycle's events ask for a review again. Of the scheduled ones a scope has only one that waits. */
  #releaseEvents({ turnId, eventId }: RunningCycle): void {
    const release = this.#sqlite.prepare(
      `UPDATE OR IGNORE tarn_autonomy_events SET consumed_at = NULL, turn_id = NULL
       WHERE turn_id = :turnId AND (id IS :eventId) = :isOwn AND (origin = 'scheduled' OR :isOwn)`,
    );
    for (const isOwn of [0, 1]) release.run({ turnId, eventId, isOwn });
  }

  #retryClaimed(
    cycle: RunningCycle,
    error: string | null,
    { exceptId = "", ...how }: Retry & { exceptId?: string } = {},
  ) {
    const claimed = this.#sqlite
      .prepare("SELECT turn_id AS id FROM tarn_turn_claims WHERE cycle_id = ? AND turn_id <> ? ORDER BY rowid")
      .all(cycle.id, exceptId) as { id: string }[];
    for (const { id } of claimed) {
      const turn = this.#options.turns.get(id)!;
      if (isMessage(turn)) this.#retry(turn, error, how);
    }
  }

  #retry(
    turn: TarnTurn,
    error: string | null,
    { delay = turn.retryAttempt >= QUICK_RETRIES ? DAY_MS : 0, isFailure = true }: Retry = {},
  ): void {
    const { clock, reviews, turns } = this.#options;
    const { scopeKey, postId, humanPostId, origin, retryAttempt } = turn;
    turns.add({
      scopeKey,
      postId,
      humanPostId,
      origin,
      retryAttempt: retryAttempt + Number(isFailure),
      error,
      notBefore: delay > 0 ? clock.instant(delay) : null,
    });
    if (delay === DAY_MS) reviews.block(scopeKey, THREE_FAILED);
  }

  #noteLastStart(scopeKey: string, last: CycleStart | null): void {
    this.#sqlite
      .prepare("UPDATE tarn_autonomy SET last_cycle_at = ?, last_snapshot = ? WHERE scope_key = ?")
      .run(last?.startedAt ?? null, last?.snapshotHash ?? null, scopeKey);
  }
}

const THREE_FAILED =
  "Three review attempts failed. Pending direction is preserved; Run now or new direction can retry after the cause is fixed.";

/** Whether somebody waits for an answer: a review that nobody asked for comes again by itself. */
const isMessage = ({ origin }: TarnTurn) => origin === "human" || origin === "worker";
