/*
 * Turns the wish for a review into a queued turn in two steps, with a table of events between
 * them. `enqueue`, which `due` calls for a cadence that has come round, only writes an event;
 * `materialize` later decides what becomes of it. An event can stay waiting, be used up by a
 * skipped cycle, or be tied to a turn and a pending cycle. The scope's row in `tarn_autonomy`
 * keeps the last outcome and the reason for a block, and the steps overwrite both.
 */
import { randomUUID } from "node:crypto";
import { COORDINATOR_BOT } from "#lib/bots/coordination-agents.ts";
import { nextCronFire } from "#lib/thread-wakeups/cron.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { TarnAdmission } from "./admission.ts";
import type { AutonomySettings } from "./autonomy-settings.ts";
import type { TarnClock } from "./clock.ts";
import type { TarnCycles } from "./cycles.ts";
import { TarnRefused } from "./refused.ts";
import type { ScopeTopics } from "./scope-topics.ts";
import type { TarnScopes } from "./scopes.ts";
import { IS_OPEN_SCOPE } from "./scopes.ts";
import { projectSnapshot } from "./snapshot.ts";
import type { TurnQueue } from "./turn-queue.ts";

/**
 * One call of `materialize` takes up this many events at most, oldest first; the rest stay in the
 * table for a later call.
 */
const MOST_EVENTS = 100;
/**
 * Counts for a single event and, with scheduled reviews, for the whole scope: after 2 failures a
 * review still goes ahead, at 3 it is held.
 */
const MOST_FAILURES = 3;

type ReviewOrigin = "scheduled" | "manual";

/** The wish for a review: the cadence has come round, or the person chose "Run now". */
type ReviewEvent = {
  id: string;
  scopeKey: string;
  origin: ReviewOrigin;
  reason: string;
  force: 0 | 1;
};

export type ReviewsOptions = {
  database: Database;
  scopes: TarnScopes;
  topics: ScopeTopics;
  turns: TurnQueue;
  settings: AutonomySettings;
  cycles: TarnCycles;
  admission: TarnAdmission;
  clock: TarnClock;
};

/** The reviews that nobody's message asks for: each waits as an event until the scope is free, and becomes a turn. */
export class TarnReviews {
  readonly #options: ReviewsOptions;
  readonly #sqlite: Connection;

  constructor(options: ReviewsOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /**
   * Records the wish and starts nothing. Manual events may pile up, while a scheduled one is
   * dropped if the scope already has one that is not consumed.
   */
  enqueue(
    scopeKey: string,
    origin: ReviewOrigin,
    reason: string,
    requestId: string | null = null,
    force = false,
  ): void {
    const { clock, database, settings } = this.#options;
    database.atomically(() => {
      // The outcome is written by an UPDATE, which would change nothing for a scope without a row,
      // so this comes first.
      settings.ensureSettings(scopeKey);
      // A repeated request leaves before the insert and the note, so sending it twice neither adds
      // an event nor resets the outcome to "queued".
      if (requestId && this.#isRepeated(requestId, { scopeKey, origin, force: Number(force) as 0 | 1 })) return;
      const waiting = this.#sqlite.prepare(
        "SELECT 1 FROM tarn_autonomy_events WHERE scope_key = ? AND origin = 'scheduled' AND consumed_at IS NULL",
      );
      // An event whose turn is queued but whose `consumed_at` is still null counts as waiting too.
      if (origin === "scheduled" && waiting.get(scopeKey)) return;
      this.#sqlite
        .prepare(
          `INSERT INTO tarn_autonomy_events (id, scope_key, origin, reason, request_id, force, created_at)
           VALUES (?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(randomUUID(), scopeKey, origin, reason, requestId, Number(force), clock.instant());
      this.#noteOutcome(scopeKey, "queued", reason);
    });
  }

  /** Asks for the reviews whose time has come. However many were missed meanwhile, each scope gets one. */
  due(): void {
    const { clock, database, settings } = this.#options;
    // The new wake time and the event are written together. Were only the first kept, the review
    // would be lost.
    database.transaction(() => {
      const now = clock.instant();
      const cadences = this.#sqlite
        .prepare(
          `SELECT scope_key AS scopeKey, next_wake_at AS wakeAt
           FROM tarn_autonomy JOIN tarn_scopes AS scope USING (scope_key)
           WHERE next_wake_at IS NOT NULL AND ${IS_OPEN_SCOPE}`,
        )
        .all() as { scopeKey: string; wakeAt: string }[];
      for (const { scopeKey, wakeAt } of cadences) {
        const { state, cadenceCron: expression, cadenceTimezone: timezone } = settings.settings(scopeKey);
        // The wake time stays untouched here, so one that passes during a pause comes due in the
        // first call after it.
        if (state !== "active" || !expression) continue;
        // Counts from now and not from the missed wake, which folds missed reviews into one:
        // hourly, with a wake at 09:00 and now 12:30, the next is 13:00 and one event is written.
        // Null clears the wake, and the query then passes over the scope.
        const next = nextCronFire({ expression, timezone }, new Date(now))?.toISOString() ?? null;
        const isDue = wakeAt <= now;
        // A later wake than the next one comes from a clock that was set back.
        if (!isDue && (next === null || wakeAt <= next)) continue;
        // With the clock set back to 10:10 and a stored wake of 15:00, an hourly cadence moves to
        // 11:00 here without an event.
        this.#sqlite.prepare("UPDATE tarn_autonomy SET next_wake_at = ? WHERE scope_key = ?").run(next, scopeKey);
        if (isDue) this.enqueue(scopeKey, "scheduled", "Scheduled review");
      }
    });
  }

  /** Makes turns of the waiting events, as far as their scopes are free for a review and it would find anything new. */
  materialize(): void {
    // Events of a scope that is off or whose project is removed stay in the table and are found
    // again once it is open.
    const events = this.#sqlite
      .prepare(
        `SELECT event.id, event.scope_key AS scopeKey, origin, reason, force
         FROM tarn_autonomy_events AS event JOIN tarn_scopes AS scope USING (scope_key)
         WHERE turn_id IS NULL AND consumed_at IS NULL AND ${IS_OPEN_SCOPE}
         ORDER BY created_at, event.rowid LIMIT ${MOST_EVENTS}`,
      )
      .all() as ReviewEvent[];
    const errors: unknown[] = [];
    for (const event of events) {
      try {
        this.#materialize(event);
      } catch (error) {
        // The other scopes get their reviews all the same.
        errors.push(error);
      }
    }
    if (errors.length > 0) throw errors[0];
  }

  /**
   * The order matters: the checks that hold an event come before the hash and the skip. Neither
   * `block` nor a plain return changes the event, so the next call tries it again.
   */
  #materialize(event: ReviewEvent): void {
    const { admission, cycles, settings, turns } = this.#options;
    const { id, scopeKey, origin, force } = event;
    const isManual = origin === "manual";
    // Binds manual reviews too. A new "Run now" gets an event with a new id, whose count starts at
    // zero.
    if (cycles.countFailed(scopeKey, id) >= MOST_FAILURES)
      return this.block(
        scopeKey,
        "This review failed three times. Its pending work is preserved; Run now starts a fresh manual attempt after the cause is fixed.",
      );
    if (!isManual && cycles.countFailed(scopeKey) >= MOST_FAILURES)
      return this.block(
        scopeKey,
        "Three automatic reviews failed in the rolling 24 hours. Pending work is held; Run now can retry after the cause is fixed.",
      );
    // Waits without a word: no blocked reason is written while another turn is in the way.
    if (turns.hasRunning(scopeKey) || turns.hasDue(scopeKey, isManual ? "manual" : null)) return;
    const reason = admission.assertCycleAllowed(scopeKey, origin);
    if (reason !== null) return this.block(scopeKey, reason);

    // Taken now and not when the event was written, so it covers what changed while the event
    // waited.
    const hash = this.snapshot(scopeKey);
    const { autonomy, maxInFlight } = settings.settings(scopeKey);
    // Unchanged state is enough to skip only in guided mode. Otherwise free slots are a reason to
    // review: with `maxInFlight` 3 and 2 in flight the turn is queued, with 3 it is skipped.
    // `force` passes over both.
    if (!force && this.#isUnchanged(scopeKey, hash)) {
      if (autonomy === "guided") return this.#skip(event, hash, "Project state is unchanged since the last review.");
      if (admission.inFlight(scopeKey) >= maxInFlight)
        return this.#skip(event, hash, `Nothing new and all ${maxInFlight} workstream slots are in flight.`);
    }
    this.#queue(event, hash);
  }

  /** A hash of what the scope's reviews look at. */
  snapshot(scopeKey: string): string {
    const { scopes, settings } = this.#options;
    // The device's scope has no project id, and null makes the snapshot span all projects.
    const { projectId = null } = scopes.scopeOf({ scopeKey });
    return projectSnapshot(this.#sqlite, { scopeKey, projectId, settings: settings.settings(scopeKey) });
  }

  /** Tells the person why the scope's work waits. It holds nothing by itself. */
  block(scopeKey: string, reason: string): void {
    // The UPDATE needs a row. Its `IS NOT` compares nulls as values, so a first block is written
    // while a repeated one changes no row.
    this.#options.settings.ensureSettings(scopeKey);
    // Each sweep comes to the same reason again.
    this.#sqlite
      .prepare(
        `UPDATE tarn_autonomy SET blocked_reason = :reason, last_run_reason = :reason, last_run_outcome = 'blocked'
         WHERE scope_key = :scopeKey AND (blocked_reason, last_run_reason, last_run_outcome) IS NOT (:reason, :reason, 'blocked')`,
      )
      .run({ scopeKey, reason });
  }

  #isUnchanged(scopeKey: string, hash: string): boolean {
    const row = this.#sqlite
      .prepare("SELECT last_snapshot AS hash FROM tarn_autonomy WHERE scope_key = ?")
      .get(scopeKey);
    // A scope without a stored snapshot counts as changed, and so does one whose newest cycle
    // failed: the same state then deserves another look.
    return row?.["hash"] === hash && !this.#options.cycles.hasNewestFailed(scopeKey);
  }

  #skip({ id, scopeKey, origin }: ReviewEvent, snapshotHash: string, reason: string): void {
    const { clock, cycles, database, settings } = this.#options;
    // Together, or an event could be left open after its skipped cycle was written and be skipped
    // a second time.
    database.transaction(() => {
      cycles.add({
        scopeKey,
        eventId: id,
        origin,
        status: "skipped",
        reason,
        snapshotHash,
        settingsRevision: settings.revision(scopeKey),
      });
      this.#sqlite.prepare("UPDATE tarn_autonomy_events SET consumed_at = ? WHERE id = ?").run(clock.instant(), id);
      this.#noteOutcome(scopeKey, "skipped", reason);
    });
  }

  /** Queues the turn that carries the review. It answers the conversation's last post, or the one that begins it. */
  #queue({ id: eventId, scopeKey, origin, reason }: ReviewEvent, snapshotHash: string): void {
    const { cycles, database, scopes, settings, topics, turns } = this.#options;
    // Runs inside a transaction on both paths below. The turn comes first because the cycle needs
    // its id; the cycle's id then goes back into the turn, and both carry the one revision read
    // here.
    const add = (topicId: string, postId: string) => {
      const autonomyRevision = settings.revision(scopeKey);
      const turnId = turns.add({
        scopeKey,
        postId,
        humanPostId: topics.newestHumanPostId(topicId),
        origin,
      });
      const cycleId = cycles.add({
        scopeKey,
        turnId,
        eventId,
        origin,
        status: "pending",
        reason,
        snapshotHash,
        settingsRevision: autonomyRevision,
      });
      turns.setCycle(turnId, cycleId, autonomyRevision);
      // `consumed_at` stays null, so the event leaves `materialize` but still holds back further
      // scheduled ones.
      this.#sqlite.prepare("UPDATE tarn_autonomy_events SET turn_id = ? WHERE id = ?").run(turnId, eventId);
    };
    // The row exists, since `materialize` joins its events with `tarn_scopes`.
    const scope = scopes.ofKey(scopeKey)!;
    const { topicId } = scope;
    if (topicId) database.transaction(() => add(topicId, topics.newestPostId(topicId)));
    else
      topics.post(
        scope,
        { author: { botSlug: COORDINATOR_BOT }, body: "Tarn reviews and direction for this context." },
        add,
      );
  }

  /** Whether the request came before. Another one must not come under its id. */
  #isRepeated(requestId: string, wanted: Pick<ReviewEvent, "scopeKey" | "origin" | "force">): boolean {
    const earlier = this.#sqlite
      .prepare("SELECT scope_key AS scopeKey, origin, force FROM tarn_autonomy_events WHERE request_id = ?")
      .get(requestId) as typeof wanted | undefined;
    if (!earlier) return false;
    // The reason is not compared: the same request with other words is still a repeat.
    if (earlier.scopeKey !== wanted.scopeKey || earlier.origin !== wanted.origin || earlier.force !== wanted.force)
      throw new TarnRefused("This request id already belongs to a different review.");
    return true;
  }

  /**
   * Also lifts the block, so a reason that `block` wrote disappears once a review is queued or
   * skipped.
   */
  #noteOutcome(scopeKey: string, outcome: "queued" | "skipped", reason: string): void {
    this.#sqlite
      .prepare(
        `UPDATE tarn_autonomy SET last_run_outcome = ?, last_run_reason = ?, blocked_reason = NULL WHERE scope_key = ?`,
      )
      .run(outcome, reason, scopeKey);
  }
}
