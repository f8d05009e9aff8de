import { createHash, randomUUID } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { readdir, readFile, rm, rmdir } from "node:fs/promises";
import { join } from "node:path";
import type { SQLInputValue } from "node:sqlite";
import type { ModelAttachment } from "#lib/agent-engines/history/attachment-text.ts";
import type { NormalizedAttachment } from "#lib/attachments/attachment-input.ts";
import {
  AttachmentRefused,
  normalizeRunAttachment,
  RunAttachmentsInputSchema,
} from "#lib/attachments/attachment-input.ts";
import { base64DataUrl } from "#lib/attachments/base64-data-url.ts";
import { materializeAttachmentForModel } from "#lib/attachments/model-attachment.ts";
import { preprocessImageForModel } from "#lib/attachments/model-image.ts";
import type { Log } from "#lib/log.ts";
import { uuidSchema } from "#shared/ids.ts";
import { MAX_RUN_ATTACHMENTS } from "#shared/product/prompt-attachment-limits.ts";
import { foldedName } from "#shared/workspace/folded-name.ts";
import { durableWrite, ensureOwnedDirectory, isMissing, syncDirectory } from "../base/paths.ts";
import type { Connection } from "./connection.ts";
import type { Database } from "./database.ts";
import type { InsertAttachmentRows, StagedAttachment } from "./runs/staged-attachment.ts";

const ATTACHMENTS_DIRNAME = "attachments";

export type AttachmentSummary = { id: string; filename: string; mediaType: string; byteSize: number };
export type ThreadAttachmentSummary = AttachmentSummary & { runId: string };
/** With the stored bytes as a data URL. */
export type AttachmentFile = AttachmentSummary & { url: string };

type AttachmentRow = ThreadAttachmentSummary & { sha256: string };

/** Makes staged files part of their run. The caller holds the transaction that inserts the run. */
export const insertAttachmentRows: InsertAttachmentRows = ({ sqlite }, runId, staged) => {
  const insert = sqlite.prepare(
    `INSERT INTO run_attachments (id, run_id, ordinal, filename, media_type, byte_size, sha256, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  const now = new Date().toISOString();
  for (const { id, ordinal, filename, mediaType, byteSize, sha256 } of staged)
    insert.run(id, runId, ordinal, filename, mediaType, byteSize, sha256, now);
};

/**
 * The files of prompts: their bytes in a folder for each run, their rows in the database. A file is written before its
 * row and removed after it, so that whatever happens between the two leaves no row without its file.
 */
export class RunAttachments {
  readonly #dataDir: string;
  readonly #sqlite: Connection;
  readonly #log: Log;

  constructor({ dataDir, sqlite }: Database, log: Log) {
    this.#dataDir = dataDir;
    this.#sqlite = sqlite;
    this.#log = log;
  }

  /**
   * Checks the files of a prompt and writes them for the run that it is to become. Nothing stays when one is refused.
   * If no new run comes of the prompt, hand the files to `discard`.
   */
  async stage(runId: string, raw: unknown): Promise<StagedAttachment[]> {
    const uploads = checkedUploads(raw);
    if (uploads.length === 0) return [];
    const folder = this.#runFolder(runId);
    const staged: StagedAttachment[] = [];
    try {
      for (const [ordinal, upload] of uploads.entries()) {
        const { content, mediaType } = await preprocessImageForModel(upload.content, upload.mediaType, this.#log);
        const { filename } = upload;
        const file = {
          id: randomUUID(),
          ordinal,
          filename,
          mediaType,
          byteSize: content.length,
          sha256: sha256(content),
          digest: { filename, mediaType: upload.mediaType, sha256: sha256(upload.content) },
        };
        staged.push(file);
        // Not earlier: when the same prompt is sent twice, the one that fails takes the empty folder along.
        await this.#ensureRunFolder(runId);
        await durableWrite(join(folder, file.id), content);
      }
      await syncDirectory(folder);
      return staged;
    } catch (error) {
      await this.#undo(() => this.discard(runId, staged));
      throw error;
    }
  }

  /** Removes files that have no row, or no longer one. */
  async discard(runId: string, files: readonly { id: string }[]): Promise<void> {
    for (const { id } of files) await rm(this.#filePath(runId, id), { force: true });
    if (files.length > 0) await removeIfEmpty(this.#runFolder(runId));
  }

  /** Copies stored files to other runs, whose rows come afterwards. Nothing stays when one fails. */
  async copy(files: readonly AttachmentCopy[]): Promise<void> {
    const begun: AttachmentCopy[] = [];
    try {
      for (const file of files) {
        const folder = await this.#ensureRunFolder(file.toRunId);
        const content = await readFile(this.#filePath(file.fromRunId, file.fromId));
        const path = this.#filePath(file.toRunId, file.toId);
        begun.push(file);
        await durableWrite(path, content);
        await syncDirectory(folder);
      }
    } catch (error) {
      await this.#undo(() => this.uncopy(begun));
      throw error;
    }
  }

  /** Removes copies whose rows could not be written. */
  async uncopy(files: readonly AttachmentCopy[]): Promise<void> {
    for (const { toRunId, toId } of files) await this.discard(toRunId, [{ id: toId }]);
  }

  /** Removes the files that an interrupted submission left without a row, and gives how many. Call it at the start. */
  async reconcile(): Promise<number> {
    const root = join(this.#dataDir, ATTACHMENTS_DIRNAME);
    const entries = await readdir(root, { withFileTypes: true }).catch((error: unknown) => {
      if (isMissing(error)) return [];
      throw error;
    });
    const stored = Map.groupBy(this.#select(""), ({ runId }) => runId);
    let removed = 0;
    for (const entry of entries) {
      // Anything else is not the store's own.
      if (!entry.isDirectory() || !uuidSchema.safeParse(entry.name).success) continue;
      const folder = join(root, entry.name);
      const ids = stored.get(entry.name)?.map(({ id }) => id) ?? [];
      // Thousands of folders may lie here, and the start waits: to wait for each takes several times as long.
      for (const name of readdirSync(folder)) {
        if (ids.includes(name)) continue;
        await rm(join(folder, name), { recursive: true, force: true });
        removed++;
      }
      if (ids.length === 0) await removeIfEmpty(folder);
    }
    return removed;
  }

  /** The files of each run in the order in which they were attached. Runs without files are absent. */
  summaries(runIds: readonly string[]): Map<string, AttachmentSummary[]> {
    const rows = this.#select(
      "WHERE run_id IN (SELECT value FROM json_each(?)) ORDER BY ordinal",
      JSON.stringify(runIds),
    );
    return new Map([...Map.groupBy(rows, ({ runId }) => runId)].map(([runId, files]) => [runId, files.map(summaryOf)]));
  }

  /** One file of a run, or null when the run has no such file. */
  content(runId: string, attachmentId: string): AttachmentFile | null {
    const [row] = this.#select("WHERE id = ? AND run_id = ?", attachmentId, runId);
    return row ? this.read(row) : null;
  }

  /** A run's files as an engine gets them. */
  async forRun(runId: string): Promise<ModelAttachment[]> {
    const files = this.runContents(runId).map(({ id: _, ...file }) => file);
    return Promise.all(files.map((file) => this.forModel(file)));
  }

  /** The file in a form that models read. */
  forModel(file: ModelAttachment): Promise<ModelAttachment> {
    return materializeAttachmentForModel(file, this.#log);
  }

  runContents(runId: string): AttachmentFile[] {
    return this.#ofRun(runId).map((row) => this.read(row));
  }

  /** All files of a thread, those of the newest run first. */
  threadSummaries(threadId: string): ThreadAttachmentSummary[] {
    return this.#ofThread(threadId).map((row) => ({ ...summaryOf(row), runId: row.runId }));
  }

  /** The thread's newest file of that name, in any letter case and however its accents are composed; null without one. */
  threadFileByName(threadId: string, filename: string): AttachmentFile | null {
    const wanted = foldedName(filename);
    const row = this.#ofThread(threadId).find((file) => foldedName(file.filename) === wanted);
    return row ? this.read(row) : null;
  }

  read(row: AttachmentRow): AttachmentFile {
    const content = readFileSync(this.#filePath(row.runId, row.id));
    if (sha256(content) !== row.sha256) throw new Error(`The stored copy of ${row.filename} is damaged.`);
    return { ...summaryOf(row), url: base64DataUrl(row.mediaType, content) };
  }

  #ofRun(runId: string): AttachmentRow[] {
    return this.#select("WHERE run_id = ? ORDER BY ordinal", runId);
  }

  #ofThread(threadId: string): AttachmentRow[] {
    return this.#select(
      `JOIN runs ON runs.id = run_id WHERE thread_id = ? ORDER BY submitted_at DESC, runs.rowid DESC, ordinal`,
      threadId,
    );
  }

  #select(which: string, ...values: SQLInputValue[]): AttachmentRow[] {
    return this.#sqlite
      .prepare(
        `SELECT run_attachments.id, run_id AS runId, filename, media_type AS mediaType, byte_size AS byteSize, sha256
         FROM run_attachments ${which}`,
      )
      .all(...values) as AttachmentRow[];
  }

  async #undo(step: () => Promise<void>): Promise<void> {
    try {
      await step();
    } catch (error) {
      // The failure that led here is the one to tell; `reconcile` removes what is left.
      this.#log("Removing the files of a failed submission failed.", error);
    }
  }

  #ensureRunFolder(runId: string): Promise<string> {
    return ensureOwnedDirectory(this.#dataDir, `${ATTACHMENTS_DIRNAME}/${checkedId(runId)}`);
  }

  #runFolder(runId: string): string {
    return join(this.#dataDir, ATTACHMENTS_DIRNAME, checkedId(runId));
  }

  #filePath(runId: string, attachmentId: string): string {
    return join(this.#runFolder(runId), checkedId(attachmentId));
  }
}

/** A stored file, and the run and id that it is to have as well. */
export type AttachmentCopy = { fromRunId: string; fromId: string; toRunId: string; toId: string };

/** All files are checked before the first is written. */
function checkedUploads(raw: unknown): NormalizedAttachment[] {
  const inputs = RunAttachmentsInputSchema.safeParse(raw);
  if (!inputs.success)
    throw new AttachmentRefused(
      `At most ${MAX_RUN_ATTACHMENTS} attachments, each with a file name, a media type and a data URL.`,
    );
  return inputs.data.map(normalizeRunAttachment);
}

/** Only ids become parts of a path. */
function checkedId(id: string): string {
  if (!uuidSchema.safeParse(id).success) throw new Error("Invalid attachment reference.");
  return id;
}

async function removeIfEmpty(folder: string): Promise<void> {
  // Other files of the run may lie in it.
  await rmdir(folder).catch(() => {});
}

function summaryOf({ id, filename, mediaType, byteSize }: AttachmentSummary): AttachmentSummary {
  return { id, filename, mediaType, byteSize };
}

function sha256(content: Buffer): string {
  return createHash("sha256").update(content).digest("hex");
}
