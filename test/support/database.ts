import { join } from "node:path";
import { onTestFinished } from "vitest";
import { Database } from "../../src/controller/storage/database.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** An empty database for the running test, in a data directory of its own. */
export async function temporaryDatabase(): Promise<Database> {
  const database = await Database.open(join(await temporaryFolder(), "controller"));
  onTestFinished(() => database.close());
  return database;
}
