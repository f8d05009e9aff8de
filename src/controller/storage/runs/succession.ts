import type { Connection } from "../connection.ts";

/** A waiting prompt that a working run took into its turn. */
const IS_TAKEN = "status = 'done' AND parent_run_id IS NOT NULL AND bot_slug IS NULL";

/** The run that does now what this one was for: the one that took its prompt in, or that was begun in its place. */
export function latestRunFor(sqlite: Connection, id: string): string {
  const next = sqlite.prepare(
    `SELECT parent_run_id AS id FROM runs WHERE id = :id AND ${IS_TAKEN}
     UNION ALL SELECT id FROM (SELECT id FROM runs WHERE replaces = :id ORDER BY rowid DESC LIMIT 1)`,
  );
  for (let latest = id; ; ) {
    const row = next.get({ id: latest });
    if (!row) return latest;
    latest = row["id"] as string;
  }
}

/** The other way round: the run itself, those in whose place it was begun, and those whose prompts it took in. */
export function runsServedBy(sqlite: Connection, id: string): string[] {
  return sqlite
    .prepare(
      `WITH RECURSIVE served(id) AS (
         VALUES (?) UNION
         SELECT replaces FROM runs JOIN served USING (id) WHERE replaces IS NOT NULL UNION
         SELECT runs.id FROM runs JOIN served ON parent_run_id = served.id WHERE ${IS_TAKEN}
       ) SELECT id FROM served`,
    )
    .all(id)
    .map((row) => row["id"] as string);
}
