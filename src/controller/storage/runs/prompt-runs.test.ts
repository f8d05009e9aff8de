/*
 * Checks how a prompt is accepted: whether it starts or queues, when a repeated request gets its
 * earlier run back, which threads refuse it, and how runs keep their order. Each test builds its
 * own temporary store and moves runs through their states to set the scene for the next
 * submission.
 */
import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test, vi } from "vitest";
import { stagedFile, temporaryRuns } from "#test/runs.ts";
import { IdempotencyConflict } from "../idempotency-conflict.ts";

test("a prompt starts in an idle thread and queues behind any work, but not behind an aside", async () => {
  const { runs, threadId, submit, bring } = await temporaryRuns();
  const task = { id: randomUUID(), threadId, prompt: "Look", engineId: "codex:gpt", model: "gpt" };
  // The aside is in the thread before the first prompt, which must still come out as `preparing`.
  runs.insertAside({ ...task, botSlug: "contextual-ask" });
  const first = submit();
  expect(first.status).toBe("preparing");
  expect(submit().status).toBe("queued");

  bring(first, "running");
  const stage = { ...task, id: randomUUID(), parentRunId: first.id, botSlug: "code_reviewer" };
  runs.insertStage({ ...stage, status: "running" });
  // Ends the first run and the queued one, so that the stage alone is left to keep the next prompt
  // waiting.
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
  // The stored intent keeps only PATH of this environment; the full one is remembered apart from
  // it.
  expect(runs.shellEnvOf(run)).toEqual(intent.shellEnv);
  bring(run, "running");

  // A picture is made smaller when it is stored, perhaps not twice in the same way.
  const sameFile = { ...stagedFile("image/jpeg", "1".repeat(64)), digest: file.digest };
  const shellEnv = { PATH: "/bin", TOKEN: "new" };
  // The new TOKEN, the undefined model and the other stored picture leave the hash as it was,
  // since files count by their digest. The replay returns the run as it stands, now running, and
  // remembers the newer environment.
  expect(send({ change: { shellEnv, model: undefined }, files: [sameFile] })).toEqual({
    run: runs.get(id),
    replay: true,
  });
  expect(runs.shellEnvOf(run)).toEqual(shellEnv);

  // Each entry changes one thing that the hash covers: the prompt, the thread, the number of files
  // or a file's digest.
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
  // The run id is new too, so no earlier run is found and the thread check is reached.
  expect(() => runs.insert(randomUUID(), randomUUID(), { prompt: "Go" })).toThrow("Thread not found.");
});

test("prompts stay in their order when the clock is set back", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { runs, threadId, submit, bring } = await temporaryRuns();
  const sent = [0, 1, 2].map((hours) => {
    // The clock reads 12:00, 11:00 and then 10:00. A new run takes the newest time in its thread
    // when that is later, so the second is submitted at 12:00 and not at 11:00.
    vi.setSystemTime(Date.UTC(2027, 0, 1, 12 - hours));
    const run = submit();
    bring(run, "running");
    return runs.transition(run.id, "done");
  });
  expect(runs.listForThread(threadId).map(({ id }) => id)).toEqual(sent.map(({ id }) => id));
  for (const { submittedAt, startedAt, endedAt } of sent) {
    // ISO times in UTC sort as text in the order of time, so plain string comparison is enough.
    expect([endedAt! >= startedAt!, startedAt! >= submittedAt]).toEqual([true, true]);
  }
});
