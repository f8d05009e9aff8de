/*
 * Writes a project and its threads straight through the storage classes, with no engine at work.
 * Each title becomes a thread whose first run is moved to `done` without an answer; further turns
 * get recorded events on the bus before their run is moved on. The database is closed at the end,
 * also after a failure.
 */
import { randomUUID } from "node:crypto";
import { mkdir, realpath } from "node:fs/promises";
import { join } from "node:path";
import { ThreadHolds } from "../../src/controller/base/thread-holds.ts";
import { insertAttachmentRows } from "../../src/controller/storage/attachments.ts";
import { Database } from "../../src/controller/storage/database.ts";
import { Projects } from "../../src/controller/storage/projects.ts";
import { Runs } from "../../src/controller/storage/runs/runs.ts";
import { Settings } from "../../src/controller/storage/settings.ts";
import { Threads } from "../../src/controller/storage/threads/threads.ts";
import { createSqliteRunBus } from "../../src/controller/streams/run-bus.ts";
import { addProject } from "./projects.ts";
import { answeredRun } from "./recorded-runs.ts";

type ThreadsOptions = {
  /** How many prompts each thread holds. From the second on they are answered with this text. */
  turns?: number;
  answer?: string;
};

/** Fills an application's data, before it starts, with a project and a finished thread for each title. */
export async function storeThreads(
  dataDir: string,
  titles: Iterable<string>,
  { turns = 1, answer = "It is done." }: ThreadsOptions = {},
): Promise<void> {
  await mkdir(dataDir, { recursive: true });
  // The data folder must exist by now, as `realpath` fails on a missing path.
  const folder = join(await realpath(dataDir), "web-shop");
  // Without `recursive` this throws if `web-shop` is there already, so a data folder can be filled
  // just once.
  await mkdir(folder);
  const database = await Database.open(join(await realpath(dataDir), "controller"));
  try {
    // Nothing of it has to outlive a power cut.
    database.sqlite.exec("PRAGMA synchronous = OFF");
    const project = await addProject(database, folder);
    const runs = new Runs(database, insertAttachmentRows);
    const threads = new Threads({
      database,
      holds: new ThreadHolds(() => {}),
      settings: new Settings(database),
      projects: new Projects(database),
      runs,
    });
    const bus = createSqliteRunBus(database);
    for (const title of titles) {
      const start = { threadId: randomUUID(), projectId: project.id, title, intent: { prompt: title } };
      const { firstRun } = threads.start({ ...start, place: "directory" });
      for (const status of ["running", "done"] as const) runs.transition(firstRun.id, status);
      // Counts from 2 because `threads.start` made the first prompt. With `turns` at 3, the title
      // "Shop" gives the prompts "Shop", "Shop, step 2" and "Shop, step 3".
      for (let turn = 2; turn <= turns; turn++) {
        const intent = { prompt: `${title}, step ${turn}` };
        const { id } = database.transaction(() => runs.insert(randomUUID(), start.threadId, intent, [])).run;
        for (const event of answeredRun(answer, 6_000)) await bus.publish(id, event);
        for (const status of ["preparing", "running", "done"] as const) runs.transition(id, status);
      }
    }
  } finally {
    database.close();
  }
}
