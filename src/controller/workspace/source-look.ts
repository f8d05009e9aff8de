import type { BigIntStats } from "node:fs";
import { lstatSync } from "node:fs";
import { dirname, join } from "node:path";

/** A file below a folder that is not ours, so that anything on the way can become a link. */
export type SourceFile = { root: string; path: string };

/** Looks at many files of a folder, with one look at each folder on the way. Use it for a moment only. */
export class SourceLook {
  readonly #folders = new Map<string, boolean>();

  /** The file's status, links not followed; null when it is missing, when it is a folder, or below a link. */
  at({ root, path }: SourceFile): BigIntStats | null {
    const folder = dirname(path);
    if (folder !== "." && !this.#isOrdinaryFolder(root, folder)) return null;
    const stat = lstatSync(join(root, path), { bigint: true, throwIfNoEntry: false });
    return stat && !stat.isDirectory() ? stat : null;
  }

  #isOrdinaryFolder(root: string, path: string): boolean {
    const full = join(root, path);
    const known = this.#folders.get(full);
    if (known !== undefined) return known;
    const parent = dirname(path);
    const isOrdinary =
      (parent === "." || this.#isOrdinaryFolder(root, parent)) &&
      lstatSync(full, { throwIfNoEntry: false })?.isDirectory() === true;
    this.#folders.set(full, isOrdinary);
    return isOrdinary;
  }
}

/** Differs after every change, and when another file takes the place. The numbers are too wide for a `number`. */
export function identityOf({ dev, ino, size, ctimeNs }: BigIntStats): string {
  return `${dev}:${ino}:${size}:${ctimeNs}`;
}
