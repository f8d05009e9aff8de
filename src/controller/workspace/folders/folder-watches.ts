import { randomUUID } from "node:crypto";
import { type FSWatcher, watch } from "node:fs";
import { basename } from "node:path";
import type { Ignores } from "./ignores.ts";

/** A folder that nobody asked about for so long is left alone. */
const FORGET_MS = 60_000;
/** A system that has much to tell may leave something out. */
const TRUST_MS = 5 * 60_000;
/** Git stores there what it names elsewhere. */
const OBJECTS = "**/.git/objects/**";

type Watch<Found> = {
  /** Null where the system tells of no changes. */
  watcher: FSWatcher | null;
  /** Null once something changed. */
  revision: string | null;
  namedAt: number;
  /** What was read there since. */
  found: Promise<Found> | null;
  /** What the folder is compared with. */
  basis: unknown;
  forgetting: NodeJS.Timeout;
};

/** Knows whether anything changed in a folder, so that nobody has to read all of it again to find that out. */
export class FolderWatches<Found> {
  readonly #watches = new Map<string, Watch<Found>>();

  /**
   * Names how the folder is from now on: the same until something in it changes that is not ignored, or it is compared
   * with something else. Null where only reading it tells.
   */
  async revision(root: string, basis: unknown, ignores: () => Promise<Ignores>): Promise<string | null> {
    const known = this.#watches.get(root) ?? this.#watch(root, await ignores());
    known.forgetting.refresh();
    if (!known.watcher) return null;
    const isOld = performance.now() - known.namedAt > TRUST_MS;
    if (known.revision === null || known.basis !== basis || isOld)
      Object.assign(known, { revision: randomUUID(), namedAt: performance.now(), basis, found: null });
    return known.revision;
  }

  /** Gives what was read last, and reads anew where that may be another by now. */
  async latest(
    root: string,
    basis: unknown,
    ignores: () => Promise<Ignores>,
    read: () => Promise<Found>,
  ): Promise<Found> {
    const revision = await this.revision(root, basis, ignores);
    const known = this.#watches.get(root);
    if (!known || revision === null || known.revision !== revision) return read();
    if (!known.found) {
      const reading = read();
      known.found = reading;
      reading.catch(() => {
        if (known.found === reading) known.found = null;
      });
    }
    return known.found;
  }

  /** Counts the folder as changed: a system tells of that some moments later. False when nobody follows it. */
  expectChange(root: string): boolean {
    const known = this.#watches.get(root);
    if (known) known.revision = null;
    return known !== undefined;
  }

  #watch(root: string, ignores: Ignores): Watch<Found> {
    const forgetting = setTimeout(() => this.#forget(root), FORGET_MS).unref();
    const made: Watch<Found> = {
      watcher: null,
      revision: null,
      namedAt: 0,
      found: null,
      basis: undefined,
      forgetting,
    };
    this.#forget(root);
    this.#watches.set(root, made);
    try {
      const ignore = [OBJECTS, (path: string) => ignores.excludes(path, true)];
      made.watcher = watch(root, { recursive: true, persistent: false, ignore }, (_event, name) => {
        made.revision = null;
        // Others are ignored from now on.
        if (name && basename(name) === ".gitignore") this.#forget(root);
      });
      // A system watches only so many files.
      made.watcher.on("error", () => {
        made.watcher?.close();
        made.watcher = null;
      });
    } catch {
      // The folder is not there, or cannot be watched.
    }
    return made;
  }

  #forget(root: string): void {
    const known = this.#watches.get(root);
    this.#watches.delete(root);
    clearTimeout(known?.forgetting);
    known?.watcher?.close();
  }
}
