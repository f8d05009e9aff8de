import { readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isMissing } from "./paths.ts";
import type { Checkpoint } from "./records.ts";
import { checkpointSchema } from "./records.ts";

/** Where the starting contents of a copy lie, each named after its SHA-256. Whoever reads one checks it against that. */
export function objectRoot(filesPath: string): string {
  return join(dirname(filesPath), "objects");
}

/** What a copy's files were when it was made, as recorded beside them; null for a folder that is no finished copy. */
export async function readReceipt(filesPath: string): Promise<Checkpoint | null> {
  try {
    return checkpointSchema.parse(JSON.parse(await readFile(receiptPath(filesPath), "utf8")));
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

function receiptPath(filesPath: string): string {
  return join(dirname(filesPath), "checkpoint.json");
}
