/*
 * Measures what the bus adds to the mere storing of events. The same 500 frames are either
 * published one after another or inserted straight into run_events, with the same run, event and
 * source key. Each timing gets a new run, so sequence numbers start afresh and source keys, which
 * repeat from round to round, never meet within one run.
 */
import { randomUUID } from "node:crypto";
import { mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { Database } from "../src/controller/storage/database.ts";
import { Runs } from "../src/controller/storage/runs/runs.ts";
import { createSqliteRunBus } from "../src/controller/streams/run-bus.ts";
import { type Benchmark, byTurns, timeOf } from "./benchmark.ts";

const ROUNDS = 20;

/** What an engine streams, with the keys under which the run side publishes it. */
const frames = Array.from({ length: 500 }, (_, index) => {
  const event: TarnEvent = { kind: "message.part.delta", data: { partId: "part-1", delta: "a few more words " } };
  // The JSON is made ahead, so the floor pays for the insert alone, while publishing is given the
  // event itself.
  return { event, json: JSON.stringify(event), sourceKey: `daemon:1:${index + 1}` };
});

export const runBus: Benchmark = {
  name: "publishing run events to the bus, against bare inserts of the same rows",
  limit: 1.5,
  async run() {
    const folder = await mkdtemp(join(await realpath(tmpdir()), "tarnwick-bench-"));
    const database = await Database.open(join(folder, "controller"));
    try {
      const newRun = threadOf(database);
      const publish = publishing(database);
      const insert = inserting(database);
      const timeOn = (runId: string, work: (runId: string) => Promise<void>) => timeOf(() => work(runId));
      return await byTurns(ROUNDS, {
        // The run is made while the arguments are evaluated, before the clock starts, and so is
        // not counted.
        floor: () => timeOn(newRun(), insert),
        measured: () => timeOn(newRun(), publish),
      });
    } finally {
      database.close();
      await rm(folder, { recursive: true });
    }
  },
};

function publishing(database: Database) {
  const bus = createSqliteRunBus(database);
  return async (runId: string) => {
    // Each event is awaited before the next, which keeps their order and lets none share the wait
    // of another.
    for (const { event, sourceKey } of frames) await bus.publish(runId, event, sourceKey);
  };
}

function inserting({ sqlite }: Database) {
  // Prepared once for all rounds, so that the floor holds no parsing of SQL.
  const insert = sqlite.prepare(
    "INSERT INTO run_events (run_id, seq, event_json, ts, source_key) VALUES (?, ?, ?, ?, ?)",
  );
  return async (runId: string) => {
    for (const [index, { json, sourceKey }] of frames.entries()) {
      // A transaction for each row, as events come singly. One around all 500 would save 499
      // commits and make the floor far too low to compare with.
      sqlite.exec("BEGIN IMMEDIATE");
      // Sequence numbers count from 1 within a run.
      insert.run(runId, index + 1, json, Date.now(), sourceKey);
      sqlite.exec("COMMIT");
    }
  };
}

/** Makes a thread and gives what adds runs to it. */
function threadOf(database: Database): () => string {
  // The ids are fixed, so this can be done only once in a database. Project and thread must be
  // there before a run can refer to them.
  database.sqlite.exec(`
    INSERT INTO projects (id, name, slug, created_at) VALUES ('p', '', 'p', '');
    INSERT INTO threads (id, project_id, title, created_at, updated_at) VALUES ('t', 'p', '', '', '');
  `);
  const runs = new Runs(database, () => {});
  return () => database.transaction(() => runs.insert(randomUUID(), "t", { prompt: "Go" })).run.id;
}
