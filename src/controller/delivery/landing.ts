import { mkdirSync, renameSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { inPinnedFolder } from "#lib/runtime/pinned-folder.ts";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { lookAt } from "../base/paths.ts";
import { entryAt, hasChangedSince } from "./changed-since.ts";
import { ensureParents } from "./copy-files.ts";

/** A path of a copy that gets another file or link, or loses the one it has. */
export type LandingPath = { path: string; isNew: boolean };

export type LandingPlan = {
  copyRoot: string;
  /** A folder on the same disk: it holds the new files, and gets what they replace. */
  folder: string;
  /** First those that go: a file may take the place of a folder, or the reverse. */
  paths: readonly LandingPath[];
};

/** Brings files into a thread's copy, so that all can be put back at any point: also by another process, after a kill. */
export class Landing {
  readonly #plan: LandingPlan;

  constructor(plan: LandingPlan) {
    this.#plan = plan;
  }

  /** Where the new files lie until they are brought in. */
  static newFiles(folder: string): string {
    return join(folder, "new");
  }

  /** Fails where something was written at one of the paths since the copy was looked at, by the clock of the disk. */
  async land({ lookedAt }: { lookedAt: number }): Promise<void> {
    const { copyRoot, folder, paths } = this.#plan;
    mkdirSync(join(folder, "old"), { recursive: true, mode: 0o700 });
    const slices = new TimeSlices();
    for (const [index, { path, isNew }] of paths.entries()) {
      await slices.pause();
      const found = entryAt(copyRoot, path);
      if (found && !found.isDirectory() && hasChangedSince(copyRoot, path, lookedAt)) throw changedMeanwhile(path);
      if (isNew) ensureParents(copyRoot, path);
      // What is a folder by now holds other files.
      else if (found?.isDirectory() !== false) continue;
      inPinnedFolder(copyRoot, dirname(path), () => {
        if (lookAt(basename(path))) renameSync(basename(path), this.#old(index));
        if (isNew) renameSync(this.#new(path), basename(path));
      });
    }
    // A program that had one open may have written until now.
    for (const [index, { path }] of paths.entries()) {
      const old = lookAt(this.#old(index));
      if (old?.isFile() && old.mtimeMs >= lookedAt) throw changedMeanwhile(path);
    }
  }

  /** Where it is stopped too, it can be begun again. */
  async undo(): Promise<void> {
    const { copyRoot, paths } = this.#plan;
    const slices = new TimeSlices();
    for (const [index, { path, isNew }] of [...paths.entries()].reverse()) {
      await slices.pause();
      const hasLanded = isNew && !lookAt(this.#new(path));
      const isReplaced = lookAt(this.#old(index)) !== null;
      if (!hasLanded && !isReplaced) continue;
      inPinnedFolder(copyRoot, dirname(path), () => {
        if (hasLanded && lookAt(basename(path))) renameSync(basename(path), this.#new(path));
        if (isReplaced) renameSync(this.#old(index), basename(path));
      });
    }
  }

  #new(path: string): string {
    return join(Landing.newFiles(this.#plan.folder), path);
  }

  #old(index: number): string {
    return join(this.#plan.folder, "old", String(index));
  }
}

function changedMeanwhile(path: string): NotNow {
  return new NotNow(`${path} changed in this thread meanwhile, so nothing was replaced. Try again.`);
}

/** Nothing was written, since somebody else is at work there. */
export class NotNow extends Error {}
