/*
 * Exercises a fork in its two steps, planThreadFork and then commitThreadFork, on temporary
 * threads. The first test fills the tables that a turn writes to and compares source and copy, the
 * second checks which events a copy leaves out, and the third checks the refusals of either step.
 * The plan carries the new run ids, so the tests find the copies through its runIds. A run has to
 * be ended before it can be planned, which is why statuses are set first.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { stagedFile } from "#test/runs.ts";
import { temporaryThreads } from "#test/threads.ts";
import { createSqliteRunBus } from "../../streams/run-bus.ts";
import { readTranscript } from "../../streams/run-reads.ts";
import { IdempotencyConflict } from "../idempotency-conflict.ts";
import { PROJECT_REMOVED, ProjectRefused } from "../projects.ts";
import {
  commitThreadFork,
  FORK_NOTHING_FINISHED,
  FORK_SANDBOX_THREAD,
  ForkRefused,
  planThreadFork,
} from "./thread-fork.ts";
import { THREAD_ID_IN_USE } from "./thread-starts.ts";

/** What a turn left in each table, in texts that name its run. */
function leaveTraces({ sqlite }: Awaited<ReturnType<typeof temporaryThreads>>, runId: string, threadId: string) {
  // The run id stands here in upper case and also inside a path; the rename has to find both and
  // writes the copy's id in their place. The thread id in the text stays the source's, since the
  // plan maps runs alone.
  const text = JSON.stringify({ runId: runId.toUpperCase(), threadId, url: `/runs/${runId}/log` });
  const insert = (table: string, ...values: (string | number | null)[]) =>
    sqlite.prepare(`INSERT INTO ${table} VALUES (${values.map(() => "?")})`).run(...values);
  insert("run_events", runId, 1, text, 1_767_225_600_000, `daemon:${runId}:1`);
  // A null source_key has to pass through the rename untouched.
  insert("run_events", runId, 2, "{}", 0, null);
  insert("run_transcripts", runId, text);
  insert("run_artifacts", runId, "thread.recap", text, "then");
  insert("thread_context_windows", randomUUID(), runId, threadId, "call", "[]", text, 9, 3, "then");
  insert("thread_history_entries", runId, threadId, `${runId}:1`, "user", `Sparrow ${text}`, "then");
  insert("thread_history_indexed_runs", runId, "then");
}

test("a fork holds copies of the finished turns, and its source stays as it is", async () => {
  const fixture = await temporaryThreads();
  const { database, sqlite, threads, runs, start, submit, set } = fixture;
  const { thread, firstRun } = start({ title: "Source", startDir: "app" }, { attachments: [stagedFile("text/plain")] });
  threads.setMode(thread.id, "planning");
  for (const mark of ["setStarred", "setPinned"] as const) threads[mark](thread.id, true);
  const rowsOf = (table: string, runId: string) =>
    sqlite.prepare(`SELECT * FROM ${table} WHERE run_id = ? ORDER BY rowid`).all(runId);

  // Only the first and the third run are finished turns of the thread's own.
  set(firstRun, "running");
  const task = { prompt: "Look", engineId: "codex:gpt", model: "gpt" };
  runs.insertWorker({ ...task, id: randomUUID(), parentRunId: firstRun.id });
  runs.insertAside({ ...task, id: randomUUID(), threadId: thread.id, botSlug: "contextual-ask" });
  const absorbed = submit(thread.id, { queueIntent: "current_work" });
  expect(runs.claimCurrentWork(firstRun.id, absorbed.id, false)).toBe(true);
  // The prompt names the first run, so the copied prompt has to name the first run's copy instead.
  const failed = submit(thread.id, { prompt: `Go on after ${firstRun.id}` });
  // Never ended, so the plan has to pass it over although it is a run of the thread's own.
  submit(thread.id);
  set(firstRun, "done");
  set(failed, "error");
  // The copy has to drop the key and the cursor, while next_seq is counted anew. The two events
  // left below give 2 again, so the first copy can be compared as a whole.
  sqlite.exec("UPDATE runs SET engine_dispatch_key = 'key', daemon_cursor = 7, next_seq = 2");
  leaveTraces(fixture, firstRun.id, thread.id);
  threads.setArchived(thread.id, true);

  // Joins the thread's row to each of its runs, so a change to either by planning or committing
  // would show.
  const everything = () =>
    sqlite.prepare("SELECT * FROM runs JOIN threads ON threads.id = thread_id WHERE threads.id = ?").all(thread.id);
  const before = everything();
  const plan = planThreadFork(database, thread.id);
  const forkId = randomUUID();
  commitThreadFork(database, plan, forkId, "Fork");
  expect(everything()).toEqual(before);

  expect([...plan.runIds.keys()]).toEqual([firstRun.id, failed.id]);
  // The value in thread was taken before the mode and the marks were set. Spreading it therefore
  // expects a fork that is neither starred, pinned nor archived, while the mode is named because
  // the copy keeps it.
  expect(threads.get(forkId)).toEqual({
    ...thread,
    id: forkId,
    title: "Fork",
    titleSource: "user",
    modeSetting: "planning",
    createdAt: expect.any(String),
    updatedAt: expect.any(String),
  });
  const [first, second, ...more] = runs.listAllForThread(forkId);
  expect(more).toEqual([]);
  const copy = { threadId: forkId, engineDispatchKey: null, daemonCursor: null };
  expect(first).toEqual({ ...runs.get(firstRun.id), ...copy, id: plan.runIds.get(firstRun.id) });
  // Compared in part, because the prompt differs and, with no events to copy, the stored next_seq
  // goes from 2 to 0.
  expect(second).toMatchObject({ ...copy, status: "error", intent: { prompt: `Go on after ${first!.id}` } });

  const traces = [
    "run_events",
    "run_transcripts",
    "run_artifacts",
    "thread_context_windows",
    "thread_history_entries",
    "thread_history_indexed_runs",
  ];
  for (const table of traces) {
    // The expected rows are worked out from the source's: the run id is replaced in upper and
    // lower case, the thread id just in its column, and a row's own random id is left open.
    const inFork = JSON.stringify(rowsOf(table, firstRun.id))
      .replaceAll(new RegExp(firstRun.id, "gi"), first!.id)
      .replaceAll(`"thread_id":"${thread.id}"`, `"thread_id":"${forkId}"`);
    const expected = JSON.parse(inFork).map((row: object) => ("id" in row ? { ...row, id: expect.any(String) } : row));
    expect(rowsOf(table, first!.id).map((row) => ({ ...row }))).toEqual(expected);
  }
  const found = sqlite.prepare(
    "SELECT count(*) AS hits FROM thread_history_fts WHERE thread_history_fts MATCH 'sparrow'",
  );
  // One hit is the source's entry and the other its copy, so the fork's text is searchable too.
  expect(found.get()).toEqual({ hits: 2 });

  const [file] = plan.attachments;
  expect(file).toMatchObject({ fromRunId: firstRun.id, toRunId: first!.id });
  expect(rowsOf("run_attachments", first!.id)).toEqual([
    { ...rowsOf("run_attachments", firstRun.id)[0], id: file!.toId, run_id: first!.id },
  ]);
});

test("a fork leaves out the pieces of a text that came as a whole, and reads the same", async () => {
  const { database, sqlite, start, set } = await temporaryThreads();
  const { thread, firstRun } = start();
  const part = (partId: string, text: string) => ({ kind: "message.part", data: { type: "text", partId, text } });
  const piece = (partId: string, delta: string) => ({ kind: "message.part.delta", data: { partId, delta } });
  // The last whole text of part a comes fifth, that of part b fourth. The second and third events
  // are pieces of a from before it and are left out. The two pieces added below come after their
  // part's last whole text and stay, since nothing repeats them.
  const whole = [part("a", ""), piece("a", "Hel"), piece("a", "lo"), part("b", ""), part("a", "Hello")];
  const events = [...whole, piece("a", "."), piece("b", "cut o")] as TarnEvent[];
  const bus = createSqliteRunBus(database);
  for (const event of events) await bus.publish(firstRun.id, event);
  set(firstRun, "cancelled");
  const plan = planThreadFork(database, thread.id);
  commitThreadFork(database, plan, randomUUID(), "Fork");

  const copy = plan.runIds.get(firstRun.id)!;
  // Events 1, 4, 5, 6 and 7 remain and are numbered anew without gaps.
  expect(bus.read(copy).map(({ seq }) => seq)).toEqual([1, 2, 3, 4, 5]);
  // After a fork, next_seq holds the last number used, not the first free one.
  expect(sqlite.prepare("SELECT next_seq AS newest FROM runs WHERE id = ?").get(copy)).toEqual({ newest: 5 });
  expect(await readTranscript(bus, copy)).toEqual(await readTranscript(bus, firstRun.id));
});

test("what cannot be forked is refused before anything is written", async () => {
  const { database, sqlite, start, set, everything } = await temporaryThreads();
  const copy = start({ place: "sandbox" });
  // Ended, so that the sandbox alone is the reason for the refusal.
  set(copy.firstRun, "done");
  expect(() => planThreadFork(database, randomUUID())).toThrow("Thread not found.");
  expect(() => planThreadFork(database, copy.thread.id)).toThrow(new ForkRefused(FORK_SANDBOX_THREAD));
  const { thread, firstRun } = start();
  expect(() => planThreadFork(database, thread.id)).toThrow(new ForkRefused(FORK_NOTHING_FINISHED));

  set(firstRun, "cancelled");
  // One plan serves both commits below, since a commit reads the plan without changing it.
  const plan = planThreadFork(database, thread.id);
  expect(() => commitThreadFork(database, plan, copy.thread.id, "Fork")).toThrow(
    new IdempotencyConflict(THREAD_ID_IN_USE),
  );
  // Removing the project after planning shows that the commit checks it again by itself. That
  // check comes before the first row is copied.
  sqlite.exec("UPDATE projects SET removed_at = 'then'");
  const before = everything();
  expect(() => commitThreadFork(database, plan, randomUUID(), "Fork")).toThrow(new ProjectRefused(PROJECT_REMOVED));
  expect(everything()).toEqual(before);
});
