import { createHash } from "node:crypto";
import { resolve } from "node:path/posix";
import type { Place } from "../place.ts";

/** Remembers files as the model last saw them, so that no edit undoes somebody else's. */
export class SeenFiles {
  readonly #place: Place;
  readonly #seen = new Map<string, string>();

  /** The files that the model changed, the latest last. */
  readonly #changed = new Set<string>();

  constructor(place: Place) {
    this.#place = place;
  }

  /** Whether the model read or wrote the file in this run. */
  has(path: string): boolean {
    return this.#seen.has(this.#nameOf(path));
  }

  note(path: string, bytes: Uint8Array): void {
    this.#seen.set(this.#nameOf(path), hashOf(bytes));
  }

  noteChange(path: string, bytes: Uint8Array | null): void {
    this.#changed.delete(path);
    if (!bytes) return;
    this.#changed.add(path);
    this.note(path, bytes);
  }

  get changed(): string[] {
    return [...this.#changed];
  }

  assertUnchanged(path: string, bytes: Uint8Array): void {
    const seen = this.#seen.get(this.#nameOf(path));
    if (seen !== undefined && seen !== hashOf(bytes))
      throw new Error(`${path} changed since you read it. Read it again.`);
  }

  #nameOf(path: string): string {
    return resolve(this.#place.folder, path);
  }
}

function hashOf(bytes: Uint8Array): string {
  return createHash("sha1").update(bytes).digest("base64");
}
