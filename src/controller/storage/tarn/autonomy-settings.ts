/*
 * Keeps for each scope one row in tarn_autonomy: the settings as JSON, a revision, the next wake
 * time and a blocked reason. Reads go straight to that row, and without one the settings are built
 * from the defaults and the scope's enabled flag. Writes pass through set, which validates against
 * the previous settings, works out the next wake time, stores both with the enabled flag in one
 * transaction, and then posts a changed direction. Schedule and time zone are checked before
 * anything is stored, so a refused change leaves the old settings in force.
 */
import type { TarnScope } from "#ipc/tarn.ts";
import type { TarnAutonomySettings } from "#ipc/tarn-autonomy.ts";
import { DEFAULT_TARN_AUTONOMY, tarnAutonomySettingsSchema } from "#ipc/tarn-autonomy.ts";
import { withoutSummons } from "#lib/forum-agents/summons.ts";
import { nextCronFire, validTimezone } from "#lib/thread-wakeups/cron.ts";
import { directionPost } from "#shared/forum/direction-post.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { TarnClock } from "./clock.ts";
import { TarnRefused } from "./refused.ts";
import type { ScopeTopics } from "./scope-topics.ts";
import type { TarnScopes } from "./scopes.ts";

const HOURLY = "0 * * * *";

type AutonomySettingsOptions = { database: Database; scopes: TarnScopes; topics: ScopeTopics; clock: TarnClock };

/** How much Tarn may do in each scope. Each change counts the revision up, and reviews under an older one end. */
export class AutonomySettings {
  readonly #options: AutonomySettingsOptions;
  readonly #sqlite: Connection;

  constructor(options: AutonomySettingsOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  settings(scopeKey: string): TarnAutonomySettings {
    const row = this.#sqlite
      .prepare("SELECT settings_json AS json FROM tarn_autonomy WHERE scope_key = ?")
      .get(scopeKey);
    if (row) return tarnAutonomySettingsSchema.parse(JSON.parse(row["json"] as string));
    // Without a stored row the state follows the scope's enabled flag, and a key that names no
    // scope reads as disabled.
    return { ...DEFAULT_TARN_AUTONOMY, state: this.#options.scopes.ofKey(scopeKey)?.enabled ? "active" : "disabled" };
  }

  /** 0 while nothing is stored. */
  revision(scopeKey: string): number {
    const row = this.#sqlite.prepare("SELECT revision FROM tarn_autonomy WHERE scope_key = ?").get(scopeKey);
    return (row?.["revision"] as number | undefined) ?? 0;
  }

  /** Why the scope's work waits, or null. */
  blockedReason(scopeKey: string): string | null {
    const row = this.#sqlite
      .prepare("SELECT blocked_reason AS reason FROM tarn_autonomy WHERE scope_key = ?")
      .get(scopeKey);
    return (row?.["reason"] as string | null | undefined) ?? null;
  }

  /** Checks settings that are to follow on the previous ones. Whoever lets Tarn act by itself gets a review every hour. */
  validateSettings(
    raw: unknown,
    previous: Readonly<TarnAutonomySettings> = DEFAULT_TARN_AUTONOMY,
  ): TarnAutonomySettings {
    const settings = tarnAutonomySettingsSchema.parse(raw);
    // The hourly schedule is filled in only on the step into autonomous mode and only where none
    // was given. Somebody who is already autonomous can therefore clear the cadence without
    // getting it back.
    if (settings.autonomy === "autonomous" && previous.autonomy !== "autonomous") settings.cadenceCron ??= HOURLY;
    // Called for its refusals, the result is dropped. With no cadence the hourly one stands in, so
    // the time zone is checked in that case too.
    this.#nextFire(settings);
    return settings;
  }

  /**
   * Stores a full set of settings for a scope that has been enabled before. The revision goes up
   * even when nothing differs, which ends reviews that were queued under the old one.
   */
  set(scope: TarnScope, raw: unknown): TarnAutonomySettings {
    const { database, scopes, topics } = this.#options;
    const row = scopes.scope(scope);
    if (!row) throw new TarnRefused("Enable Tarn in this context first.");
    const { scopeKey } = row;
    const previous = this.settings(scopeKey);
    const settings = this.validateSettings(raw, previous);
    const keepsCadence =
      settings.cadenceCron === previous.cadenceCron && settings.cadenceTimezone === previous.cadenceTimezone;
    // The settings and the enabled flag must change together, because settings() derives the state
    // from the flag as long as no row exists.
    database.transaction(() => {
      // An unchanged cadence keeps the stored wake time, even an overdue one. With an hourly
      // schedule due at 09:00, a pause and a resume at 12:00 leave 09:00 in place, so the missed
      // review still comes. A changed cadence takes the newly computed time, and a removed one
      // clears it.
      this.#sqlite
        .prepare(
          `INSERT INTO tarn_autonomy (scope_key, settings_json, next_wake_at) VALUES (:scopeKey, :json, :nextWakeAt)
           ON CONFLICT (scope_key) DO UPDATE SET settings_json = :json, revision = revision + 1, blocked_reason = NULL,
             next_wake_at = iif(:keepsCadence AND :nextWakeAt IS NOT NULL, ifnull(next_wake_at, :nextWakeAt), :nextWakeAt)`,
        )
        .run({
          scopeKey,
          json: JSON.stringify(settings),
          nextWakeAt: settings.cadenceCron && this.#nextFire(settings),
          keepsCadence: Number(keepsCadence),
        });
      scopes.setEnabled(scopeKey, settings.state !== "disabled");
    });
    // Pausing and resuming changes neither field, so it posts nothing.
    const isNewDirection = settings.autonomy !== previous.autonomy || settings.direction !== previous.direction;
    if (settings.state === "active" && isNewDirection)
      // A post of the person, which the next turn answers.
      topics.post(scopes.ofKey(scopeKey)!, {
        author: { userId: database.installationId },
        // Whom the direction names is for Tarn to ask.
        body: withoutSummons(directionPost(settings)),
      });
    return settings;
  }

  /**
   * Goes through set, so a change of state also raises the revision and clears the blocked reason.
   */
  setState(scope: TarnScope, state: TarnAutonomySettings["state"]): TarnAutonomySettings {
    return this.set(scope, { ...this.settings(this.#options.scopes.key(scope)), state });
  }

  /** Gives the scope a row to note in what becomes of its reviews. */
  ensureSettings(scopeKey: string): void {
    // An existing row stays untouched. A new one freezes the state derived from the enabled flag,
    // and from then on settings() reads the row.
    this.#sqlite
      .prepare("INSERT INTO tarn_autonomy (scope_key, settings_json) VALUES (?, ?) ON CONFLICT (scope_key) DO NOTHING")
      .run(scopeKey, JSON.stringify(this.settings(scopeKey)));
  }

  /** When the next review is due after now. */
  #nextFire({ cadenceCron, cadenceTimezone: timezone }: TarnAutonomySettings): string {
    if (!validTimezone(timezone))
      throw new TarnRefused(`Unknown time zone ${timezone}. Choose one such as Europe/Berlin.`);
    const expression = cadenceCron ?? HOURLY;
    const next = firstFire({ expression, timezone }, this.#options.clock.instant());
    // A schedule can be well formed and still never fire, such as 30 February.
    if (!next) throw new TarnRefused("This schedule names no day that ever comes. Choose another one.");
    return next.toISOString();
  }
}

function firstFire(cadence: Parameters<typeof nextCronFire>[0], from: string): Date | null {
  try {
    return nextCronFire(cadence, new Date(from));
  } catch {
    throw new TarnRefused(
      `Tarn cannot read the schedule ${cadence.expression}. Give five fields: minute, hour, day, month and weekday.`,
    );
  }
}
