import { hiddenPath } from "#shared/workspace/reserved-paths.ts";
import { validateSymbolicLink } from "../../base/paths.ts";
import { ruleExclusion } from "../exclusions.ts";
import { foldersOf } from "../repo-paths.ts";

/** Judges where the symbolic links of a folder lead, from what a copy of the folder holds. */
export class LinkTargets {
  readonly #files: ReadonlyMap<string, unknown>;
  readonly #excludedRoots: readonly string[];
  /** Found when the first link needs them. */
  #folders: ReadonlySet<string> | null = null;

  constructor(files: ReadonlyMap<string, unknown>, excludedRoots: readonly string[]) {
    this.#files = files;
    this.#excludedRoots = excludedRoots;
  }

  /** Why a link can't be copied; null when it can. */
  problem(path: string, target: string): string | null {
    try {
      validateSymbolicLink(path, target, (destination) => this.#isLeftOut(destination));
      return null;
    } catch (error) {
      return (error as Error).message;
    }
  }

  #isLeftOut(path: string): boolean {
    if (hiddenPath(path)) return true;
    if (this.#files.has(path)) return false;
    // The rules speak of files, and this may be a folder.
    const rules = { files: {}, excludedRoots: this.#excludedRoots };
    const isExcluded = ruleExclusion(path, rules) !== null || ruleExclusion(`${path}/`, rules) !== null;
    if (!isExcluded) return false;
    this.#folders ??= foldersOf(this.#files.keys());
    return !this.#folders.has(path);
  }
}
