/*
 * Measures what it costs to turn stored rows into a conversation, by timing loadConversation
 * against plain SELECTs on the tables that hold the same thread. The thread is written once,
 * through the storage classes themselves, and the same instances then serve as the sources to load
 * from. Before each timing SQLite gives up the memory it can, so that neither side gains from
 * pages that the other has just read.
 */
import { randomUUID } from "node:crypto";
import { mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ThreadHolds } from "../src/controller/base/thread-holds.ts";
import type { ConversationSources } from "../src/controller/facade/load-conversation.ts";
import { loadConversation } from "../src/controller/facade/load-conversation.ts";
import { RunPricing } from "../src/controller/pricing/run-costs.ts";
import { Usage } from "../src/controller/pricing/usage.ts";
import { insertAttachmentRows, RunAttachments } from "../src/controller/storage/attachments.ts";
import { Database } from "../src/controller/storage/database.ts";
import { Projects } from "../src/controller/storage/projects.ts";
import { RunArtifacts } from "../src/controller/storage/run-artifacts.ts";
import { Runs } from "../src/controller/storage/runs/runs.ts";
import { Settings } from "../src/controller/storage/settings.ts";
import { Threads } from "../src/controller/storage/threads/threads.ts";
import { type Benchmark, byTurns, timeOf } from "./benchmark.ts";

/**
 * Each turn stores two runs, the prompt's and its review's, so 100 turns make the 200 runs of the
 * benchmark's name.
 */
const TURNS = 100;
const ROUNDS = 300;

export const openThread: Benchmark = {
  name: "opening a thread of 200 runs from disk, against reading the same rows",
  limit: 2,
  async run() {
    const folder = await mkdtemp(join(await realpath(tmpdir()), "tarnwick-bench-"));
    const database = await Database.open(join(folder, "controller"));
    try {
      const { sources, threadId } = longThread(database);
      const readRows = () => {
        // Each of the six queries has exactly one placeholder, for the thread, so the same call
        // can run them all.
        const inThread = "WHERE run_id IN (SELECT id FROM runs WHERE thread_id = ?)";
        for (const query of [
          "SELECT * FROM threads JOIN projects ON projects.id = project_id WHERE threads.id = ?",
          "SELECT * FROM runs WHERE thread_id = ? ORDER BY submitted_at DESC, rowid DESC",
          `SELECT * FROM run_attachments ${inThread} ORDER BY ordinal`,
          `SELECT * FROM run_artifacts ${inThread} ORDER BY kind`,
          `SELECT * FROM model_calls ${inThread}`,
          `SELECT * FROM run_cost_snapshots ${inThread}`,
        ])
          database.sqlite.prepare(query).all(threadId);
      };
      const timeFromDisk = (read: () => unknown) => {
        // Drops what SQLite keeps of the file, as when the thread was not open lately.
        database.sqlite.exec("PRAGMA shrink_memory");
        return timeOf(read);
      };
      return await byTurns(ROUNDS, {
        floor: () => timeFromDisk(readRows),
        measured: () => timeFromDisk(() => loadConversation(sources, threadId)),
      });
    } finally {
      // The database has to let go of its files before their folder is removed.
      database.close();
      await rm(folder, { recursive: true });
    }
  },
};

/** A thread of a hundred prompts, each with a picture, an answer that was classified, and a review. */
function longThread(database: Database): { sources: ConversationSources; threadId: string } {
  const projects = new Projects(database);
  const runs = new Runs(database, insertAttachmentRows);
  const holds = new ThreadHolds(() => {});
  const threads = new Threads({ database, holds, settings: new Settings(database), projects, runs });
  const artifacts = new RunArtifacts(database);
  const usage = new Usage(database);
  // Fixed rates, so that pricing needs no real catalog and gives the same costs on each machine.
  const pricing = new RunPricing({ database, catalog: { rates: () => ({ input: 5, output: 25 }) } });

  const project = projects.upsert({ root: "/app", source: "folder", remoteHost: null }, { dev: 1n, ino: 1n });
  const threadId = randomUUID();
  threads.createStarter({ threadId, projectId: project.id, title: "Login", kind: "template" });
  const prompt = "Please look at the login form, which forgets the name when the password was wrong. ".repeat(5);
  const model = { engineId: "claude-code:opus", model: "opus" };
  const digest = { filename: "form.png", mediaType: "image/png", sha256: "0".repeat(64) };
  for (let turn = 0; turn < TURNS; turn++) {
    // The pictures share one digest, but each turn's has an id of its own.
    const file = { ...digest, id: randomUUID(), ordinal: 0, byteSize: 90_000, digest };
    const intent = { ...model, prompt, reasoningLevel: "high" } as const;
    // Run and attachment are inserted in one transaction, so neither is stored without the other.
    const { id } = database.transaction(() => runs.insert(randomUUID(), threadId, intent, [file])).run;
    runs.recordClassification(id, { mode: "implementing" });
    const review = { ...model, id: randomUUID(), threadId, parentRunId: id, prompt, botSlug: "code_reviewer" };
    // The review is a run too, tied to the prompt's by parentRunId. It is inserted as already
    // running, so it needs only the one transition to done further down.
    runs.insertStage({ ...review, status: "running" });
    artifacts.upsert(review.id, "code_review.summary", { findings: 2, text: prompt });
    // A new run may or may not be queued. Only a queued one needs this step before it can be
    // running.
    if (runs.get(id).status === "queued") runs.transition(id, "preparing");
    // The prompt's run ends before its review does, and both have ended before the next turn
    // inserts a run, so no turn finds one that is still at work.
    for (const status of ["running", "done"] as const) runs.transition(id, status);
    runs.transition(review.id, "done");
    for (const runId of [id, review.id]) {
      // The usage is recorded before the run's price is frozen, so that there are tokens to price.
      // The call's id is the same in all runs, and only together with the run's id does it name
      // one call.
      const tokens = { inputTokens: 9_000, outputTokens: 700, cacheRead: 80_000, cacheCreate: 0 };
      usage.record(runId, { kind: "modelCall", payload: { ...model, callId: "turn", status: "complete", tokens } });
      pricing.freeze(runId);
    }
    runs.recordResponseClassification(id, { disposition: "complete", requestFulfilled: true, summary: prompt });
  }

  const attachments = new RunAttachments(database, () => {});
  // All sources work on the one database, which the caller opened and has to close.
  return { threadId, sources: { database, projects, runs, threads, artifacts, attachments, usage, pricing } };
}
