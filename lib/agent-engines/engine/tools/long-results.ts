import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { cutText, textEnd } from "#shared/cut-text.ts";
import { resultsFolder } from "../place-of-run.ts";
import type { ToolRun } from "../tool-run.ts";

/** What a model reads of one result. Every further step carries it along. */
const MOST_CHARACTERS = 50 * 1_024;
const HEAD = 30 * 1_024;
const TAIL = 15 * 1_024;

/** In a container, where the thread's changes leave it out. The person's own folder is not to hold them. */
const LOGS = ".tarn/logs";

/** Keeps what is too long for the model as files, where its tools find them. */
export class LongResults {
  readonly #run: Pick<ToolRun, "place" | "environment" | "payload">;
  #isHidden = false;

  constructor(run: Pick<ToolRun, "place" | "environment" | "payload">) {
    this.#run = run;
  }

  /** The text, or its beginning and its end with the path of the whole, where that could be kept. */
  async shorten(text: string): Promise<string> {
    if (text.length <= MOST_CHARACTERS) return text;
    const whole = await this.keep(text).then(
      (path) => `The whole text is in ${path}: search it, or read parts of it.`,
      (error: Error) => `The whole text could not be kept: ${error.message}`,
    );
    const left = text.length - HEAD - TAIL;
    return `${cutText(text, HEAD)}\n\n[${left} characters left out here. ${whole}]\n\n${textEnd(text, TAIL)}`;
  }

  /** Keeps a text, and tells where. */
  async keep(text: string): Promise<string> {
    const name = `${new Date().toISOString().slice(0, 19).replace(/\D/g, "")}-${randomUUID().slice(0, 8)}.txt`;
    const { place, environment, payload } = this.#run;
    if (place.kind === "folder") {
      const path = join(await resultsFolder(environment, payload.input.threadId), name);
      await writeFile(path, text, { mode: 0o600 });
      return path;
    }
    // No later search is to find them by chance.
    if (!this.#isHidden) await place.write(`${LOGS}/.gitignore`, "*\n");
    this.#isHidden = true;
    await place.write(`${LOGS}/${name}`, text);
    return `${LOGS}/${name}`;
  }
}
