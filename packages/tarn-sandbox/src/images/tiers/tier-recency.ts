import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { z } from "zod";
import { kindOf } from "../../failure-text.ts";

const fileSchema = z.object({ version: z.literal(1), used: z.record(z.string(), z.unknown()) });

/** Remembers when each image was last used, by its tag, so that the others can go. */
export class TierRecency {
  readonly #file: string;
  readonly #log: (message: string) => void;
  #used: Promise<Map<string, number>> | null = null;
  #lastStamp = 0;
  #saving: Promise<void> = Promise.resolve();

  constructor(file: string, log: (message: string) => void) {
    this.#file = file;
    this.#log = log;
  }

  /** In milliseconds since the epoch. */
  used(): Promise<ReadonlyMap<string, number>> {
    return this.#read();
  }

  #read(): Promise<Map<string, number>> {
    this.#used ??= readUses(this.#file);
    return this.#used;
  }

  async mark(tag: string): Promise<void> {
    const used = await this.#read();
    // No two uses tie.
    this.#lastStamp = Math.max(Date.now(), this.#lastStamp + 1);
    used.set(tag, this.#lastStamp);
    await this.#save(used);
  }

  async forget(tags: readonly string[]): Promise<void> {
    const used = await this.#read();
    for (const tag of tags) used.delete(tag);
    await this.#save(used);
  }

  /** Never fails: an image that goes too early is built again. */
  #save(used: ReadonlyMap<string, number>): Promise<void> {
    this.#saving = this.#saving.then(async () => {
      try {
        const draft = `${this.#file}.tmp`;
        await mkdir(dirname(this.#file), { recursive: true });
        await writeFile(draft, JSON.stringify({ version: 1, used: Object.fromEntries(used) }), { mode: 0o600 });
        await rename(draft, this.#file);
      } catch (error) {
        this.#log(`Could not record the sandbox tiers' last use (${kindOf(error)}).`);
      }
    });
    return this.#saving;
  }
}

async function readUses(file: string): Promise<Map<string, number>> {
  try {
    const { used } = fileSchema.parse(JSON.parse(await readFile(file, "utf8")));
    return new Map(Object.entries(used).filter((use): use is [string, number] => Number.isFinite(use[1])));
  } catch {
    return new Map(); // There is none yet, or it can't be read: then the images' age decides.
  }
}
