import type { Stats } from "node:fs";

/** What a file's status tells about its content: while none of this changes, the bytes stay the same. */
export type ContentStat = Pick<Stats, "dev" | "ino" | "size" | "mode" | "mtimeMs" | "ctimeMs">;

/** Clocks of file systems are coarse: two writes this close together can leave one and the same status. */
const RACY_MS = 3_000;
/** As many as six threads have that work on one of the largest projects. Only what is in use takes memory. */
const MOST_FILES = 1_000_000;

const FIELDS = ["dev", "ino", "size", "mode", "mtimeMs", "ctimeMs"] as const;
const HASH_BYTES = 32;

/** Remembers the SHA-256 of files, so that a file is read again only after it changed. */
export class ContentHashes {
  /** By inode, the place of the file in the two lists below. */
  readonly #places = new Map<number, number>();
  readonly #stats = new Float64Array(MOST_FILES * FIELDS.length);
  readonly #hashes = Buffer.alloc(MOST_FILES * HASH_BYTES);
  #next = 0;

  get(stat: ContentStat): string | null {
    const place = this.#places.get(stat.ino);
    if (place === undefined) return null;
    const start = place * FIELDS.length;
    if (FIELDS.some((field, index) => this.#stats[start + index] !== stat[field])) return null;
    return this.#hashes.toString("hex", place * HASH_BYTES, (place + 1) * HASH_BYTES);
  }

  /** Keeps the hash of the bytes that were read after `stat`, which was taken at `statAt` or later. */
  set(stat: ContentStat, hash: string, statAt: number): void {
    if (Math.max(stat.mtimeMs, stat.ctimeMs) > statAt - RACY_MS) {
      this.#places.delete(stat.ino);
      return;
    }
    const place = this.#places.get(stat.ino) ?? this.#freePlace();
    for (const [index, field] of FIELDS.entries()) this.#stats[place * FIELDS.length + index] = stat[field];
    this.#hashes.write(hash, place * HASH_BYTES, "hex");
    this.#places.set(stat.ino, place);
  }

  /** That of the file which was added longest ago, once all are taken. */
  #freePlace(): number {
    const place = this.#next;
    this.#next = (place + 1) % MOST_FILES;
    const before = this.#stats[place * FIELDS.length + FIELDS.indexOf("ino")]!;
    if (this.#places.get(before) === place) this.#places.delete(before);
    return place;
  }
}

/** The one memory of the whole controller: whoever hashes a file of a workspace saves the others the reading. */
export const contentHashes = new ContentHashes();
