import { randomUUID } from "node:crypto";
import { renameSync } from "node:fs";
import { readdir, readFile, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { RUN_MEDIA_DIR } from "#ipc/run-media.ts";
import {
  durableWrite,
  ensureOwnedDirectory,
  isMissing,
  lstatIfPresent,
  safePath,
  syncDirectory,
} from "../../base/paths.ts";

const MAX_KEY = 2_048;
/** Holds what is written but not yet in its place. */
const STAGING = `${RUN_MEDIA_DIR}/.staging`;

/** A file that is written but not yet to be seen under its key. */
export type StagedFile = AsyncDisposable & {
  size: number;
  /** Puts it in its place, in the place of the one there. It does not wait, so that a row can change with it. */
  commit(): void;
  /** Makes that survive a power cut. */
  settle(): Promise<void>;
};

/** The bytes of everything that runs make and agents publish: a file for each storage key. */
export class ArtifactFiles {
  readonly #dataDir: string;

  constructor(dataDir: string) {
    this.#dataDir = dataDir;
  }

  /** Writes a file in the place of the one there, if any, and answers its size. */
  async put(key: string, bytes: Uint8Array): Promise<number> {
    await using staged = await this.stage(key, bytes);
    staged.commit();
    await staged.settle();
    return staged.size;
  }

  /** Writes a file beside its place. What is not committed goes with the staged file. */
  async stage(key: string, bytes: Uint8Array): Promise<StagedFile> {
    checkStorageKey(key);
    const folder = await ensureOwnedDirectory(this.#dataDir, `${RUN_MEDIA_DIR}/${dirname(key)}`);
    const draft = join(await ensureOwnedDirectory(this.#dataDir, STAGING), randomUUID());
    const discard = () => rm(draft, { force: true });
    try {
      await durableWrite(draft, bytes);
    } catch (error) {
      await discard();
      throw error;
    }
    return {
      size: bytes.length,
      commit: () => renameSync(draft, join(folder, basename(key))),
      settle: () => syncDirectory(folder),
      [Symbol.asyncDispose]: discard,
    };
  }

  /** The file's bytes, or null when there is none. */
  async read(key: string): Promise<Buffer | null> {
    const path = await safePath(this.#dataDir, `${RUN_MEDIA_DIR}/${checkStorageKey(key)}`);
    const found = await lstatIfPresent(path);
    if (!found?.isFile()) return null;
    try {
      return await readFile(path);
    } catch (error) {
      if (isMissing(error)) return null;
      throw error;
    }
  }

  /** Removes what the last controller left half done. Call it at the start. */
  async reconcile(): Promise<void> {
    await rm(await safePath(this.#dataDir, STAGING), { recursive: true, force: true });
  }

  /** The folders that lie directly in this one. */
  async folders(key: string): Promise<string[]> {
    const path = await safePath(this.#dataDir, `${RUN_MEDIA_DIR}/${checkStorageKey(key)}`);
    if (!(await lstatIfPresent(path))) return [];
    const entries = await readdir(path, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
  }

  /** Removes all files whose keys begin with this folder. */
  async removeFolder(key: string): Promise<void> {
    const path = await safePath(this.#dataDir, `${RUN_MEDIA_DIR}/${checkStorageKey(key)}`);
    await rm(path, { recursive: true, force: true });
  }
}

function checkStorageKey(key: string): string {
  const isPlain = !/[\\\0]/.test(key) && key.split("/").every((part) => !["", ".", ".."].includes(part));
  if (!isPlain || key.length > MAX_KEY) throw new Error("Invalid artifact storage key.");
  return key;
}
