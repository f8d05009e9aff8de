import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { cutText, textEnd } from "#shared/cut-text.ts";
import type { Place } from "../place.ts";

/** What a model reads of one result. Every further step carries it along. */
const MOST_CHARACTERS = 50 * 1_024;
const HEAD = 30 * 1_024;
const TAIL = 15 * 1_024;

/** In a container, where the thread's changes leave it out. */
const LOGS = ".tarn/logs";

/** Keeps what is too long for the model as files, where its tools find them. */
export class LongResults {
  readonly #place: Place;
  readonly #folder: string | null;
  #isHidden = false;

  /** `folder` is given for a run in the person's own folder, which the files stay out of. */
  constructor(place: Place, folder: string | null) {
    this.#place = place;
    this.#folder = folder;
  }

  /** The text, or its beginning and its end with the path of the whole. */
  async shorten(text: string): Promise<string> {
    if (text.length <= MOST_CHARACTERS) return text;
    const path = await this.keep(text);
    const left = text.length - HEAD - TAIL;
    return `${cutText(text, HEAD)}\n\n[${left} characters left out here. The whole text is in ${path}: search it, or read parts of it.]\n\n${textEnd(text, TAIL)}`;
  }

  /** Keeps a text, and tells where. */
  async keep(text: string): Promise<string> {
    const name = `${new Date().toISOString().slice(0, 19).replace(/\D/g, "")}-${randomUUID().slice(0, 8)}.txt`;
    if (this.#folder) {
      const path = join(this.#folder, name);
      await writeFile(path, text, { mode: 0o600 });
      return path;
    }
    // No later search is to find them by chance.
    if (!this.#isHidden) await this.#place.write(`${LOGS}/.gitignore`, "*\n");
    this.#isHidden = true;
    await this.#place.write(`${LOGS}/${name}`, text);
    return `${LOGS}/${name}`;
  }
}
