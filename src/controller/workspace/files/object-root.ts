import { dirname, join } from "node:path";

/** Where the starting contents of a copy lie, each named after its SHA-256. Whoever reads one checks it against that. */
export function objectRoot(filesPath: string): string {
  return join(dirname(filesPath), "objects");
}
