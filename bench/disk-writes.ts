/*
 * Compares what the controller and its child processes write to disk during a streamed answer with
 * how much the database grows meanwhile. Both benchmarks share writtenFor and differ in how they
 * ask the question. It starts the application with a scripted model, asks, waits until the model
 * got the question, and then reads both counts twice, STREAM_MS apart.
 */
import { randomUUID } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as delay } from "node:timers/promises";
import type { Benchmark } from "./benchmark.ts";
import { LOCAL_MODEL, type ScriptedApplication, scriptedApplication } from "./scripted-application.ts";

/**
 * Shorter than the minute that the answer takes, so that the second reading comes while it still
 * streams.
 */
const STREAM_MS = 30_000;

/** A minute of a quick model. */
const ANSWER = { text: "The shoes of the spring range come in four widths. ".repeat(300), paceMs: 20 };
/**
 * Also the mark by which the scripted model knows when to answer at length; other prompts must not
 * contain it.
 */
const QUESTION = "Which widths are there?";

export const diskWrites = writtenFor("a streamed answer", async ({ show, startThread }) => {
  const threadId = await startThread({ prompt: QUESTION, engineId: LOCAL_MODEL });
  await show(`#/thread/${threadId}`, `document.body.textContent.includes("four widths")`);
});

/**
 * The first prompt gets the short answer, which is awaited on the page, so that the long one
 * belongs to the second question alone.
 */
export const diskWritesBeside = writtenFor(`a streamed "By the way" answer`, async (application) => {
  const { invoke, show, startThread } = application;
  const threadId = await startThread({ prompt: "Sell shoes", engineId: LOCAL_MODEL });
  await show(`#/thread/${threadId}`, `document.body.textContent.includes("They sell.")`);
  await invoke("runs.contextualAsk", { threadId, runId: randomUUID(), prompt: QUESTION });
});

/** Has the application answer at length, and measures once that has begun. */
function writtenFor(answer: string, ask: (application: ScriptedApplication) => Promise<void>): Benchmark {
  return {
    name: `bytes written to disk for ${answer}, against the bytes kept`,
    limit: 8,
    unit: "KB",
    // The counts come from /proc as Linux lays it out.
    lacks: () => (process.platform === "linux" ? null : "count of what each program writes"),
    async run() {
      const begun = Promise.withResolvers<void>();
      await using application = await scriptedApplication(({ body }) => {
        // JSON escapes nothing in the question, so it is found wherever the body holds it.
        if (!JSON.stringify(body).includes(QUESTION)) return { text: "They sell." };
        begun.resolve();
        return ANSWER;
      });
      await ask(application);
      await begun.promise;
      const controller = application.controllerPid;
      // Declared after the application, and so closed before the application is disposed of.
      using database = new DatabaseSync(join(application.dataDir, "controller/local.sqlite"), { readOnly: true });
      const size = () => ({ written: writtenBy(controller), kept: sizeOf(database) });
      const before = size();
      await delay(STREAM_MS);
      const after = size();
      // Only growth counts, not what starting up wrote: 819,200 bytes written and 204,800 kept
      // give 800 and 200 KB, a ratio of 4 under the limit of 8.
      return { measured: (after.written - before.written) / 1024, floor: (after.kept - before.kept) / 1024 };
    },
  };
}

/** How many bytes the process and those that it started had written to a disk. */
function writtenBy(pid: number): number {
  // Linux lists children under the thread that started them, so each thread of the process is
  // asked.
  const children = readdirSync(`/proc/${pid}/task`).flatMap((task) =>
    readFileSync(`/proc/${pid}/task/${task}/children`, "utf8").split(" ").filter(Boolean),
  );
  // The anchor keeps cancelled_write_bytes, another line there, from matching.
  const own = /^write_bytes: (\d+)$/m.exec(readFileSync(`/proc/${pid}/io`, "utf8"));
  return children.reduce((sum, child) => sum + writtenBy(Number(child)), Number(own![1]));
}

/**
 * Counts whole pages, free ones included: 100 pages of 4,096 bytes make 409,600.
 */
function sizeOf(database: DatabaseSync): number {
  const pages = database.prepare("SELECT page_count * page_size AS bytes FROM pragma_page_count, pragma_page_size");
  return pages.get()!["bytes"] as number;
}
