import type { HistoryEntry, HistoryRole } from "#lib/agent-engines/history/history-entries.ts";
import {
  attachmentHistoryEntries,
  chunkHistoryEntry,
  transcriptHistoryEntries,
} from "#lib/agent-engines/history/history-entries.ts";
import type { Log } from "#lib/log.ts";
import { historyReadInput, historySearchInput } from "#lib/mcp/tools/history.ts";
import { cutText } from "#shared/cut-text.ts";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import type { RunAttachments } from "../attachments.ts";
import type { Database } from "../database.ts";
import { askedByPerson } from "../runs/asked-by-person.ts";
import { IS_ENDED, whereRule } from "../runs/run-kinds.ts";
import { historyReadPage } from "./history-page.ts";
import {
  HISTORY_GUIDANCE,
  HISTORY_INDEXING_NOTICE,
  type HistoryMatch,
  HistoryNotFound,
  type HistoryReadAnswer,
  type HistoryScope,
  type HistorySearchAnswer,
  type RecentPrompt,
} from "./history-records.ts";

/** Runs that one search takes into the index. */
const HISTORY_BACKFILL_RUNS = 8;
const HISTORY_SEARCH_PAGE = 5;
const HISTORY_RECENT_PROMPTS = 5;
const PREVIEW_CHARS = 800;
const MAX_TERMS = 12;
const EXCERPT_TOKENS = 55;

const IS_FINISHED_RUN = `parent_run_id IS NULL AND ${IS_ENDED} AND ${whereRule("recalled", "whole", "by search")}`;
const CHUNKED_KEY = /^(.*):(\d+)$/s;

type Entry = { role: HistoryRole; body: string; at: string; nextKey: string | null };

export type ThreadHistoryOptions = {
  database: Database;
  attachments: Pick<RunAttachments, "runContents">;
  /** What a run's events add up to. */
  transcript(runId: string): Promise<TranscriptState>;
  log: Log;
};

/** Keeps what a thread's finished runs said and did, so that its later runs can search and read it. */
export class ThreadHistory {
  readonly #database: Database;
  readonly #options: ThreadHistoryOptions;

  constructor(options: ThreadHistoryOptions) {
    this.#database = options.database;
    this.#options = options;
  }

  /** Takes a finished run into the index, again if it is there. Others are left out. */
  async indexRun(runId: string): Promise<void> {
    const { sqlite } = this.#database;
    const run = sqlite
      .prepare(
        `SELECT thread_id AS threadId, prompt, ifnull(started_at, submitted_at) AS at FROM runs
         WHERE id = ? AND ${IS_FINISHED_RUN}`,
      )
      .get(runId) as { threadId: string; prompt: string; at: string } | undefined;
    if (!run) return;
    const entries = [...(await this.#transcriptEntries(runId, run.prompt)), ...this.#attachmentEntries(runId)];
    this.#database.transaction(() => {
      for (const entry of entries) writeHistoryEntry(this.#database, { runId, threadId: run.threadId }, entry, run.at);
      sqlite
        .prepare(
          `INSERT INTO thread_history_indexed_runs (run_id, indexed_at) VALUES (?, ?)
           ON CONFLICT (run_id) DO UPDATE SET indexed_at = excluded.indexed_at`,
        )
        .run(runId, new Date().toISOString());
    });
  }

  async #transcriptEntries(runId: string, prompt: string): Promise<HistoryEntry[]> {
    const transcript = await this.#options.transcript(runId);
    return transcriptHistoryEntries(prompt, transcript, transcript.result?.finalMessage);
  }

  #attachmentEntries(runId: string): HistoryEntry[] {
    try {
      return this.#options.attachments.runContents(runId).flatMap(attachmentHistoryEntries);
    } catch (error) {
      this.#options.log(`Could not read run ${runId}'s attachments for its history; they are left out.`, error);
      return [];
    }
  }

  /** Takes the latest runs that are missing into the index, and tells whether older ones are still missing. */
  async backfill({ runId, threadId }: HistoryScope): Promise<boolean> {
    const missing = this.#database.sqlite
      .prepare(
        `SELECT id FROM runs WHERE thread_id = ? AND id <> ? AND ${IS_FINISHED_RUN}
           AND id NOT IN (SELECT run_id FROM thread_history_indexed_runs)
         ORDER BY ifnull(started_at, submitted_at) DESC, rowid DESC LIMIT ?`,
      )
      .all(threadId, runId, HISTORY_BACKFILL_RUNS + 1);
    for (const { id } of missing.slice(0, HISTORY_BACKFILL_RUNS)) await this.indexRun(id as string);
    return missing.length > HISTORY_BACKFILL_RUNS;
  }

  /** Finds what was said about something, and always tells the person's latest prompts. */
  async search(scope: HistoryScope, input: unknown): Promise<HistorySearchAnswer> {
    const { query, offset } = historySearchInput.parse(input);
    const indexingRemaining = await this.backfill(scope);
    const found = this.#matches(scope, query, offset);
    return {
      guidance: HISTORY_GUIDANCE,
      matches: found.slice(0, HISTORY_SEARCH_PAGE),
      nextOffset: found.length > HISTORY_SEARCH_PAGE ? offset + HISTORY_SEARCH_PAGE : null,
      recentUserMessages: this.#recentPrompts(scope),
      indexingRemaining,
      ...(indexingRemaining && { notice: HISTORY_INDEXING_NOTICE }),
    };
  }

  #matches({ threadId }: HistoryScope, query: string, offset: number): HistoryMatch[] {
    const terms = query.match(/[\p{L}\p{N}_]+/gu)?.slice(0, MAX_TERMS);
    if (!terms) return [];
    // Quoted, a term is a word and never a part of the index's own syntax.
    const match = terms.map((term) => `"${term}"`).join(" OR ");
    // The thread's own rows come from an index, or the text of every other thread's matches would be read. The plus has
    // the index of words read once for all of them.
    return this.#database.sqlite
      .prepare(
        `SELECT entry.run_id AS runId, entry_key AS entryKey, role, occurred_at AS at,
           snippet(thread_history_fts, 0, '<b>', '</b>', '', ${EXCERPT_TOKENS}) AS preview
         FROM thread_history_fts JOIN thread_history_entries entry ON entry.rowid = thread_history_fts.rowid
         WHERE thread_history_fts MATCH ?
           AND +thread_history_fts.rowid IN (SELECT rowid FROM thread_history_entries WHERE thread_id = ?)
         ORDER BY bm25(thread_history_fts), occurred_at DESC, run_id DESC, entry_key LIMIT ? OFFSET ?`,
      )
      .all(match, threadId, HISTORY_SEARCH_PAGE + 1, offset)
      .map(({ runId, entryKey, role, preview, at }) => ({
        runId: runId as string,
        entryKey: entryKey as string,
        role: role as HistoryRole,
        preview: cutText(preview as string, PREVIEW_CHARS),
        at: at as string,
      }));
  }

  #recentPrompts({ threadId }: HistoryScope): RecentPrompt[] {
    const prompts = askedByPerson(this.#database, threadId).slice(-HISTORY_RECENT_PROMPTS);
    return prompts.map(({ runId, prompt, at }) => ({
      runId,
      entryKey: "prompt:0",
      text: cutText(prompt, PREVIEW_CHARS),
      truncated: prompt.length > PREVIEW_CHARS,
      at,
    }));
  }

  /** Reads a part of an entry, also of one that is not in the index yet. */
  async read({ threadId }: HistoryScope, input: unknown): Promise<HistoryReadAnswer> {
    const { runId, entryKey, offset, maxChars } = historyReadInput.parse(input);
    const entry = this.#stored(threadId, runId, entryKey) ?? (await this.#rebuilt(threadId, runId, entryKey));
    if (!entry) throw new HistoryNotFound();
    const { text, nextOffset } = historyReadPage(entry.body, offset, maxChars);
    return {
      guidance: HISTORY_GUIDANCE,
      runId,
      entryKey,
      role: entry.role,
      text,
      totalChars: entry.body.length,
      nextOffset,
      nextEntryKey: entry.nextKey,
      at: entry.at,
    };
  }

  #stored(threadId: string, runId: string, entryKey: string): Entry | null {
    const select = this.#database.sqlite.prepare(
      `SELECT role, body, occurred_at AS at FROM thread_history_entries
       WHERE thread_id = ? AND run_id = ? AND entry_key = ?`,
    );
    const row = select.get(threadId, runId, entryKey) as Omit<Entry, "nextKey"> | undefined;
    if (!row) return null;
    const [, name, chunk] = CHUNKED_KEY.exec(entryKey) ?? [];
    const nextKey = chunk === undefined ? null : `${name}:${Number(chunk) + 1}`;
    return { ...row, nextKey: nextKey && select.get(threadId, runId, nextKey) ? nextKey : null };
  }

  /** Makes the entry anew out of the run, whose prompt can be read before it has ended. */
  async #rebuilt(threadId: string, runId: string, entryKey: string): Promise<Entry | null> {
    const run = this.#database.sqlite
      .prepare(
        `SELECT prompt, submitted_at AS at, ${IS_FINISHED_RUN} AS isFinished FROM runs WHERE thread_id = ? AND id = ?`,
      )
      .get(threadId, runId) as { prompt: string; at: string; isFinished: number } | undefined;
    if (!run) return null;
    const entries = /^prompt:\d+$/.test(entryKey)
      ? chunkHistoryEntry("prompt", "user", run.prompt)
      : run.isFinished
        ? await this.#transcriptEntries(runId, run.prompt)
        : [];
    const place = entries.findIndex(({ key }) => key === entryKey);
    const entry = entries[place];
    if (!entry) return null;
    const next = entries[place + 1]?.key;
    const nextKey = next !== undefined && nameOf(next) === nameOf(entryKey) ? next : null;
    return { role: entry.role, body: entry.text, at: run.at, nextKey };
  }
}

/** Writes an entry, or the new text of one that is there. */
export function writeHistoryEntry(
  { sqlite }: Database,
  { runId, threadId }: HistoryScope,
  { key, role, text }: HistoryEntry,
  at: string,
): void {
  // "INSERT OR REPLACE" would pass the trigger by that keeps the full-text index in step.
  sqlite
    .prepare(
      `INSERT INTO thread_history_entries (run_id, thread_id, entry_key, role, body, occurred_at)
       VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT (run_id, entry_key) DO UPDATE SET body = excluded.body`,
    )
    .run(runId, threadId, key, role, text, at);
}

function nameOf(key: string): string {
  return key.replace(/:\d+$/, "");
}
