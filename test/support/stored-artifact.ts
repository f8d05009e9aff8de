/*
 * Seeds a data folder with one thread, then opens the database again and publishes a page of two
 * files on behalf of that thread's run. `storeThreads` has to finish first: it makes the folder
 * that `realpath` resolves and closes its own database.
 */
import { realpath } from "node:fs/promises";
import { join } from "node:path";
import { WebArtifacts } from "../../src/controller/artifacts/web-artifacts.ts";
import { Database } from "../../src/controller/storage/database.ts";
import { ArtifactFiles } from "../../src/controller/storage/media/artifact-files.ts";
import { storeThreads } from "./stored-threads.ts";

/** Fills an application's data, before it starts, with a thread that has published this page, and gives its slug. */
export async function storeArtifact(dataDir: string, page: string): Promise<string> {
  await storeThreads(dataDir, ["Publish a page"]);
  const database = await Database.open(join(await realpath(dataDir), "controller"));
  try {
    // Needs no condition, because one title with the default single turn stores one prompt.
    const run = database.sqlite.prepare("SELECT id AS runId, thread_id AS threadId FROM runs").get();
    const { slug } = await new WebArtifacts(database, new ArtifactFiles(database.dataDir)).create({
      ...(run as { runId: string; threadId: string }),
      title: "A page",
      visibility: "private",
      entryPath: "index.html",
      files: [
        { path: "index.html", content: page, contentType: "text/html" },
        { path: "data.txt", content: "its own", contentType: "text/plain" },
      ],
    });
    return slug;
  } finally {
    database.close();
  }
}
