/*
 * Drives the commit stage against a real store and scripted engines, with its models and places
 * replaced by stubs. A helper builds a thread that has one finished run, and the steps given to it
 * decide what the model does in the stage. The tests then look at three things: what writeMessage
 * returns, how the stage's own run is recorded, and whether the thread was kicked to go on. The
 * ways to end without a message are covered too: a useless answer, a failure, a full stop of the
 * work queue, a waiting prompt, a close and a crash.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import { task, temporaryRuns } from "#test/runs.ts";
import type { EngineStep } from "#test/scripted-engine.ts";
import { scriptedEngines } from "#test/scripted-engine.ts";
import { stageEngineFor } from "#test/stage-engine.ts";
import type { Run } from "../storage/runs/run.ts";
import { ActivityHub } from "../streams/activity-hub.ts";
import { createSqliteRunBus } from "../streams/run-bus.ts";
import { LocalCommitStage } from "./commit-stage.ts";
import { LocalWorkQueue } from "./coordinator/work-queue.ts";

/** A thread with a copy and a run, whose model does what the steps say. */
async function commitStage(steps: EngineStep[] = [], { place = "sandbox", isDockerStuck = false } = {}) {
  const { host: engine } = await scriptedEngines();
  const stores = await temporaryRuns();
  const { database, runs, submit, bring, threadId } = stores;
  const bus = createSqliteRunBus(database);
  const log = vi.fn();
  const kick = vi.fn();
  const workQueue = new LocalWorkQueue();
  const stages = stageEngineFor({ database, runs, bus, engine, log, workQueue });
  // The steps go straight to the engine in place of a built payload, and the spy keeps the
  // arguments, from which a test can read the prompt.
  const payload = vi.spyOn(stages, "payload").mockReturnValue({ engineId: "codex:gpt", steps } as never);
  const activity = new ActivityHub();
  const stage = new LocalCommitStage({
    database,
    runs,
    engine,
    log,
    kick,
    stages,
    activity,
    models: { gate: async () => ({ ok: true, provider: "codex", option: { modelId: "gpt" }, runtime: {} }) },
    apiRun: vi.fn(),
    places: {
      current: async () => ({ place, workspace: { id: "w", hostPath: "/copy" } }) as never,
      // A promise that stays pending holds the stage in its preparation, before an engine has been
      // started.
      target: () =>
        isDockerStuck ? new Promise(() => {}) : Promise.resolve({ target: { place: "sandbox", container: "c" } }),
    },
    // The real patience is 20 seconds; 10 milliseconds let the tests see a stage give way.
    assertEngine() {},
    promptPatienceMs: 10,
  });
  // The stage needs an earlier run as its parent and an engine id to take over, and this finished
  // run supplies both.
  bring(submit({ engineId: "codex:gpt" }), "done");
  // Takes in stage runs as well, so after writeMessage has begun one, this is the stage and no
  // longer the finished run.
  const newest = () => runs.listAllForThread(threadId).at(-1)!;
  return { ...stores, activity, bus, kick, log, newest, payload, stage, workQueue };
}

const answer = (text: string): EngineStep[] => [
  { write: { kind: "message.part", data: { partId: "a", type: "text", text } } },
  { done: text },
];

test("the thread's model reads the beginning of the diff and writes a message, in a run that the thread shows", async () => {
  // The sentence before the subject and the backticks around it are both expected to be dropped.
  const message = "Here it is:\n\n`fix(cart): keep hats`\n\nThey went with the session.";
  const { bus, kick, newest, payload, stage, threadId } = await commitStage(answer(message));
  expect(await stage.writeMessage(threadId, "x".repeat(12_000))).toEqual({
    subject: "fix(cart): keep hats",
    body: "They went with the session.",
  });
  // Of the 12,000 characters of the diff, the prompt keeps the first 8,000.
  expect(payload.mock.calls[0]![1].input.prompt).toBe(`Staged diff:\n\n${"x".repeat(8_000)}`);
  const { botSlug, id, status } = newest();
  expect([botSlug, status]).toEqual(["commit", "done"]);
  expect(bus.read(id)[0]!.event).toEqual({ kind: "status", data: { label: "committing changes", note: "1 repo(s)" } });
  expect(kick).toHaveBeenCalledExactlyOnceWith(threadId);
});

test.each<[string, EngineStep[], string]>([
  [
    "says something else",
    answer("I changed the cart."),
    "The commit bot returned no message; the fallback subject was used.",
  ],
  ["fails", [{ fail: "No credit." }], "No credit."],
  ["gives up", [{ giveUp: "No credit." }], "No credit."],
])("a model that %s leaves the commit its plain subject", async (_, steps, reason) => {
  const { kick, newest, stage, threadId } = await commitStage(steps);
  expect(await stage.writeMessage(threadId, "diff")).toBeNull();
  expect(newest()).toMatchObject({ status: "error", errorMessage: reason });
  expect(kick).toHaveBeenCalledOnce();
});

test("it waits for no other work, since the commit holds the folder", async () => {
  const { newest, stage, threadId, workQueue } = await commitStage();
  // A paused queue admits nothing. The stage must then fail at once, because waiting would keep
  // the folder held.
  workQueue.pause();
  expect(await stage.writeMessage(threadId, "diff")).toBeNull();
  expect(newest().errorMessage).toContain("Local work is not being admitted right now");
});

test.each([
  ["its model", "running", {}],
  ["Docker", "preparing", { isDockerStuck: true }],
])("it keeps the person's next prompt from waiting long for %s", async (_, status, options) => {
  const { activity, newest, runs, stage, submit, threadId } = await commitStage([{ hang: true }], options);
  const written = stage.writeMessage(threadId, "diff");
  await vi.waitFor(() => expect(newest().status).toBe(status));
  const { id } = newest();
  // This run has not ended, so it counts as the waiting prompt, and the change announced next
  // makes the stage look for it.
  submit({ engineId: "codex:gpt" });
  activity.change(threadId);
  expect(await written).toBeNull();
  expect(runs.get(id)).toMatchObject({ status: "error", errorMessage: expect.stringContaining("prompt was waiting") });
});

test("without a diff or a copy there is no run at all", async () => {
  for (const [place, diff] of [
    ["sandbox", " \n"],
    ["directory", "diff"],
  ]) {
    // The diff of white space fails the first check, and the directory fails the check for a
    // sandbox.
    const { newest, stage, threadId } = await commitStage([], { place });
    expect(await stage.writeMessage(threadId, diff!)).toBeNull();
    // The newest run is still the finished one from the helper, which has no bot.
    expect(newest().botSlug).toBeNull();
  }
});

test("a stage that a quit or a crash cuts off ends, so that the thread goes on", async () => {
  const { kick, newest, runs, stage, threadId } = await commitStage([{ hang: true }]);
  const ended = { status: "error", errorMessage: "Tarnwick closed before the commit message was written." };
  const [{ id: parentRunId }] = runs.listForThread(threadId) as [Run];
  // Written straight to the store, so the stage object knows nothing of this run, as after a
  // crash.
  runs.insertStage({ ...task, id: randomUUID(), threadId, parentRunId, botSlug: "commit", status: "preparing" });
  await stage.recover();
  expect(newest()).toMatchObject(ended);
  expect(kick).toHaveBeenCalledWith(threadId);

  const written = stage.writeMessage(threadId, "diff");
  await vi.waitFor(() => expect(newest().status).toBe("running"));
  // The hanging step would not end by itself, so the null below comes from the stop that close
  // sends.
  await stage.close();
  expect(await written).toBeNull();
  expect(newest().status).toBe("error");
});
