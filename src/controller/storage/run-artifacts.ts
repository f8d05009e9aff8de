import { z } from "zod";
import { recapTextSchema } from "#lib/mcp/tools/thread.ts";
import type { Connection } from "./connection.ts";
import type { Database } from "./database.ts";

/** What a thread's main run says the work came to. */
export const RECAP = "thread.recap";
/** The run's counter of the numbers that its recaps got. */
export const REVISION = "thread.recap-revision";

const revisionSchema = z.int().min(1);

export const threadRecapSchema = z.object({
  text: recapTextSchema,
  savedAt: z.iso.datetime(),
  revision: revisionSchema.optional(),
});
export type ThreadRecap = z.infer<typeof threadRecapSchema>;

export const threadRecapRevisionSchema = z.object({ revision: revisionSchema });

/** A small structured result that a stage or a tool left at a run. */
export type RunArtifact = { kind: string; payload: unknown; updatedAt: string };

/** One JSON value for each run and kind. */
export class RunArtifacts {
  readonly #database: Database;
  readonly #sqlite: Connection;

  constructor(database: Database) {
    this.#database = database;
    this.#sqlite = database.sqlite;
  }

  /** Stores a run's artifact of that kind in place of an earlier one. */
  upsert(runId: string, kind: string, payload: unknown): void {
    this.#sqlite
      .prepare(
        `INSERT INTO run_artifacts (run_id, kind, payload_json, updated_at) VALUES (?, ?, ?, ?)
         ON CONFLICT (run_id, kind) DO UPDATE SET payload_json = excluded.payload_json, updated_at = excluded.updated_at`,
      )
      .run(runId, kind, JSON.stringify(payload), new Date().toISOString());
  }

  /** The artifacts of those kinds for each run, in the order of their kinds. Runs without any are absent. */
  forRuns(runIds: readonly string[], kinds: readonly string[]): Map<string, RunArtifact[]> {
    if (runIds.length === 0 || kinds.length === 0) return new Map();
    const rows = this.#sqlite
      .prepare(
        `SELECT run_id AS runId, kind, payload_json AS payload, updated_at AS updatedAt FROM run_artifacts
         WHERE run_id IN (SELECT value FROM json_each(?)) AND kind IN (SELECT value FROM json_each(?))
         ORDER BY kind`,
      )
      .all(JSON.stringify(runIds), JSON.stringify(kinds))
      .map(({ runId, payload, ...row }) => ({
        runId: runId as string,
        artifact: { ...row, payload: JSON.parse(payload as string) } as RunArtifact,
      }));
    return new Map(
      [...Map.groupBy(rows, ({ runId }) => runId)].map(([runId, ofRun]) => [
        runId,
        ofRun.map(({ artifact }) => artifact),
      ]),
    );
  }

  /** Gives the number that the run's next recap is to carry. */
  reserveRecapRevision(runId: string): number {
    return this.#database.transaction(() => {
      const last = threadRecapRevisionSchema.safeParse(this.#payload(runId, REVISION)).data?.revision ?? 0;
      this.upsert(runId, REVISION, { revision: last + 1 });
      return last + 1;
    });
  }

  /** Stores a run's recap unless one with this number or a later one is there. The very same one counts as saved. */
  saveRecap(runId: string, text: string, revision: number): "saved" | "stale" {
    const recap = threadRecapSchema.parse({ text, revision, savedAt: new Date().toISOString() });
    return this.#database.transaction(() => {
      const stored = threadRecapSchema.safeParse(this.#payload(runId, RECAP)).data;
      if (stored?.revision && stored.revision >= revision)
        return stored.revision === revision && stored.text === recap.text ? "saved" : "stale";
      this.upsert(runId, RECAP, recap);
      return "saved";
    });
  }

  /** The recaps of the thread's finished runs, the newest first. */
  recapHistory(threadId: string, limit = 50): (ThreadRecap & { runId: string })[] {
    return this.#sqlite
      .prepare(
        `SELECT run_id AS runId, payload_json AS payload FROM run_artifacts JOIN runs ON runs.id = run_id
         WHERE thread_id = ? AND status = 'done' AND kind = '${RECAP}'
         ORDER BY submitted_at DESC, runs.rowid DESC LIMIT ?`,
      )
      .all(threadId, limit)
      .flatMap(({ runId, payload }) => {
        const recap = threadRecapSchema.safeParse(JSON.parse(payload as string)).data;
        return recap ? [{ ...recap, runId: runId as string }] : [];
      });
  }

  latestRecap(threadId: string): (ThreadRecap & { runId: string }) | null {
    return this.recapHistory(threadId, 20)[0] ?? null;
  }

  #payload(runId: string, kind: string): unknown {
    return this.forRuns([runId], [kind]).get(runId)?.[0]?.payload;
  }
}
