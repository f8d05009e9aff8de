import { randomUUID } from "node:crypto";
import { Database } from "../../src/controller/storage/database.ts";
import { Runs } from "../../src/controller/storage/runs/runs.ts";
import { createSqliteRunBus } from "../../src/controller/streams/run-bus.ts";

type EarlierRuns = {
  count: number;
  /** How long each answer is, in estimated tokens. */
  tokens: number;
};

/** Gives a thread as many runs as if it had gone on for weeks. No controller may have the data open. */
export async function addEarlierRuns(dataDir: string, threadId: string, { count, tokens }: EarlierRuns): Promise<void> {
  const database = await Database.open(dataDir);
  const runs = new Runs(database, () => {});
  const bus = createSqliteRunBus(database);
  for (let index = 1; index <= count; index++) {
    const { id } = database.transaction(() => runs.insert(randomUUID(), threadId, { prompt: `Task ${index}` })).run;
    runs.transition(id, "preparing");
    runs.transition(id, "running");
    const text = `Did task ${index}. `.repeat((tokens * 4) / 15);
    await bus.publish(id, { kind: "message.part", data: { partId: "a", type: "text", text, final: true } });
    runs.transition(id, "done");
  }
  database.close();
}
