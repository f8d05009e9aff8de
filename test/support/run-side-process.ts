// A controller's run side in a process of its own, which can be killed. It starts a thread with two prompts, the first
// of them by the script that it is given, and tells when the first engine works. A message names the way to close.
import { join } from "node:path";
import { EngineHost } from "#lib/desktop-agent/engine-host.ts";
import type { Script } from "./run-side.ts";
import { openRunSide } from "./run-side.ts";

export type Started = { runId: string; nextId: string; threadId: string; enginePid: number };

const dataDir = process.argv[2]!;
const script = JSON.parse(process.argv[3]!) as Script;

const engine = new EngineHost({ runsDir: join(dataDir, "engine-runs"), engineDir: import.meta.dirname });
const { bus, coordinator, database, startThread, submit } = await openRunSide(dataDir, engine);
process.on("disconnect", () => process.exit());
process.on("message", async (mode: "quit" | "update") => {
  await coordinator.close(mode);
  engine.stop();
  database.close();
  process.exit();
});

const { id: runId, threadId } = startThread(...script);
const { id: nextId } = submit(threadId, [{ done: "Next." }]);
coordinator.kick(threadId);
for await (const { kind } of bus.subscribe(runId, 0, new AbortController().signal)) {
  if (kind !== "status") continue;
  const started: Started = { runId, nextId, threadId, enginePid: engine.pid(runId)! };
  process.send!(started);
}
