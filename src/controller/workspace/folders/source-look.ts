import type { BigIntStats } from "node:fs";
import { lstatSync } from "node:fs";
import { dirname, join } from "node:path";

/** A file below a folder that is not ours, so that anything on the way can become a link. */
export type SourceFile = { root: string; path: string };

/** Looks at many files of a folder, with one look at each folder on the way. Use it for a moment only. */
export class SourceLook {
  readonly #folders = new Map<string, boolean>();

  /** The file's status, links not followed; null when it is missing, when it is a folder, or below a link. */
  at(file: SourceFile): BigIntStats | null {
    if (!this.isInOrdinaryFolder(file)) return null;
    const stat = lstatSync(join(file.root, file.path), { bigint: true, throwIfNoEntry: false });
    return stat && !stat.isDirectory() ? stat : null;
  }

  /** False below a link, which could lead out of the root, and where a folder is missing. */
  isInOrdinaryFolder({ root, path }: SourceFile): boolean {
    const folder = dirname(path);
    if (folder === ".") return true;
    const full = `${root}/${folder}`;
    const known = this.#folders.get(full);
    if (known !== undefined) return known;
    const isOrdinary =
      this.isInOrdinaryFolder({ root, path: folder }) &&
      lstatSync(full, { throwIfNoEntry: false })?.isDirectory() === true;
    this.#folders.set(full, isOrdinary);
    return isOrdinary;
  }
}

/** Differs after every change, and when another file takes the place. The numbers are too wide for a `number`. */
export function identityOf({ dev, ino, size, ctimeNs }: BigIntStats): string {
  return `${dev}:${ino}:${size}:${ctimeNs}`;
}
