import { createReadStream } from "node:fs";

const NEXT_FILE = "\ndiff --git ";

/** Collects the patches of files, each whole or not at all, up to a length. */
export class FittingPatch {
  text = "";
  /** How many files it holds. */
  files = 0;
  truncated = false;
  /** In what `lengthOf` counts. */
  length = 0;
  readonly #maxLength: number;
  readonly #lengthOf: (text: string) => number;

  /** `lengthOf` gives at least the number of characters. */
  constructor(maxLength: number, lengthOf = (text: string) => text.length) {
    this.#maxLength = maxLength;
    this.#lengthOf = lengthOf;
  }

  /** Adds what fits of a file with patches. */
  async take(path: string): Promise<void> {
    let rest = "";
    let isTooLong = false;
    const end = (piece: string) => {
      const length = this.length + this.#lengthOf(piece);
      if (isTooLong || length > this.#maxLength) this.truncated = true;
      else {
        this.text += piece;
        this.length = length;
        this.files++;
      }
      isTooLong = false;
    };
    for await (const chunk of createReadStream(path, { encoding: "utf8" })) {
      rest += chunk;
      for (let next = rest.indexOf(NEXT_FILE); next !== -1; next = rest.indexOf(NEXT_FILE)) {
        end(rest.slice(0, next + 1));
        rest = rest.slice(next + 1);
      }
      if (this.length + rest.length <= this.#maxLength) continue;
      // Only the next file's beginning can still matter.
      isTooLong = true;
      rest = rest.slice(-NEXT_FILE.length);
    }
    if (rest) end(rest);
  }
}
