import { randomUUID } from "node:crypto";
import { readdir, readFile, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { ensureOwnedDirectory } from "../../base/paths.ts";
import { replaceFile } from "../../base/replace-file.ts";
import type { Checkpoint } from "../records.ts";
import { checkpointSchema } from "../records.ts";
import { checkpointDigest } from "./checkpoint.ts";
import { projectSourceHead } from "./copy-source.ts";

/** A copy of a project's folder that was made before any thread needed it. */
export type PrebuiltSource = {
  filesPath: string;
  checkpoint: Checkpoint;
  /** Tells one set of files from another. */
  digest: string;
};

const currentSchema = z.object({ generation: uuidSchema, checkpoint: checkpointSchema, digest: z.string() });

/**
 * Copies the project into an empty folder. What is still as in `base` can be taken from there; if that is all, nothing need
 * be copied, and its checkpoint is the answer.
 */
export type TakeSnapshot = (filesPath: string, base: PrebuiltSource | null) => Promise<Checkpoint>;

/** Keeps a prebuilt source for each project. Each change makes a new generation of it, in a folder of its own. */
export class PrebuiltSources {
  readonly #root: string;
  readonly #current = new Map<string, Promise<PrebuiltSource | null>>();
  readonly #preparations = new Map<string, Promise<PrebuiltSource>>();
  /** The sources that someone copies from now, once for each of them. */
  #uses: PrebuiltSource[] = [];

  constructor(root: string) {
    this.#root = root;
  }

  /** Runs the action with the project's source, if there is one, and keeps its files in place meanwhile. */
  async use<Result>(projectId: string, action: (source: PrebuiltSource | null) => Promise<Result>): Promise<Result> {
    let current = this.#current.get(projectId);
    if (!current) {
      current = this.#readCurrent(projectId);
      this.#current.set(projectId, current);
    }
    const source = await current;
    if (!source) return action(null);
    this.#uses.push(source);
    try {
      return await action(source);
    } finally {
      this.#uses.splice(this.#uses.indexOf(source), 1);
    }
  }

  /** Brings the project's source up to date. Whoever asks meanwhile gets the same one. */
  prepare(projectId: string, takeSnapshot: TakeSnapshot): Promise<PrebuiltSource> {
    let preparation = this.#preparations.get(projectId);
    if (!preparation) {
      preparation = this.use(projectId, (base) => this.#prepare(projectId, base, takeSnapshot)).finally(() =>
        this.#preparations.delete(projectId),
      );
      this.#preparations.set(projectId, preparation);
    }
    return preparation;
  }

  /** Removes the sources of projects that are gone. One that is in use stays for a later time. */
  async removeOthers(isNeeded: (projectId: string) => boolean): Promise<void> {
    for (const projectId of await readdir(this.#root).catch(() => [])) {
      const folder = join(this.#root, projectId);
      const isInUse =
        this.#preparations.has(projectId) || this.#uses.some(({ filesPath }) => filesPath.startsWith(`${folder}/`));
      if (isInUse || isNeeded(projectId)) continue;
      // Whoever asks for it from now on gets none.
      this.#current.set(projectId, Promise.resolve(null));
      await rm(folder, { recursive: true, force: true });
    }
  }

  async #prepare(projectId: string, base: PrebuiltSource | null, takeSnapshot: TakeSnapshot): Promise<PrebuiltSource> {
    await this.#removeOld(projectId);
    const generation = randomUUID();
    const source = this.#at(projectId, generation);
    const path = join(basename(this.#root), projectId, generation, basename(source.filesPath));
    await ensureOwnedDirectory(dirname(this.#root), path, { sync: false });
    let isNeeded = false;
    try {
      const checkpoint = await takeSnapshot(source.filesPath, base);
      if (base?.checkpoint === checkpoint) return base;
      const digest = checkpointDigest(checkpoint);
      if (base && digest === base.digest && isSameSource(checkpoint, base.checkpoint)) return base;
      const prepared = { ...source, checkpoint, digest };
      await replaceFile(this.#currentPath(projectId), JSON.stringify({ generation, checkpoint, digest }));
      isNeeded = true;
      this.#current.set(projectId, Promise.resolve(prepared));
      return prepared;
    } finally {
      if (!isNeeded) await rm(dirname(source.filesPath), { recursive: true, force: true });
    }
  }

  /**
   * Removes what an unfinished preparation left, and the generations before the current one: no sooner than at the next
   * preparation, since a copy may still be made from the last of them.
   */
  async #removeOld(projectId: string): Promise<void> {
    const kept = [await this.#current.get(projectId), ...this.#uses].map(
      (source) => source && dirname(source.filesPath),
    );
    const folder = join(this.#root, projectId);
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      const generation = join(folder, entry.name);
      if (entry.isDirectory() && !kept.includes(generation)) await rm(generation, { recursive: true, force: true });
    }
  }

  /** Null also when the record can't be read: without a source, copies only take longer. */
  async #readCurrent(projectId: string): Promise<PrebuiltSource | null> {
    try {
      const stored = currentSchema.parse(JSON.parse(await readFile(this.#currentPath(projectId), "utf8")));
      const { generation, checkpoint, digest } = stored;
      return { ...this.#at(projectId, generation), checkpoint, digest };
    } catch {
      return null;
    }
  }

  #currentPath(projectId: string): string {
    return join(this.#root, projectId, "current.json");
  }

  #at(projectId: string, generation: string): Pick<PrebuiltSource, "filesPath"> {
    return { filesPath: join(this.#root, projectId, generation, "files") };
  }
}

function isSameSource(one: Checkpoint, other: Checkpoint): boolean {
  return projectSourceHead(one) === projectSourceHead(other) && isDeepStrictEqual(one.gitBlobs, other.gitBlobs);
}
