/*
 * Checks that a run gets one proper end when something goes wrong around it: a killed engine,
 * unreadable events, a full disk, a late answer or a cancelled pause. Each test builds a temporary
 * run side, gives a run its script of engine turns, kicks the thread and waits for what the store,
 * the event stream or the log then shows. Spies on the store, the bus and the engine bring about
 * the failures. Two tests close their side and open another on the same data folder, to act out
 * the next start.
 */
import { existsSync, readdirSync } from "node:fs";
import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { DISK_FULL_HOLDS_RUN } from "#shared/disk-full.ts";
import { isAlive } from "#test/is-alive.ts";
import { createRepository } from "#test/repository.ts";
import type { Script } from "#test/run-side.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { asks, atWork, endOf, paused, temporaryRunSide, working, worksOn, yes } from "#test/temporary-run-side.ts";
import { ActivityHub } from "../../streams/activity-hub.ts";
import { AgentSessions } from "../agent-sessions.ts";

/**
 * Keeps order and repeats, so a comparison with it also shows that no event was stored twice.
 */
const kinds = ({ bus }: Awaited<ReturnType<typeof temporaryRunSide>>, { id }: { id: string }) =>
  bus.read(id).map(({ event }) => event.kind);

// Each inner array is one turn of the engine. The second row ends in a kill instead of a done, and
// only the third has a turn after its pause.
test.each<[string, Script]>([
  ["tells its end", [[working, { ask: "q" }, { done: "Fixed." }]]],
  ["goes without a word", [[working, { ask: "q" }, { die: "SIGKILL" }]]],
  ["pauses in between", [[working, { pause: "q" }], [{ done: "Thanks." }]]],
])("what a run changed comes before its last event when its engine %s", async (_, script) => {
  const side = await temporaryRunSide();
  await createRepository(side.folder, { "a.txt": "a\n" });
  const run = side.startThread(...script);
  side.coordinator.kick(run.threadId);
  await atWork(side, run);
  if (script[1]) await paused(side, run);
  // Written after the run began and before its answer, so it has to count as a change of this run.
  await writeFile(join(side.folder, "b.txt"), "b\n");
  // The answer may be refused while the question is not there yet, so it is given again until it
  // is taken.
  await vi.waitFor(() => side.coordinator.answer(run.id, yes));
  await vi.waitFor(() => expect(side.runs.get(run.id).endedAt).not.toBeNull());
  // With a nextSeq of 6 the last event is 5, so reading starts at 4, the one right before the end.
  const [changes] = side.bus.read(run.id, side.runs.get(run.id).nextSeq - 2);
  const files = [{ path: "b.txt", kind: "create", additions: 1, deletions: 0 }];
  expect(changes?.event).toEqual({ kind: "file.changes", data: { files } });
  // Holds for the paused run as well, though it took two turns to end.
  expect(kinds(side, run).filter((kind) => kind === "file.changes")).toHaveLength(1);
});

test("a frame that cannot be stored now is tried again, and one that never can be is left out", async () => {
  const side = await temporaryRunSide();
  // Arrays nested 1,500 deep. An event with these arguments can never be stored, unlike the status
  // event below, which fails just once.
  const nested = JSON.parse(`${"[".repeat(1_500)}${"]".repeat(1_500)}`);
  const call = { write: { kind: "tool.call", data: { id: "c", name: "Bash", startedAt: 1, args: { nested } } } };
  const run = side.startThread([working, call, { done: "Fixed." }]);
  const publish = vi.spyOn(side.bus, "publish");
  // Hits the first event, the status. The retry reaches the real method.
  publish.mockRejectedValueOnce(new Error("disk I/O error"));
  side.coordinator.kick(run.threadId);
  await vi.waitFor(() => expect(endOf(side, run)).toEqual(["done", null, "Fixed."]));
  // The status is there once despite its retry, and the dropped tool.call does not keep the end
  // from being stored.
  expect(kinds(side, run)).toEqual(["status", "done"]);
  expect(side.log).toEqual([
    `Could not store a status event for run ${run.id}; retrying.`,
    `Run ${run.id} no longer takes events; dropped a tool.call event.`,
  ]);
});

test("an agent whose events can no longer be read is stopped before its run ends", async () => {
  const side = await temporaryRunSide();
  const run = side.startThread(...worksOn);
  const next = side.submit(run.threadId, [{ done: "Next." }]);
  side.coordinator.kick(run.threadId);
  await atWork(side, run);
  // Taken while the agent is at work, to ask about the process later.
  const pid = side.engine.pid(run.id)!;
  // Stands in for the next transition, the one that records the end, and checks that the process
  // is gone by then. The mock is used up after one call, so the inner call reaches the real method
  // and does not loop.
  const transition = vi.spyOn(side.runs, "transition").mockImplementationOnce((...move) => {
    expect(isAlive(pid)).toBe(false);
    return side.runs.transition(...move);
  });
  vi.spyOn(side.engine, "read").mockRejectedValueOnce(new Error("The log is gone."));
  await vi.waitFor(() => expect(endOf(side, run)).toEqual(["error", "The log is gone.", "LOCAL_RUN_FAILED"]));
  // Without this, the check inside the mock could be skipped unnoticed.
  expect(transition).toHaveBeenCalled();
  await vi.waitFor(() => expect(side.runs.get(next.id).status).toBe("done"));
});

test("an answer that comes after the engine's last look is not lost", async () => {
  const side = await temporaryRunSide();
  const run = side.startThread(...asks);
  // Bound before the spy replaces it, so that the mock can still save.
  const save = side.runs.saveSuspendCheckpoint.bind(side.runs);
  // Puts the answer right before the checkpoint is saved, the moment in which it could get lost.
  vi.spyOn(side.runs, "saveSuspendCheckpoint").mockImplementationOnce((...pause) => {
    void side.coordinator.answer(run.id, yes);
    return save(...pause);
  });
  side.coordinator.kick(run.threadId);
  await vi.waitFor(() => expect(endOf(side, run)).toEqual(["done", null, "Thanks."]));
  // The status after question.answered shows that the run went on with the answer.
  expect(kinds(side, run)).toEqual(["status", "question.ask", "question.answered", "status", "done"]);
});

test("an end that cannot be recorded holds its thread until the next start records it", async () => {
  const dataDir = join(await temporaryFolder(), "controller");
  const side = await temporaryRunSide({ dataDir, terminalRetryMs: [1, 1] });
  const run = side.startThread([{ done: "Fixed." }]);
  const next = side.submit(run.threadId, [{ done: "Next." }]);
  const transition = side.runs.transition.bind(side.runs);
  const ends = vi.spyOn(side.runs, "transition").mockImplementation((...move) => {
    // Only the move to done fails, so the run still gets to running first.
    if (move[1] === "done") throw new Error("database or disk is full");
    return transition(...move);
  });
  side.coordinator.kick(run.threadId);
  const given = `Could not record the end of run ${run.id}; the next start records it.`;
  await vi.waitFor(() => expect(side.log.at(-1)).toBe(given));
  // Two waits allow three attempts: persistEnd gives up when it finds no wait at index 2.
  expect(ends.mock.calls.filter(([, to]) => to === "done")).toHaveLength(3);
  // Another kick must not start the next run beside one that has ended but still counts as live.
  side.coordinator.kick(run.threadId);
  expect([run, next].map(({ id }) => side.runs.get(id).status)).toEqual(["running", "queued"]);
  await side.coordinator.close("update");
  side.database.close();

  const later = await temporaryRunSide({ dataDir });
  expect(later.coordinator.recover()).toMatchObject({ ingested: [run.id] });
  await vi.waitFor(() => expect(endOf(later, next)).toEqual(["done", null, "Next."]));
  expect(endOf(later, run)).toEqual(["done", null, "Fixed."]);
  // One done only, although both sides worked on this end.
  expect(kinds(later, run)).toEqual(["done"]);
});

// An empty script marks the run whose engine never starts, because beforeStart throws.
test.each([
  ["told by its engine", [{ done: "Fixed." }], ["done", null, "Fixed."]],
  ["of a run that never started", [], ["error", "Not now.", "LOCAL_RUN_FAILED"]],
])("a thread goes on once the disk has room for the end %s", async (_, script, expected) => {
  const beforeStart = vi.fn();
  if (script.length === 0)
    beforeStart.mockImplementationOnce(() => {
      throw new Error("Not now.");
    });
  const activity = new ActivityHub();
  const told = vi.spyOn(activity, "hold");
  // With no waits persistEnd gives up after its first failure, so it is the later try by #tryAgain
  // that records the end.
  const side = await temporaryRunSide({ terminalRetryMs: [], beforeStart, activity });
  const run = side.startThread(script);
  const next = side.submit(run.threadId, [{ done: "Next." }]);
  vi.spyOn(side.bus, "ensureTerminalEvent").mockImplementationOnce(() => {
    // SQLite's result code for a full database or disk is 13. The mock fails once, as if room were
    // made afterwards.
    throw Object.assign(new Error("database or disk is full"), { errcode: 13 });
  });
  side.coordinator.kick(run.threadId);
  // The next run can only finish once the end of the first has been recorded and the thread kicked
  // again.
  await vi.waitFor(() => expect(endOf(side, next)).toEqual(["done", null, "Next."]));
  expect(endOf(side, run)).toEqual(expected);
  expect(told).toHaveBeenCalledWith(run.threadId, run.id, DISK_FULL_HOLDS_RUN);
});

test("a pause that was cancelled stays so, also when only its last event could be stored", async () => {
  const dataDir = join(await temporaryFolder(), "controller");
  const side = await temporaryRunSide({ dataDir, terminalRetryMs: [] });
  const run = side.startThread(...asks);
  side.coordinator.kick(run.threadId);
  await paused(side, run);
  // No status can change from here on, while events can still be stored.
  vi.spyOn(side.runs, "transition").mockImplementation(() => {
    throw new Error("database or disk is full");
  });
  await side.coordinator.cancel(run.id);
  // The row still says running, but the stream already ends with CANCELLED.
  await vi.waitFor(() => expect(endOf(side, run)).toEqual(["running", null, "CANCELLED"]));
  // Taking the answer would resume a run whose last event has been told.
  await expect(side.coordinator.answer(run.id, yes)).rejects.toThrow("This question is no longer available.");
  await side.coordinator.close("update");
  side.database.close();

  // Takes away what was kept in this folder, so that the cancelled end has to come from the stored
  // event.
  await rm(join(dataDir, "engine-runs"), { recursive: true });
  const later = await temporaryRunSide({ dataDir });
  later.coordinator.recover();
  await vi.waitFor(() => expect(endOf(later, run)).toEqual(["cancelled", "Stopped.", "CANCELLED"]));
  // The next start moves the status without adding a second last event.
  expect(kinds(later, run)).toEqual(["status", "question.ask", "error"]);
});

test("a run that somebody else moved while its end was recorded is left to them", async () => {
  // One retry is needed: the first attempt changes the status, and the second finds it changed.
  const side = await temporaryRunSide({ terminalRetryMs: [1] });
  const run = side.startThread([{ done: "Fixed." }]);
  const transition = side.runs.transition.bind(side.runs);
  vi.spyOn(side.runs, "transition").mockImplementation((...move) => {
    if (move[1] === "running") return transition(...move);
    // Needs no WHERE, as this side has a single run. The error after it makes persistEnd try
    // again.
    side.database.sqlite.exec("UPDATE runs SET status = 'preparing'");
    throw new Error("database is locked");
  });
  side.coordinator.kick(run.threadId);
  const left = `Run ${run.id} became preparing while its end was being recorded; it was left as it is.`;
  await vi.waitFor(() => expect(side.log.at(-1)).toBe(left));
  expect(side.runs.get(run.id).status).toBe("preparing");
});

test("the sessions of an agent that paused and never went on go with its run", async () => {
  const home = await temporaryFolder();
  const dataDir = join(home, "controller");
  // HOME points into the temporary folder, so that remove looks for transcripts there and not in
  // the real home.
  const sessions = new AgentSessions({ dataDir, env: { HOME: home } });
  const side = await temporaryRunSide({ dataDir, removeSessions: (id) => sessions.remove(id) });
  const run = side.startThread(...asks);
  const session = join(side.database.dataDir, "codex-sessions", run.id);
  await mkdir(session, { recursive: true });
  // The folder inside the run's own ties the worker's session to this run, so its transcript has
  // to go too.
  await mkdir(join(side.database.dataDir, "claude-sessions", run.id, "of-a-worker"), { recursive: true });
  const transcripts = join(home, ".claude/projects/shop");
  await mkdir(transcripts, { recursive: true });
  // The third transcript belongs to no session of the run and has to stay.
  for (const id of [run.id, "of-a-worker", "of-the-person"]) await writeFile(join(transcripts, `${id}.jsonl`), "");
  side.coordinator.kick(run.threadId);
  await paused(side, run);
  // A pause alone removes nothing, since the agent may still go on with its session.
  expect(existsSync(session)).toBe(true);
  await side.coordinator.cancel(run.id);
  await vi.waitFor(() => expect(existsSync(session)).toBe(false));
  await vi.waitFor(() => expect(readdirSync(transcripts)).toEqual(["of-the-person.jsonl"]));
});
