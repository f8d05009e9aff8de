import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import type { BigIntStats, Stats } from "node:fs";
import { chmodSync, copyFileSync, lstatSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { type Clone, macCloneCommand, notCloned } from "#lib/runtime/mac-clones.ts";
import { lookAt } from "../../base/paths.ts";
import { identityOf } from "../folders/source-look.ts";

/** Smaller files take less place than the time is worth that the call takes. */
const LEAST_SIZE = 65_536;

const CLONE_TIMEOUT_MS = 60_000;

/** A project can lie on another disk than its copies, where only what these hold already can be cloned. */
type Origin = "source" | "copies";
type Ahead = { origin: Origin; from: string; target: string; identity: string | null; object: string | null };
type Wanted = { from: string; target: string; objectsPath: string | null; stat: BigIntStats | null };

/**
 * Clones the larger files of many tasks in one call, before each is looked at and read: a Mac takes none from Node. A clone
 * counts only for a file that has not changed since.
 */
export class ClonesAhead {
  readonly #clone: (clones: readonly Clone[]) => readonly Clone[];
  readonly #made = new Map<string, Ahead>();
  /** By the place where the content is to be kept, the copied file that has it. */
  readonly #toKeep = new Map<string, string>();
  /** Until a disk turns out to take none. */
  readonly #works: Record<Origin, boolean> = { source: true, copies: true };

  /** `clone` gives those that it could not make. */
  constructor(clone = cloneOnMac) {
    this.#clone = clone;
  }

  /** False for a file that is not worth it. `stat` is null for content that never changes. */
  add({ from, target, objectsPath, stat }: Wanted): boolean {
    const origin = stat ? "source" : "copies";
    if (!this.#works[origin]) return false;
    const found = stat ?? lstatSync(from, { bigint: true, throwIfNoEntry: false });
    if (!found?.isFile() || found.size < LEAST_SIZE) return false;
    const object = objectsPath && join(objectsPath, `draft-${randomUUID()}`);
    this.#made.set(target, { origin, from, target, identity: stat && identityOf(stat), object });
    return true;
  }

  /** Clones what was added, each file also for the place where contents are kept. */
  make(): void {
    const wanted = [...this.#made.values()].flatMap(({ origin, from, target, object }) =>
      [target, object].flatMap((to) => (to === null ? [] : [{ origin, from, to }])),
    );
    if (wanted.length === 0) return;
    const failed = new Set(this.#clone(wanted).map(({ to }) => to));
    for (const origin of ["source", "copies"] as const) {
      const tried = wanted.filter((clone) => clone.origin === origin);
      if (tried.length > 0 && tried.every(({ to }) => failed.has(to))) this.#works[origin] = false;
    }
    for (const ahead of [...this.#made.values()]) {
      if (ahead.object && failed.has(ahead.object)) ahead.object = null;
      if (!failed.has(ahead.target)) continue;
      // Something else may be there, which is not to be dropped.
      this.#made.delete(ahead.target);
      if (ahead.object) rmSync(ahead.object, { force: true });
    }
  }

  /** Whether the target is a clone of the file as it is now. */
  take(source: string, target: string, stat: Stats | BigIntStats): boolean {
    const ahead = this.#made.get(target);
    if (!ahead) return false;
    const isSame = ahead.identity === null || ahead.identity === identityOf(stat as BigIntStats);
    const isTaken = ahead.from === source && isSame;
    if (!isTaken) this.drop(target);
    else if (!ahead.object) this.#made.delete(target);
    return isTaken;
  }

  /** Keeps the clone of a file that was taken, which was made for the place of contents. */
  keep(target: string, path: string): boolean {
    const object = this.#made.get(target)?.object;
    if (!object) return false;
    this.#made.delete(target);
    chmodSync(object, 0o600);
    renameSync(object, path);
    return true;
  }

  /** Has the content of a file that had to be copied be cloned from there, with the others of its call. */
  keepLater(copied: string, path: string): boolean {
    if (!this.#works.copies || lstatSync(copied).size < LEAST_SIZE) return false;
    if (!lookAt(path)) this.#toKeep.set(path, copied);
    return true;
  }

  /** Does that. What can't be cloned is copied. */
  finish(): void {
    const wanted = [...this.#toKeep].map(([to, from]) => ({ from, to }));
    this.#toKeep.clear();
    if (wanted.length === 0) return;
    const failed = new Set(this.#clone(wanted).map(({ to }) => to));
    this.#works.copies = failed.size < wanted.length;
    for (const { from, to } of wanted) {
      // Another thread may have put the same content there.
      if (failed.has(to) && lookAt(to)) continue;
      if (failed.has(to)) copyFileSync(from, to);
      chmodSync(to, 0o600);
    }
  }

  /** Removes a clone that came to nothing. */
  drop(target: string): void {
    const ahead = this.#made.get(target);
    this.#made.delete(target);
    for (const path of ahead ? [ahead.target, ahead.object] : []) if (path) rmSync(path, { force: true });
  }
}

function cloneOnMac(clones: readonly Clone[]): readonly Clone[] {
  const [program, args] = macCloneCommand(clones);
  const { status, stdout } = spawnSync(program, args, { env: {}, encoding: "utf8", timeout: CLONE_TIMEOUT_MS });
  return status === 0 ? notCloned(clones, stdout) : clones;
}
