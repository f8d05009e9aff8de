/*
 * Passes each operation on to the whole place after turning its path into one below the folder, so
 * that callers can go on using the workspace's paths.
 */
import { resolve } from "node:path/posix";
import type { CommandEnd, CommandOptions, Place, PlaceFile } from "../place.ts";
import { refusals } from "../place-refusals.ts";

/** A folder of a place, as a place of its own. Paths that name the same file in the whole place mean the one in it. */
export class PlaceWithin implements Place {
  readonly kind;
  readonly folder: string;
  readonly startFolder: string;
  readonly #whole: Place;

  constructor(whole: Place, folder: string) {
    this.#whole = whole;
    this.kind = whole.kind;
    this.folder = folder;
    this.startFolder = folder;
  }

  /**
   * Only the working directory is turned; paths within the command's text go on as they are.
   */
  run(command: string, { cwd = this.folder, ...options }: CommandOptions = {}): Promise<CommandEnd> {
    return this.#whole.run(command, { ...options, cwd: this.#path(cwd) });
  }

  read(path: string): Promise<Uint8Array> {
    return this.#whole.read(this.#path(path));
  }

  write(path: string, content: Uint8Array | string, mode?: number): Promise<void> {
    return this.#whole.write(this.#path(path), content, mode);
  }

  remove(path: string): Promise<void> {
    return this.#whole.remove(this.#path(path));
  }

  stat(path: string): Promise<PlaceFile | null> {
    return this.#whole.stat(this.#path(path));
  }

  resolve(path: string): Promise<string> {
    return this.#whole.resolve(this.#path(path));
  }

  #path(path: string): string {
    // The slash keeps /w/tree-2 from counting as part of /w/tree.
    const isIn = (folder: string, full: string) => full === folder || full.startsWith(`${folder}/`);
    const full = resolve(this.folder, path);
    // This comes first because the folder may lie within the whole place, and a path already in it
    // would be moved a second time.
    if (isIn(this.folder, full)) return full;
    if (!isIn(this.#whole.folder, full)) throw new Error(refusals.outside(path));
    // With /w as the whole and /w/t as the folder, /w/a.ts becomes /w/t/a.ts, and /w itself
    // becomes /w/t.
    return resolve(this.folder, full.slice(this.#whole.folder.length + 1));
  }
}
