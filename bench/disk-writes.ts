import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as delay } from "node:timers/promises";
import type { Benchmark } from "./benchmark.ts";
import { LOCAL_MODEL, scriptedApplication } from "./scripted-application.ts";

const STREAM_MS = 30_000;

/** A minute of a quick model. */
const ANSWER = { text: "The shoes of the spring range come in four widths. ".repeat(300), paceMs: 20 };

export const diskWrites: Benchmark = {
  name: "bytes written to disk for a streamed answer, against the bytes kept",
  limit: 8,
  unit: "KB",
  lacks: () => (process.platform === "linux" ? null : "count of what each program writes"),
  async run() {
    await using application = await scriptedApplication(() => ANSWER);
    const threadId = await application.startThread({ prompt: "Which widths are there?", engineId: LOCAL_MODEL });
    await application.show(`#/thread/${threadId}`, `document.body.textContent.includes("four widths")`);
    const controller = application.controllerPid;
    using database = new DatabaseSync(join(application.dataDir, "controller/local.sqlite"), { readOnly: true });
    const size = () => ({ written: writtenBy(controller), kept: sizeOf(database) });
    const before = size();
    await delay(STREAM_MS);
    const after = size();
    return { measured: (after.written - before.written) / 1024, floor: (after.kept - before.kept) / 1024 };
  },
};

/** How many bytes the process and those that it started had written to a disk. */
function writtenBy(pid: number): number {
  const children = readdirSync(`/proc/${pid}/task`).flatMap((task) =>
    readFileSync(`/proc/${pid}/task/${task}/children`, "utf8").split(" ").filter(Boolean),
  );
  const own = /^write_bytes: (\d+)$/m.exec(readFileSync(`/proc/${pid}/io`, "utf8"));
  return children.reduce((sum, child) => sum + writtenBy(Number(child)), Number(own![1]));
}

function sizeOf(database: DatabaseSync): number {
  const pages = database.prepare("SELECT page_count * page_size AS bytes FROM pragma_page_count, pragma_page_size");
  return pages.get()!["bytes"] as number;
}
