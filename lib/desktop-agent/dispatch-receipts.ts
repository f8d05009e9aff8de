import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { replaceFile } from "./replace-file.ts";

const receiptSchema = z.object({
  generation: z.int(),
  key: z.string(),
  /** This generation must never start. */
  closed: z.literal(true).optional(),
});
export type DispatchReceipt = z.infer<typeof receiptSchema>;

/** Which generation of each run was last started, or tried. Receipts outlive the runs' logs: nothing starts twice. */
export class DispatchReceipts {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  }

  has(runId: string): boolean {
    return existsSync(this.#path(runId));
  }

  /** Whether this generation or a later one has a receipt. */
  covers(runId: string, generation: number): boolean {
    return (
      this.has(runId) &&
      receiptSchema.parse(JSON.parse(readFileSync(this.#path(runId), "utf8"))).generation >= generation
    );
  }

  write(runId: string, receipt: DispatchReceipt): void {
    replaceFile(this.#path(runId), JSON.stringify(receipt));
  }

  /** The file in which the engine of this generation finds its answers. */
  answersPath(runId: string, generation: number): string {
    return `${this.#path(runId)}.answers-${generation}`;
  }

  /** Removes the answers of runs whose engines nobody reads any more. */
  removeAnswers(isRead: (runId: string) => boolean): void {
    for (const name of readdirSync(this.#folder)) {
      const runId = /^(.+)\.answers-\d+$/.exec(name)?.[1];
      if (runId && !isRead(runId)) rmSync(join(this.#folder, name), { force: true });
    }
  }

  #path(runId: string): string {
    return join(this.#folder, runId);
  }
}
