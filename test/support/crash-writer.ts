// Works as a controller does, on the data directory that it is given, until it is killed. After each committed write it
// tells how far it is.
import { randomUUID } from "node:crypto";
import { setImmediate as sent } from "node:timers/promises";
import { Database } from "../../src/controller/storage/database.ts";
import { Runs } from "../../src/controller/storage/runs/runs.ts";
import { Settings } from "../../src/controller/storage/settings.ts";
import { createSqliteRunBus } from "../../src/controller/streams/run-bus.ts";

export type Progress = { runId: string; newestSeq: number; hasEnded: boolean; settingsWritten: number };

const FRAMES = 60;

process.on("disconnect", () => process.exit());

const database = await Database.open(process.argv[2]!);
database.sqlite.exec(`
  INSERT OR IGNORE INTO projects (id, name, slug, created_at) VALUES ('p', '', 'p', '');
  INSERT OR IGNORE INTO threads (id, project_id, title, created_at, updated_at) VALUES ('t', 'p', '', '', '');
`);
const runs = new Runs(database, () => {});
const bus = createSqliteRunBus(database);
const settings = new Settings(database);
let settingsWritten = (settings.get("written") as number | undefined) ?? 0;

async function tell(runId: string): Promise<void> {
  const { nextSeq, status } = runs.get(runId);
  const progress: Progress = { runId, newestSeq: nextSeq, hasEnded: status === "done", settingsWritten };
  process.send!(progress);
  await sent();
}

for (;;) {
  const runId = runs.liveIds("t")[0] ?? randomUUID();
  const run = runs.find(runId) ?? database.transaction(() => runs.insert(runId, "t", { prompt: "Go" })).run;
  await tell(runId);
  runs.transition(runId, "running");
  // Frames after the last saved cursor come again, as they do from an engine that outlived its controller.
  for (let frame = (run.daemonCursor ?? 0) + 1; frame <= FRAMES; frame++) {
    await bus.publish(runId, { kind: "status", data: { label: `${frame}` } }, `daemon:1:${frame}`);
    await tell(runId);
    if (frame % 7 === 0) {
      runs.saveDaemonCursor(runId, frame);
      settings.set("written", settingsWritten + 1);
      settingsWritten += 1;
      await tell(runId);
    }
  }
  runs.transition(runId, "done");
  await bus.markComplete(runId);
  await tell(runId);
}
