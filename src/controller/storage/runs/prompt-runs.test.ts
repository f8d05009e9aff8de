import { randomUUID } from "node:crypto";
import { afterEach, expect, test, vi } from "vitest";
import type { RunStatus } from "#ipc/runs.ts";
import { runStatusSchema } from "#ipc/runs.ts";
import { stagedFile, temporaryRuns } from "#test/runs.ts";
import { IdempotencyConflict } from "../idempotency-conflict.ts";

afterEach(() => vi.useRealTimers());

test("a prompt starts in an idle thread and queues behind any work, but not behind an aside", async () => {
  const { runs, threadId, submit, bring } = await temporaryRuns();
  const task = { id: randomUUID(), threadId, prompt: "Look", engineId: "codex:gpt", model: "gpt" };
  runs.insertAside({ ...task, botSlug: "contextual-ask" });
  const first = submit();
  expect(first.status).toBe("preparing");
  expect(submit().status).toBe("queued");

  bring(first, "running");
  const stage = { ...task, id: randomUUID(), parentRunId: first.id, botSlug: "code_reviewer" };
  runs.insertStage({ ...stage, status: "running" });
  for (const id of runs.liveIds(threadId)) if (id !== stage.id) runs.transition(id, "cancelled");
  expect(runs.hasWorkingBesides(threadId, stage.id)).toBe(false);
  expect(submit().status).toBe("queued");
});

test("a request that comes again finds its run, and its id serves no other request", async () => {
  const { database, sqlite, runs, threadId, newThread, bring } = await temporaryRuns();
  const id = randomUUID();
  const intent = { prompt: "Go", mode: "asking", shellEnv: { PATH: "/bin", TOKEN: "secret" } };
  const file = stagedFile("image/png");
  const send = ({ thread = threadId, change = {}, files = [file] }) =>
    database.transaction(() => runs.insert(id, thread, { ...intent, ...change }, files));

  const { run } = send({});
  expect(run).toMatchObject({ status: "preparing", mode: "asking", intent: { shellEnv: { PATH: "/bin" } } });
  expect(runs.shellEnvOf(run)).toEqual(intent.shellEnv);
  bring(run, "running");

  // A picture is made smaller when it is stored, perhaps not twice in the same way.
  const sameFile = { ...stagedFile("image/jpeg", "1".repeat(64)), digest: file.digest };
  const shellEnv = { PATH: "/bin", TOKEN: "new" };
  expect(send({ change: { shellEnv, model: undefined }, files: [sameFile] })).toEqual({
    run: runs.get(id),
    replay: true,
  });
  expect(runs.shellEnvOf(run)).toEqual(shellEnv);

  const others = [
    { change: { prompt: "Stop" } },
    { thread: newThread() },
    { files: [] },
    { files: [stagedFile("image/png", "2".repeat(64))] },
  ];
  for (const other of others) expect(() => send(other)).toThrow(IdempotencyConflict);
  expect(runs.listAllForThread(threadId)).toHaveLength(1);
  expect(sqlite.prepare("SELECT sha256 FROM run_attachments").all()).toEqual([{ sha256: file.sha256 }]);
});

test("a thread that is archived or gone takes no prompt", async () => {
  const { sqlite, runs, submit } = await temporaryRuns();
  sqlite.exec("UPDATE threads SET archived_at = 'then'");
  expect(() => submit()).toThrow("This thread is archived. Restore it to continue.");
  expect(() => runs.insert(randomUUID(), randomUUID(), { prompt: "Go" })).toThrow("Thread not found.");
});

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
    if (to === from || allowed.includes(to)) expect(runs.transition(id, to).status).toBe(to);
    else expect(() => runs.transition(id, to)).toThrow(`A ${from} run cannot become ${to}.`);
  }
});

test("an end is told once, keeps its first message and leaves no open question", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: 0 });
  const { sqlite, runs, submit, bring } = await temporaryRuns();
  const told: unknown[] = [];
  runs.onEnded = (runId) => told.push([runId, runs.get(runId).status, sqlite.isTransaction]);
  const { id } = bring(submit({ model: "asked" }), "running");
  sqlite.exec("UPDATE runs SET pending_attention = 'question', pending_attention_token = 't'");

  vi.setSystemTime(1_000);
  runs.transition(id, "error", "No.", "answered");
  vi.setSystemTime(2_000);
  const startedAt = "1970-01-01T00:00:00.000Z";
  const endedAt = "1970-01-01T00:00:01.000Z";
  expect(runs.transition(id, "error", "Never.")).toMatchObject({ errorMessage: "No.", startedAt, endedAt });
  expect(told).toEqual([[id, "error", false]]);
  const rest = sqlite
    .prepare("SELECT model, pending_attention AS ask, pending_attention_token AS token FROM runs")
    .get();
  expect(rest).toEqual({ model: "answered", ask: null, token: null });
});

test("a start ends what never reached an engine", async () => {
  const { sqlite, runs, submit } = await temporaryRuns();
  const dispatched = submit();
  sqlite.exec("UPDATE runs SET engine_dispatch_key = 'key'");
  const waiting = submit();
  expect(runs.failUnstarted("Closed.")).toBe(1);
  expect(runs.get(waiting.id)).toMatchObject({ status: "error", errorMessage: "Closed." });
  expect(runs.get(dispatched.id).status).toBe("preparing");
});

test("runs of one instant keep the order in which they came", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const { runs, threadId, submit } = await temporaryRuns();
  const ids = Array.from({ length: 5 }, () => submit().id);
  expect(runs.listForThread(threadId).map(({ id }) => id)).toEqual(ids);
  expect(runs.liveIds(threadId)).toEqual(ids);
  expect(runs.listForConversation(threadId).map(({ run }) => run.id)).toEqual(ids.toReversed());
});

test("of a shell environment that is no longer remembered, the stored part remains", async () => {
  const { runs, threadId, newThread, submit } = await temporaryRuns();
  const shellEnv = { PATH: "/bin", TOKEN: "secret" };
  const run = submit({ shellEnv });
  submit();
  const found = () => [runs.shellEnvOf(run), runs.latestShellEnv(threadId)];
  for (let later = 1; later < 200; later++) runs.rememberShellEnv(`${later}`, shellEnv);
  expect(found()).toEqual([shellEnv, shellEnv]);
  runs.rememberShellEnv("200", shellEnv);
  expect(found()).toEqual([{ PATH: "/bin" }, { PATH: "/bin" }]);
  expect(runs.latestShellEnv(newThread())).toBeUndefined();
});
