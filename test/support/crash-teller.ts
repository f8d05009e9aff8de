// Drives a run as a controller does, on the data directory that it is given, until it is killed. It tells what a window
// that follows the run gets to see, after the event whose number it is given.
import { join } from "node:path";
import { EngineHost } from "#lib/desktop-agent/engine-host.ts";
import type { RunEvent } from "#shared/events/tarn-event.ts";
import { openRunSide, type Script } from "./run-side.ts";

const PIECES = 25;

/** An answer that now and then reports something else. */
const answer: Script = [
  [
    { write: { kind: "message.part", data: { type: "text", partId: "p", text: "" } } },
    ...Array.from({ length: 12 }, (_, part) => [
      { speak: PIECES },
      { write: { kind: "status", data: { label: `Part ${part}` } } },
    ]).flat(),
    { done: "That was all." },
  ],
];

process.on("disconnect", () => process.exit());

const [dataDir, seen] = process.argv.slice(2);
const engine = new EngineHost({ runsDir: join(dataDir!, "engine-runs"), engineDir: import.meta.dirname });
const side = await openRunSide(dataDir!, engine);
const begun = side.database.sqlite.prepare("SELECT id FROM runs").get()?.["id"] as string | undefined;
const runId = begun ?? side.startThread(...answer).id;
side.coordinator.recover();
side.coordinator.kick(side.runs.get(runId).threadId);
for await (const event of side.bus.subscribe(runId, Number(seen), new AbortController().signal))
  process.send!(event satisfies RunEvent);
process.exit();
