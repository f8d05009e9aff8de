import { foldedName, ignoresLetterCase } from "../base/folded-name.ts";
import { inCheckpoint } from "./exclusions.ts";
import type { Checkpoint } from "./records.ts";
import { foldersOf } from "./repo-paths.ts";

type Files = Checkpoint["files"];

/**
 * The files and folders that a copy started with, found by the spelling that its disk has for them now. Where letter case
 * is ignored, two folders of Git's can be one on the disk.
 */
export class StartingPaths {
  readonly #files: Files;
  readonly #isCaseless: boolean;
  readonly #folders: ReadonlySet<string>;
  #folded: { files: ReadonlyMap<string, string>; folders: ReadonlySet<string> } | null = null;

  constructor(files: Files, { isCaseless }: { isCaseless: boolean }) {
    this.#files = files;
    this.#isCaseless = isCaseless;
    this.#folders = foldersOf(Object.keys(files));
  }

  /** The path that the file had, or should have had; null for a new one. */
  fileAt(path: string): string | null {
    if (inCheckpoint({ files: this.#files }, path)) return path;
    return this.#isCaseless ? (this.#byFoldedName().files.get(foldedName(path)) ?? null) : null;
  }

  /** Whether the folder held a file, directly or further down. */
  hasFolder(path: string): boolean {
    return this.#folders.has(path) || (this.#isCaseless && this.#byFoldedName().folders.has(foldedName(path)));
  }

  #byFoldedName() {
    if (!this.#folded) {
      const files = new Map<string, string>();
      for (const [path, version] of Object.entries(this.#files)) {
        const name = foldedName(path);
        // Of two files with one name, the copy has the one with a version.
        if (version || !files.has(name)) files.set(name, path);
      }
      this.#folded = { files, folders: new Set([...this.#folders].map(foldedName)) };
    }
    return this.#folded;
  }
}

const known = new WeakMap<Files, StartingPaths>();

/** Going through the files of a large repository takes a moment, so it is done once for each copy. */
export function startingPaths(copyRoot: string, { files }: Pick<Checkpoint, "files">): StartingPaths {
  const paths = known.get(files) ?? new StartingPaths(files, { isCaseless: ignoresLetterCase(copyRoot) });
  known.set(files, paths);
  return paths;
}
