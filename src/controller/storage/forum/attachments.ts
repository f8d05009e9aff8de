import { createHash, randomUUID } from "node:crypto";
import { readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import type { LocalForumAttachmentMetadata, LocalForumUpload } from "#ipc/forum.ts";
import type { ModelAttachment } from "#lib/agent-engines/history/attachment-text.ts";
import { base64DataUrl } from "#lib/attachments/base64-data-url.ts";
import { forumAttachmentIds, forumAttachmentUrl } from "#lib/forum/media-rules.ts";
import { ForumAttachmentError, prepareForumUpload } from "#lib/forum/prepare-upload.ts";
import type { Log } from "#lib/log.ts";
import { uuidSchema } from "#shared/ids.ts";
import {
  isAllowedMediaType,
  MAX_RUN_ATTACHMENT_BYTES,
  MAX_RUN_ATTACHMENTS,
} from "#shared/product/prompt-attachment-limits.ts";
import { durableWrite, ensureOwnedDirectory, isMissing, syncDirectory } from "../../base/paths.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { NO_PROJECT } from "./refusals.ts";

const FORUM_ATTACHMENTS_DIRNAME = "forum-attachments";

export type ForumUpload = {
  projectId: string;
  filename: string;
  mediaType: string;
  bytes: Buffer;
  /** The person; null for a file that a run attaches. */
  userId: string | null;
  sourceRunId?: string | null;
};

type AttachmentRow = LocalForumAttachmentMetadata & { projectId: string; sha256: string };

/** The files of forum posts. A post only holds a file's address, so a file stays as it was stored. */
export class ForumAttachments {
  readonly #dataDir: string;
  readonly #sqlite: Connection;
  readonly #log: Log;

  constructor({ dataDir, sqlite }: Database, log: Log) {
    this.#dataDir = dataDir;
    this.#sqlite = sqlite;
    this.#log = log;
  }

  /** Stores a file and gives the Markdown that shows it in a post. The file is sure to last before its row exists. */
  async upload({ projectId, userId, sourceRunId = null, ...file }: ForumUpload): Promise<LocalForumUpload> {
    const project = this.#sqlite.prepare("SELECT 1 FROM projects WHERE id = ? AND removed_at IS NULL").get(projectId);
    if (!project) throw new ForumAttachmentError(NO_PROJECT);
    const { bytes, filename, mediaType, markdown } = await prepareForumUpload(file, this.#log);
    const id = randomUUID();
    const folder = await ensureOwnedDirectory(this.#dataDir, FORUM_ATTACHMENTS_DIRNAME);
    const path = join(folder, id);
    try {
      await durableWrite(path, bytes);
      await syncDirectory(folder);
      this.#sqlite
        .prepare(
          `INSERT INTO forum_attachments (id, project_id, uploaded_by_user_id, source_run_id, filename, media_type,
             byte_size, sha256, created_at)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(
          id,
          projectId,
          userId,
          sourceRunId,
          filename,
          mediaType,
          bytes.length,
          sha256(bytes),
          new Date().toISOString(),
        );
    } catch (error) {
      // On a full disk, what was written of it would stay until the next start.
      await rm(path, { force: true }).catch((left: unknown) => this.#log("A refused forum attachment stays.", left));
      throw error;
    }
    const url = forumAttachmentUrl(id);
    return { id, url, markdown: markdown(url) };
  }

  metadata(id: string): LocalForumAttachmentMetadata | null {
    const row = this.#row(id);
    return row && { mediaType: row.mediaType, filename: row.filename, byteSize: row.byteSize };
  }

  /** The file with its bytes; null when it is missing or damaged. */
  async read(id: string): Promise<{ filename: string; mediaType: string; bytes: Buffer } | null> {
    const row = this.#row(id);
    if (!row) return null;
    const bytes = await readFile(join(this.#dataDir, FORUM_ATTACHMENTS_DIRNAME, id)).catch((error: unknown) => {
      if (isMissing(error)) return null;
      throw error;
    });
    return bytes && sha256(bytes) === row.sha256 ? { filename: row.filename, mediaType: row.mediaType, bytes } : null;
  }

  /** The files of the project's forum that a text shows, as far as a prompt can carry them. */
  async forPrompt(projectId: string, text: string): Promise<ModelAttachment[]> {
    const carried = forumAttachmentIds(text).filter((id) => {
      const row = this.#row(id);
      return (
        row?.projectId === projectId && row.byteSize <= MAX_RUN_ATTACHMENT_BYTES && isAllowedMediaType(row.mediaType)
      );
    });
    const files = await Promise.all(carried.slice(0, MAX_RUN_ATTACHMENTS).map((id) => this.read(id)));
    return files
      .filter((file) => file !== null)
      .map(({ bytes, filename, mediaType }) => ({
        filename,
        mediaType,
        byteSize: bytes.length,
        url: base64DataUrl(mediaType, bytes),
      }));
  }

  /** Removes what an interrupted upload left without a row, and gives how much. Call it at the start. */
  async reconcile(): Promise<number> {
    const folder = join(this.#dataDir, FORUM_ATTACHMENTS_DIRNAME);
    const names = await readdir(folder).catch((error: unknown) => {
      if (isMissing(error)) return [];
      throw error;
    });
    const left = names.filter((name) => !this.#row(name));
    for (const name of left) await rm(join(folder, name), { recursive: true, force: true });
    return left.length;
  }

  #row(id: string): AttachmentRow | null {
    // Only ids become parts of a path.
    if (!uuidSchema.safeParse(id).success) return null;
    const row = this.#sqlite
      .prepare(
        `SELECT project_id AS projectId, media_type AS mediaType, filename, byte_size AS byteSize, sha256
         FROM forum_attachments WHERE id = ?`,
      )
      .get(id);
    return (row as AttachmentRow | undefined) ?? null;
  }
}

function sha256(bytes: Buffer): string {
  return createHash("sha256").update(bytes).digest("hex");
}
