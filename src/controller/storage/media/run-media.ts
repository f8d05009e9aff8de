import { randomUUID } from "node:crypto";
import type { RunMediaPath } from "#ipc/run-media.ts";
import { isRunMediaFilename, runMediaType } from "#ipc/run-media.ts";
import { uuidSchema } from "#shared/ids.ts";
import { KeyedQueue } from "#shared/keyed-queue.ts";
import type { Database } from "../database.ts";
import type { ArtifactFiles } from "./artifact-files.ts";

/** What is told of a picture or recording beside its bytes. */
export type MediaMeta = Readonly<Record<string, unknown>>;

export type NewRunMedia = RunMediaPath & {
  /** Asked for only when they are to be written. */
  bytes(): Buffer;
  meta?: MediaMeta;
  /** Takes the place of a file of this name, as a recording does that grows from call to call. */
  overwrite?: boolean;
};

export type StoredMedia = {
  threadId: string;
  storageKey: string;
  contentType: string | null;
  sizeBytes: number;
  meta: MediaMeta;
};

/** The pictures and recordings that runs make: a file for each, and a row that its address leads to. */
export class RunMedia {
  readonly #database: Database;
  readonly #files: ArtifactFiles;
  readonly #queue = new KeyedQueue();

  constructor(database: Database, files: ArtifactFiles) {
    this.#database = database;
    this.#files = files;
  }

  /** Keeps a file of the run. One that is there under this name stays, unless it is to be replaced, and is told of anew. */
  storeRunMedia(media: NewRunMedia): Promise<{ id: string; url: string }> {
    const { threadId, runId, kind, filename } = media;
    if (![threadId, runId].every((id) => uuidSchema.safeParse(id).success))
      throw new Error("Invalid run media reference.");
    if (!isRunMediaFilename(filename)) throw new Error("Invalid run media file name.");
    const key = `${threadId}/${runId}/${kind}/${filename}`;
    return this.#queue.run(key, async () => {
      const stored = this.#find(runId, key);
      const stays = stored !== null && !media.overwrite;
      if (stays && media.meta) this.#describe(stored, media.meta);
      const id = stays ? stored : await this.#write(media, key);
      return { id, url: `/api/artifacts/${id}` };
    });
  }

  /** What is known of a stored file; null for an id of none. */
  get(id: string): StoredMedia | null {
    const row = this.#database.sqlite
      .prepare(
        `SELECT thread_id AS threadId, storage_key AS storageKey, content_type AS contentType, size_bytes AS sizeBytes, meta_json AS meta
         FROM artifacts WHERE id = ?`,
      )
      .get(id) as (Omit<StoredMedia, "meta"> & { meta: string }) | undefined;
    return row ? { ...row, meta: JSON.parse(row.meta) } : null;
  }

  /** The file's bytes, or null when they are gone. */
  readBytes({ storageKey }: Pick<StoredMedia, "storageKey">): Promise<Buffer | null> {
    return this.#files.read(storageKey);
  }

  async #write({ bytes, meta = {}, ...path }: NewRunMedia, key: string): Promise<string> {
    const content = bytes();
    if (content.length === 0) throw new Error("Run media has no bytes.");
    await using staged = await this.#files.stage(key, content);
    // The row and the file change together.
    const id = this.#database.transaction(() => {
      const written = this.#upsert(path, key, staged.size, meta);
      staged.commit();
      return written;
    });
    await staged.settle();
    return id;
  }

  #upsert({ threadId, runId, kind, filename }: RunMediaPath, key: string, size: number, meta: MediaMeta): string {
    const row = this.#database.sqlite
      .prepare(
        `INSERT INTO artifacts (id, thread_id, run_id, kind, storage_key, content_type, size_bytes, meta_json, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (run_id, storage_key) DO UPDATE SET size_bytes = excluded.size_bytes, meta_json = excluded.meta_json
         RETURNING id`,
      )
      .get(
        randomUUID(),
        threadId,
        runId,
        kind,
        key,
        runMediaType(filename),
        size,
        JSON.stringify(meta),
        new Date().toISOString(),
      );
    return row!["id"] as string;
  }

  #describe(id: string, meta: MediaMeta): void {
    this.#database.sqlite.prepare("UPDATE artifacts SET meta_json = ? WHERE id = ?").run(JSON.stringify(meta), id);
  }

  #find(runId: string, key: string): string | null {
    const row = this.#database.sqlite
      .prepare("SELECT id FROM artifacts WHERE run_id = ? AND storage_key = ?")
      .get(runId, key);
    return (row?.["id"] as string | undefined) ?? null;
  }
}
