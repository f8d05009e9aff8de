import { createHash } from "node:crypto";
import { rmSync } from "node:fs";
import type { Server } from "node:net";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { z } from "zod";
import { timeLimit } from "#shared/time-limit.ts";
import { sleep } from "#shared/waiting.ts";
import { ownFolder } from "../own-folder.ts";
import { answerQuestions, askOn } from "./question-socket.ts";

/** An instance that quits holds its lock a while longer, and one that starts opens its socket a little later. */
const PATIENCE_MS = 20_000;
const SQLITE_BUSY = 5;

/**
 * The one process that may use a data folder. An empty database in it serves as the lock: the operating system frees it
 * with its holder, however that ends, so no start has to guess whether a socket that it finds is still in use.
 */
export class SingleInstance {
  readonly #lock: DatabaseSync;
  readonly #socketPath: string;
  #server: Server | null = null;

  constructor(dataDir: string) {
    this.#lock = new DatabaseSync(join(dataDir, "instance.lock"), { timeout: 0 });
    // The path of a socket may have some hundred characters only, so the folder itself is no place for it.
    const name = createHash("sha256").update(dataDir).digest("hex").slice(0, 24);
    this.#socketPath = join(ownFolder(), `${name}.sock`);
  }

  /** True when this process is the first. Else the first one has heard of the arguments. */
  async claim(argv: readonly string[], onSecond: (argv: string[]) => boolean): Promise<boolean> {
    const late = timeLimit(PATIENCE_MS);
    while (!this.#take()) {
      const heard = await askOn(this.#socketPath, argv).then(
        (taken) => taken === true,
        // No socket yet, or no more: the lock tells which.
        () => false,
      );
      if (heard) {
        this.#lock.close();
        return false;
      }
      if (late.aborted) throw new Error("Another Tarnwick uses this data folder and does not answer.");
      await sleep(50);
    }
    // Only the holder of the lock listens here, so a socket in the way is one that a dead instance left.
    rmSync(this.#socketPath, { force: true });
    this.#server = await answerQuestions(this.#socketPath, (question) => onSecond(z.array(z.string()).parse(question)));
    return true;
  }

  release(): void {
    if (!this.#server) return;
    this.#server.close();
    this.#server = null;
    rmSync(this.#socketPath, { force: true });
    this.#lock.close();
  }

  #take(): boolean {
    try {
      this.#lock.exec("PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE");
      return true;
    } catch (error) {
      if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return false;
      throw error;
    }
  }
}
