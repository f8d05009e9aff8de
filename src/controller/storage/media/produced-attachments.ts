/*
 * Lists what runs made by joining two sources, media rows and published web pages, into one order
 * by time. `forRuns` does the reading and shaping for given runs; `ofThread` picks a page of the
 * thread's runs, hands their ids to `forRuns`, then drops failed captures and the fields that the
 * short form lacks. The SQL conditions are shared as text, so that the list and the total go by
 * the same kinds and the same notion of a published page.
 */
import { z } from "zod";
import type { LocalProducedAttachment, LocalRunAttachment } from "#ipc/artifacts.ts";
import { localProducedAttachmentSchema } from "#ipc/artifacts.ts";
import type { Database } from "../database.ts";
import { IS_TALK } from "../run-context.ts";
import type { ProducedRow } from "./produced-item.ts";
import { producedItem } from "./produced-item.ts";

/** How much of one run is listed: the newest. */
const RUN_ITEMS_MAX = 500;

const IS_LISTED = "kind IN ('screenshot', 'video', 'generated_image', 'document')";
/**
 * Without `ifnull` a row that has no outcome would compare as NULL and drop out of the count,
 * though nothing failed.
 */
const IS_PROOF =
  "ifnull(meta_json ->> 'outcome', '') <> 'failed' AND ifnull(meta_json ->> 'renderStatus', '') <> 'failed'";
/** A page is made by the run that published it first, and by each that revised it. */
const pagesMadeBy = (runs: string) =>
  `SELECT run_id, id AS artifact_id, created_at AS made_at FROM web_artifacts WHERE run_id IN ${runs}
   UNION ALL SELECT run_id, artifact_id, created_at FROM web_artifact_revisions WHERE run_id IN ${runs}`;
const IS_PUBLISHED = "web_artifacts.status = 'active' AND visibility <> 'revoked'";

const cursorSchema = z.object({ submittedAt: z.string(), id: z.string() });
type Cursor = z.infer<typeof cursorSchema>;
/**
 * Takes the fuller item of `forRuns` and drops the fields it doesn't know, instead of refusing
 * them.
 */
const shortSchema = localProducedAttachmentSchema.strip();

type PageRequest = { threadId: string; cursor?: string | undefined; limit: number };
type ProducedPage = {
  groups: { runId: string; items: LocalProducedAttachment[] }[];
  totalCount: number;
  nextCursor: string | null;
};

/** What runs made for the person to look at: pictures, recordings, documents and pages. */
export class ProducedAttachments {
  readonly #database: Database;

  constructor(database: Database) {
    this.#database = database;
  }

  /** All that is known of what each of the runs made, the oldest first. */
  forRuns(runIds: readonly string[]): Record<string, LocalRunAttachment[]> {
    // The ids travel as one JSON array, so one statement fits any number of runs. Grouping by run
    // and page lists a page once per run, at the time of that run's latest publishing or revision.
    // At equal times media come before pages, and then the row's position decides.
    const rows = this.#database.sqlite
      .prepare(
        `WITH asked AS (SELECT value FROM json_each(?))
         SELECT run_id AS runId, id, kind, '/api/artifacts/' || id AS address, content_type AS contentType,
           size_bytes AS sizeBytes, meta_json AS about, created_at AS createdAt, 0 AS isPage, rowid AS position
         FROM artifacts WHERE run_id IN asked AND ${IS_LISTED}
         UNION ALL
         SELECT made.run_id, id, 'web_artifact', '/a/' || slug, 'text/html', NULL, title, max(made_at), 1,
           web_artifacts.rowid
         FROM (${pagesMadeBy("asked")}) AS made JOIN web_artifacts ON id = artifact_id
         WHERE ${IS_PUBLISHED} GROUP BY made.run_id, id
         ORDER BY createdAt, isPage, position`,
      )
      .all(JSON.stringify(runIds)) as (ProducedRow & { runId: string; isPage: number; position: number })[];
    // Grouping keeps the order of the rows, so each run's list stays sorted and cutting from its
    // end keeps the newest.
    const made = Map.groupBy(rows, ({ runId }) => runId);
    // Built from the ids asked for, not from the rows, so a run that made nothing has an empty
    // list. `ofThread` relies on that. The helper columns are taken off because `producedItem`
    // passes on what it doesn't name.
    return Object.fromEntries(
      runIds.map((id) => [
        id,
        (made.get(id) ?? [])
          .slice(-RUN_ITEMS_MAX)
          .map(({ runId: _run, isPage: _isPage, position: _position, ...row }) => producedItem(row)),
      ]),
    );
  }

  /** A page of the thread's own runs, the oldest first, with what each made. Failed captures prove nothing and are left out. */
  ofThread({ threadId, cursor, limit }: PageRequest): ProducedPage {
    const after = cursor ? decodeCursor(cursor) : { submittedAt: "", id: "" };
    const { sqlite } = this.#database;
    // An unknown thread is an error, so that it can't be taken for one without runs.
    if (!sqlite.prepare("SELECT 1 FROM threads WHERE id = ?").get(threadId))
      throw new Error(`Thread ${threadId} not found.`);
    // Time and id are compared as a pair, so runs submitted at the same moment are neither skipped
    // nor repeated. One run beyond the limit is read to learn whether a further page exists: a
    // limit of 20 reads up to 21.
    const runs = sqlite
      .prepare(
        `SELECT id, submitted_at AS submittedAt FROM runs
         WHERE thread_id = ? AND ${IS_TALK} AND (submitted_at, id) > (?, ?)
         ORDER BY submitted_at, id LIMIT ?`,
      )
      .all(threadId, after.submittedAt, after.id, limit + 1) as Cursor[];
    const shown = runs.slice(0, limit);
    const made = this.forRuns(shown.map(({ id }) => id));
    // The cursor names the last run shown, not the extra one. With a limit of 2 and three runs it
    // points at the second, and the next page starts with the third.
    return {
      groups: shown.map(({ id }) => ({
        runId: id,
        items: made[id]!.filter(({ failed }) => !failed).map((item) => shortSchema.parse(item)),
      })),
      totalCount: this.#count(threadId),
      nextCursor: runs.length > limit ? encodeCursor(shown.at(-1)!) : null,
    };
  }

  /**
   * Counts over the whole thread, whatever the cursor. Pages are counted by id, so one that
   * several runs revised counts once.
   */
  #count(threadId: string): number {
    const row = this.#database.sqlite
      .prepare(
        `WITH talk AS (SELECT id FROM runs WHERE thread_id = ? AND ${IS_TALK})
         SELECT (SELECT count(*) FROM artifacts WHERE run_id IN talk AND ${IS_LISTED} AND ${IS_PROOF})
           + (SELECT count(*) FROM web_artifacts
              WHERE id IN (SELECT artifact_id FROM (${pagesMadeBy("talk")})) AND ${IS_PUBLISHED}) AS count`,
      )
      .get(threadId);
    return row!["count"] as number;
  }
}

/**
 * Holds a position only; the thread comes with each request.
 */
const encodeCursor = (last: Cursor) => Buffer.from(JSON.stringify(last)).toString("base64url");

/**
 * Decoding base64 doesn't fail on odd characters, so it is the JSON or the schema that refuses a
 * bad cursor. Either way the caller gets one message, with the cause attached.
 */
function decodeCursor(text: string): Cursor {
  try {
    return cursorSchema.parse(JSON.parse(Buffer.from(text, "base64url").toString()));
  } catch (cause) {
    throw new Error("Invalid attachments cursor.", { cause });
  }
}
