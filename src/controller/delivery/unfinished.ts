import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { isMissing } from "../base/paths.ts";
import { replaceFile } from "../base/replace-file.ts";

/** What such folders are called among those in which commits are made. */
export const UNFINISHED = "unfinished-";
const NOTE = "note.json";

/**
 * A folder of ours for work that must not stay half done. A note in it tells how to end that, also to the next start when
 * this process is killed.
 */
export class Unfinished implements AsyncDisposable {
  readonly path: string;
  #isKept = false;

  constructor(path: string) {
    this.path = path;
  }

  static async begin(scratchRoot: string): Promise<Unfinished> {
    const unfinished = new Unfinished(join(scratchRoot, UNFINISHED + randomUUID()));
    await mkdir(unfinished.path, { mode: 0o700 });
    return unfinished;
  }

  /** Those that a killed process left. */
  static async left(scratchRoot: string): Promise<Unfinished[]> {
    const names = await readdir(scratchRoot);
    return names.filter((name) => name.startsWith(UNFINISHED)).map((name) => new Unfinished(join(scratchRoot, name)));
  }

  async note(note: unknown): Promise<void> {
    await replaceFile(join(this.path, NOTE), JSON.stringify(note));
  }

  /** Null when nothing had begun yet. */
  async readNote(): Promise<unknown> {
    try {
      return JSON.parse(await readFile(join(this.path, NOTE), "utf8"));
    } catch (error) {
      if (isMissing(error)) return null;
      throw error;
    }
  }

  /** Puts things right. What fails is left to the next start. */
  async end(work: () => Promise<void>): Promise<void> {
    this.#isKept = true;
    await work();
    this.#isKept = false;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    if (!this.#isKept) await rm(this.path, { recursive: true, force: true, maxRetries: 5 });
  }
}
