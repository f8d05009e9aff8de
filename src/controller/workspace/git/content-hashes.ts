import type { Stats } from "node:fs";

/** What a file's status tells about its content: while none of this changes, the bytes stay the same. */
export type ContentStat = Pick<Stats, "dev" | "ino" | "size" | "mode" | "mtimeMs" | "ctimeMs">;

/** Clocks of file systems are coarse: two writes this close together can leave one and the same status. */
const RACY_MS = 3_000;
const MAX_ENTRIES = 200_000;

/** Remembers the SHA-256 of files, so that a file is read again only after it changed. */
export class ContentHashes {
  readonly #entries = new Map<string, ContentStat & { hash: string }>();

  get(path: string, stat: ContentStat): string | null {
    const entry = this.#entries.get(path);
    return entry &&
      entry.dev === stat.dev &&
      entry.ino === stat.ino &&
      entry.size === stat.size &&
      entry.mode === stat.mode &&
      entry.mtimeMs === stat.mtimeMs &&
      entry.ctimeMs === stat.ctimeMs
      ? entry.hash
      : null;
  }

  /** Keeps the hash of the bytes that were read after `stat`, which was taken at `statAt` or later. */
  set(path: string, stat: ContentStat, hash: string, statAt: number): void {
    this.#entries.delete(path);
    const { dev, ino, size, mode, mtimeMs, ctimeMs } = stat;
    if (Math.max(mtimeMs, ctimeMs) > statAt - RACY_MS) return;
    if (this.#entries.size >= MAX_ENTRIES) this.#entries.delete(this.#entries.keys().next().value!);
    this.#entries.set(path, { dev, ino, size, mode, mtimeMs, ctimeMs, hash });
  }
}

/** The one memory of the whole controller: whoever hashes a file of a workspace saves the others the reading. */
export const contentHashes = new ContentHashes();
