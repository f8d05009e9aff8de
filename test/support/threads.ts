import { randomUUID } from "node:crypto";
import type { RunIntent, RunStatus } from "#ipc/runs.ts";
import { ThreadHolds } from "../../src/controller/base/thread-holds.ts";
import { insertAttachmentRows } from "../../src/controller/storage/attachments.ts";
import { Projects } from "../../src/controller/storage/projects.ts";
import type { Run } from "../../src/controller/storage/runs/run.ts";
import { Runs } from "../../src/controller/storage/runs/runs.ts";
import { Settings } from "../../src/controller/storage/settings.ts";
import type { ThreadStartRequest } from "../../src/controller/storage/threads/start-requests.ts";
import type { ThreadStartOptions } from "../../src/controller/storage/threads/thread-starts.ts";
import { Threads } from "../../src/controller/storage/threads/threads.ts";
import { temporaryDatabase } from "./database.ts";

/** A threads store over a database with one project. */
export async function temporaryThreads() {
  const database = await temporaryDatabase();
  const { sqlite } = database;
  const projects = new Projects(database);
  const runs = new Runs(database, insertAttachmentRows);
  const holds = new ThreadHolds(() => {});
  const threads = new Threads({ database, holds, settings: new Settings(database), projects, runs });
  const project = projects.upsert({ root: "/code/app", source: "folder", remoteHost: null }, { dev: 1n, ino: 1n });

  return {
    database,
    sqlite,
    projects,
    runs,
    threads,
    holds,
    project,
    /** Starts a thread, in the project's folder itself unless the request says otherwise. */
    start(request: Partial<ThreadStartRequest> = {}, options?: ThreadStartOptions) {
      return threads.start(
        { threadId: randomUUID(), projectId: project.id, intent: { prompt: "Go" }, place: "directory", ...request },
        options,
      );
    },
    /** Submits another prompt to the thread. */
    submit(threadId: string, intent: Partial<RunIntent> = {}, runId: string = randomUUID()): Run {
      return database.transaction(() => runs.insert(runId, threadId, { prompt: "More", ...intent })).run;
    },
    /** Gives a run a status, whatever it had. */
    set({ id }: Run, status: RunStatus): Run {
      sqlite.prepare("UPDATE runs SET status = ? WHERE id = ?").run(status, id);
      return runs.get(id);
    },
    /** All rows that threads and runs consist of, to see that nothing changed. */
    everything() {
      const tables = ["threads", "thread_starts", "runs", "run_attachments", "settings"];
      return tables.map((table) => sqlite.prepare(`SELECT * FROM ${table} ORDER BY rowid`).all());
    },
  };
}
