/*
 * Drives runs through their statuses on temporary storage and checks which moves are allowed, what
 * an end stores and reports, and what the controller's start does with leftover runs. Several
 * tests write columns directly with SQL to reach a state that the methods would refuse or take
 * many steps to reach.
 */
import { randomUUID } from "node:crypto";
import { afterEach, expect, test, vi } from "vitest";
import type { RunStatus } from "#ipc/runs.ts";
import { runStatusSchema } from "#ipc/runs.ts";
import { task, temporaryRuns } from "#test/runs.ts";

// Restores the clock even when a test fails midway, so that a frozen `Date` can't leak into the
// next one.
afterEach(() => vi.useRealTimers());

const outlived = "The run ended before this implementer worker reported its result.";

// Repeats the `NEXT` table by hand, so that a changed move there fails here. From "queued", for
// example, "preparing" passes while "running" throws.
test.each<[from: RunStatus, allowed: RunStatus[]]>([
  ["queued", ["preparing", "cancelled", "error"]],
  ["preparing", ["running", "error", "cancelled"]],
  ["running", ["done", "error", "cancelled"]],
  ["done", []],
  ["error", []],
  ["cancelled", []],
])("a run that is %s becomes one of %j", async (from, allowed) => {
  const { sqlite, runs, submit } = await temporaryRuns();
  for (const to of runStatusSchema.options) {
    const { id } = submit();
    sqlite.prepare("UPDATE runs SET status = ? WHERE id = ?").run(from, id);
    // A move to the status that a run already has returns before the table is consulted, so even
    // an ended run accepts its own status.
    if (to === from || allowed.includes(to)) expect(runs.transition(id, to).status).toBe(to);
    else expect(() => runs.transition(id, to)).toThrow(`A ${from} run cannot become ${to}.`);
  }
});

test("an end is told once, keeps its first message and leaves no open question", async () => {
  // Only `Date` is faked; timers keep working for the awaited setup.
  vi.useFakeTimers({ toFake: ["Date"], now: 0 });
  const { sqlite, runs, submit, bring } = await temporaryRuns();
  const told: unknown[] = [];
  // Records whether a transaction is still open: listeners must hear of an end only after its
  // commit, hence the `false` expected below.
  runs.onEnded = (runId) => told.push([runId, runs.get(runId).status, sqlite.isTransaction]);
  const { id } = bring(submit({ model: "asked" }), "running");
  sqlite.exec("UPDATE runs SET pending_attention = 'question', pending_attention_token = 't'");

  vi.setSystemTime(1_000);
  runs.transition(id, "error", "No.", "answered");
  vi.setSystemTime(2_000);
  const startedAt = "1970-01-01T00:00:00.000Z";
  const endedAt = "1970-01-01T00:00:01.000Z";
  // The second move finds the run in "error" already and writes nothing, so the message and the
  // end time stay those of second 1, not second 2.
  expect(runs.transition(id, "error", "Never.")).toMatchObject({ errorMessage: "No.", startedAt, endedAt });
  expect(told).toEqual([[id, "error", false]]);
  const rest = sqlite
    .prepare("SELECT model, pending_attention AS ask, pending_attention_token AS token FROM runs")
    .get();
  expect(rest).toEqual({ model: "answered", ask: null, token: null });
});

test("a start ends the person's prompts that never reached an engine, but not while the run before them may have its own", async () => {
  const { sqlite, runs, submit } = await temporaryRuns();
  const dispatched = submit();
  // The key marks a run that an engine may have. The update has no WHERE, so it must come before
  // the second `submit`.
  sqlite.exec("UPDATE runs SET engine_dispatch_key = 'key'");
  const waiting = submit();
  expect(runs.failUnstarted("Closed.")).toBe(0);
  expect([dispatched, waiting].map(({ id }) => runs.get(id).status)).toEqual(["preparing", "queued"]);
  // Once the dispatched run has ended, nothing working is left in the thread, and the waiting
  // prompt no longer has a reason to stay.
  for (const next of ["running", "done"] as const) runs.transition(dispatched.id, next);
  expect(runs.failUnstarted("Closed.")).toBe(1);
  expect(runs.get(waiting.id)).toMatchObject({ status: "error", errorMessage: "Closed.", endCause: "quit" });
});

test("what the system itself asked for goes on waiting, but not when the application ends each time that it begins", async () => {
  const { database, runs, threadId } = await temporaryRuns();
  const id = runs.newId();
  database.transaction(() => runs.insertAutomation(id, threadId, { prompt: "Go on." }, { kind: "wakeup" }));
  for (let start = 1; start <= 2; start++) {
    expect(runs.failUnstarted("Closed.")).toBe(0);
    expect(runs.get(id).status).toBe("queued");
    // `failUnstarted` raises `cut_starts` only for a run that it finds "preparing", so this move
    // plays a start that gets cut off. When the count reaches `MOST_STARTS`, 3, the run ends as
    // "failed" instead of waiting again.
    runs.transition(id, "preparing");
  }
  runs.failUnstarted("Closed.");
  expect(runs.get(id)).toMatchObject({ status: "error", endCause: "failed" });
});

test.each([
  ["done", "error", outlived],
  ["error", "error", outlived],
  ["cancelled", "cancelled", null],
] as const)(
  "a main run that ends %s ends its workers, now or at the next start",
  async (status, ended, errorMessage) => {
    const { sqlite, runs, submit, bring } = await temporaryRuns();
    const parentRunId = bring(submit(), "running").id;
    const start = () => runs.insertWorker({ ...task, id: randomUUID(), parentRunId })!.id;
    const told: string[] = [];
    runs.onWorkerEnded = (id) => told.push(id);
    const workers = [start(), start()];
    runs.transition(workers[0]!, "done");
    runs.transition(parentRunId, status);
    expect(runs.get(workers[0]!).status).toBe("done");
    expect(runs.get(workers[1]!)).toMatchObject({ status: ended, errorMessage });

    const orphan = start();
    // Written directly, so that a live worker sits under a parent that has already ended, which is
    // what `endOrphanedWorkers` looks for.
    sqlite.prepare("UPDATE runs SET status = 'running' WHERE id = ?").run(orphan);
    expect(runs.endOrphanedWorkers()).toEqual([orphan]);
    expect(runs.get(orphan)).toMatchObject({ status: ended, errorMessage });
    expect(told).toEqual([...workers, orphan]);
  },
);
