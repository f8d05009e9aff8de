import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { cutText, textEnd } from "#shared/cut-text.ts";
import { historyText } from "../../history/history-entries.ts";
import { resultsFolder } from "../place-of-run.ts";
import type { ToolOutcome } from "../tool.ts";
import type { ToolRun } from "../tool-run.ts";

/**
 * What a model gets of one result, in bytes. Of more than 48,000 Codex drops the middle, and Claude Code puts more than
 * 50,000 characters where none of our tools can read.
 */
export const MOST_RESULT_BYTES = 45_000;
/** What is said of the part that is left out. */
const NOTE_BYTES = 400;
/** The beginning's share. The rest is for the end. */
const HEAD_SHARE = 0.65;

/** In a container, where the thread's changes leave it out. The person's own folder is not to hold them. */
const LOGS = ".tarn/logs";

type Room = {
  most?: number;
  /** How much of the room a text takes. */
  sizeOf?(text: string): number;
};

/** Keeps what is too long for the model as files, where its tools find them. */
export class LongResults {
  readonly #run: Pick<ToolRun, "place" | "environment" | "payload">;
  #isHidden = false;

  constructor(run: Pick<ToolRun, "place" | "environment" | "payload">) {
    this.#run = run;
  }

  /** What the model gets of a tool's outcome, whichever tool it is. */
  async fit(outcome: ToolOutcome): Promise<ToolOutcome> {
    const texts = outcome.content.flatMap((part) => (part.type === "text" ? part.text : []));
    if (sum(texts.map(byteLength)) <= MOST_RESULT_BYTES) return outcome;
    const text = await this.shorten(texts.join("\n"));
    const others = outcome.content.filter(({ type }) => type !== "text");
    return { ...outcome, content: [{ type: "text", text }, ...others] };
  }

  /** The text, or its beginning and its end with the path of the whole, where that could be kept. */
  async shorten(text: string, { most = MOST_RESULT_BYTES, sizeOf = byteLength }: Room = {}): Promise<string> {
    if (sizeOf(text) <= most) return text;
    const whole = await this.keep(inLines(text)).then(
      (path) => `The whole text is in ${path}: search it, or read parts of it.`,
      (error: Error) => `The whole text could not be kept: ${error.message}`,
    );
    const room = Math.max(0, most - NOTE_BYTES);
    const longest = (cut: typeof cutText, share: number) => longestPart((length) => cut(text, length), sizeOf, share);
    const head = longest(cutText, room * HEAD_SHARE);
    const tail = longest(textEnd, room * (1 - HEAD_SHARE));
    const left = text.length - head.length - tail.length;
    return `${head}\n\n[${left} characters left out here. ${whole}]\n\n${tail}`;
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

const byteLength = (text: string) => Buffer.byteLength(text);
const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);

/** The longest part of a text that takes no more room than this. Each character takes at least one. */
function longestPart(partOf: (length: number) => string, sizeOf: (text: string) => number, most: number): string {
  let fits = 0;
  for (let step = 2 ** Math.floor(Math.log2(Math.max(1, most))); step >= 1; step /= 2)
    if (sizeOf(partOf(fits + step)) <= most) fits += step;
  return partOf(fits);
}

/** A record stands on one line, of which nobody could read a part. */
function inLines(text: string): string {
  if (!/^\s*[{[]/.test(text)) return text;
  try {
    return historyText(JSON.parse(text));
  } catch {
    return text; // It only looks like one.
  }
}
