import { randomUUID } from "node:crypto";
import type { RunIntent, RunStatus } from "#ipc/runs.ts";
import { insertAttachmentRows } from "../../src/controller/storage/attachments.ts";
import type { Run } from "../../src/controller/storage/runs/run.ts";
import { Runs } from "../../src/controller/storage/runs/runs.ts";
import type { StagedAttachment } from "../../src/controller/storage/runs/staged-attachment.ts";
import { temporaryDatabase } from "./database.ts";

const NEXT: Partial<Record<RunStatus, RunStatus>> = { queued: "preparing", preparing: "running", running: "done" };

/** A runs store over a database with one project and one thread, and what a thread goes through. */
export async function temporaryRuns() {
  const database = await temporaryDatabase();
  const { sqlite } = database;
  const runs = new Runs(database, insertAttachmentRows);

  sqlite.exec("INSERT INTO projects (id, name, slug, created_at) VALUES ('p', 'Project', 'project', '')");
  const newThread = () => {
    const id = randomUUID();
    sqlite
      .prepare("INSERT INTO threads (id, project_id, title, created_at, updated_at) VALUES (?, 'p', '', '', '')")
      .run(id);
    return id;
  };
  const threadId = newThread();

  return {
    database,
    sqlite,
    runs,
    threadId,
    newThread,
    /** Submits a prompt to the thread. */
    submit(intent: Partial<RunIntent> = {}, attachments: StagedAttachment[] = []): Run {
      return database.transaction(() => runs.insert(randomUUID(), threadId, { prompt: "Go", ...intent }, attachments))
        .run;
    },
    /** Takes a run along the ordinary way to the status. */
    bring({ id }: Run, status: RunStatus): Run {
      let run = runs.get(id);
      while (run.status !== status) run = runs.transition(id, NEXT[run.status]!);
      return run;
    },
  };
}

/** A thread whose first run works, so that what is submitted waits. */
export async function busyThread() {
  const thread = await temporaryRuns();
  const working = thread.bring(thread.submit(), "running");
  const steer = (prompt: string, intent: object = {}, files: StagedAttachment[] = []) =>
    thread.submit({ prompt, queueIntent: "current_work", ...intent }, files);
  return { ...thread, working, steer };
}

/** What a run of the system's own is asked. */
export const task = { prompt: "Look", engineId: "codex:gpt", model: "gpt" };

/** A file of a prompt, as if it lay on disk. */
export function stagedFile(mediaType: string, sha256 = "0".repeat(64)): StagedAttachment {
  const file = { filename: "file", mediaType, sha256 };
  return { id: randomUUID(), ordinal: 0, byteSize: 1, ...file, digest: file };
}
