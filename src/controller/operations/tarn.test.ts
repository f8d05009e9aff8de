/*
 * Runs the Tarn operations against a temporary controller and parses what `ask` gets back with the
 * window's own reply schemas, so that an answer of the wrong form fails even where no expectation
 * names the field. `tarnIn` sets up a project and the helpers that both tests share. Their order
 * matters: a message has to be sent before `begin` finds a turn, and `commission` needs the run id
 * that `begin` returns. The first test walks through the replies, the second through what happens
 * to repeated, outdated and refused requests.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import type { z } from "zod";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import { tarn } from "#ipc/tarn.ts";
import { DEFAULT_TARN_AUTONOMY, tarnAutonomy } from "#ipc/tarn-autonomy.ts";
import { tarnWorkers } from "#ipc/tarn-workers.ts";
import { addProject } from "#test/projects.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { run } from "./run.ts";

/**
 * Spread into one object so that `ask` finds a reply schema by its name alone. Of a name that two
 * contracts shared, the later one's schema would win.
 */
const contract = { ...tarn, ...tarnAutonomy, ...tarnWorkers };
type Name = keyof typeof contract;
type Reply<Asked extends Name> = z.output<(typeof contract)[Asked]["reply"]>;

async function tarnIn() {
  const controller = await temporaryController();
  const { id: projectId } = await addProject(controller.database, await temporaryFolder());
  const posted = vi.fn();
  controller.onTarnPosted(posted);
  return {
    controller,
    projectId,
    posted,
    ask: async <Asked extends Name>(name: Asked, operation: ControllerOperation, input: object = {}) =>
      contract[name].reply.parse(await run(controller, operation, input, null)) as Reply<Asked>,
    /** Begins the turn that waits, as the run side does. */
    async begin() {
      // Takes the first candidate only. With no message waiting `turn` is undefined, and taking it
      // apart on the next line throws.
      const [turn] = controller.tarnTurns.candidates();
      const { id: turnId, scopeKey } = turn!;
      const capturedThrough = controller.tarnTurns.newestRow(scopeKey);
      const start = { turnId, projectId: turn!.projectId, prompt: "Reply", engineId: "codex:gpt", capturedThrough };
      const started = await controller.startTarnTurn(start);
      // A turn starts once: the same start asked for again answers null.
      expect(await controller.startTarnTurn(start)).toBeNull();
      const { runId } = started!;
      expect(controller.threads.get(controller.runs.get(runId).threadId).title).toMatch(/^Tarn · /);
      controller.runs.transition(runId, "running");
      return runId;
    },
    // `requestKey` and `requestHash` stay the same from call to call, so a bare repeat is the same
    // request, though `threadId` is new each time. `change` is spread last so that it wins over
    // these defaults.
    commission: (callerRunId: string, change: object = {}) =>
      controller.startTarnWorkstream({
        callerRunId,
        projectId,
        title: "Hats",
        prompt: "Knit hats",
        mode: "implementing",
        requestKey: "hats",
        engineId: "codex:gpt",
        requestHash: "hash",
        threadId: randomUUID(),
        ...change,
      }),
  };
}

test("the window gets every answer about Tarn in the form that it takes", async () => {
  const { ask, begin, commission, controller, posted, projectId } = await tarnIn();
  const scope = { projectId };
  expect(await ask("tarn.context", "tarnContext", scope)).toMatchObject({ enabled: false, topicId: null });
  // The cron asks for 30 February: each field is in range, yet the day never comes. The context
  // read afterwards shows that the refused settings did not turn Tarn on.
  await expect(
    ask("tarn.autonomy.set", "tarnAutonomySet", {
      ...scope,
      settings: { ...DEFAULT_TARN_AUTONOMY, state: "active", cadenceCron: "0 0 30 2 *" },
    }),
  ).rejects.toThrow("names no day that ever comes");
  expect(await ask("tarn.context", "tarnContext", scope)).toMatchObject({ enabled: false });
  expect(await ask("tarn.enable", "enableTarn", scope)).toEqual(scope);
  expect(posted).toHaveBeenCalled();

  const message = { ...scope, requestId: randomUUID(), body: "We need hats." };
  const { topicId } = await ask("tarn.send", "sendToTarn", message);
  // The same `requestId` again gives the same topic.
  expect(await ask("tarn.send", "sendToTarn", message)).toMatchObject({ topicId });
  expect(await ask("tarn.context", "tarnContext", scope)).toMatchObject({ topicId, working: true, lastError: null });

  const { thread, firstRun } = await commission(await begin());
  expect(await ask("tarn.overview", "tarnOverview", scope)).toMatchObject({
    topics: [{ id: topicId, work: { status: "in_progress", workstreams: [{ threadId: thread.id }] } }],
  });
  expect(await ask("tarn.team", "tarnTeam")).toMatchObject({ workers: [{ id: thread.id, ownerProjectId: projectId }] });
  controller.runs.transition(firstRun.id, "running");
  controller.runs.transition(firstRun.id, "done");
  const worker = { ...scope, threadId: thread.id };
  const read = await ask("tarn.worker.read", "readTarnWorker", worker);
  expect(read).toMatchObject({ latestRunId: firstRun.id, contract: { budgetUsd: 10, state: "pursuing" } });
  // A review names the run that it judges, here the one that the read before it gave as the
  // latest.
  const review = { ...worker, expectedLatestRunId: read.latestRunId, action: "dismiss", reason: "Bald is fine." };
  expect(await ask("tarn.worker.review", "reviewTarnWorker", review)).toMatchObject({ state: "dismissed" });

  const command = { ...scope, requestId: randomUUID() };
  const paused = await ask("tarn.autonomy.command", "tarnAutonomyCommand", { ...command, action: "pause" });
  expect(paused).toMatchObject({ settings: { state: "paused" }, status: { inFlight: 0 } });
  await expect(ask("tarn.autonomy.command", "tarnAutonomyCommand", { ...command, action: "run_now" })).rejects.toThrow(
    "Resume Tarn before running a review now.",
  );
  // Enabling again takes Tarn from paused back to active. Until then `run_now` is refused, as just
  // shown.
  await ask("tarn.enable", "enableTarn", scope);
  // Both rounds send the same `requestId`, and one pending event is expected after them, not two.
  for (const _time of [1, 2])
    await ask("tarn.autonomy.command", "tarnAutonomyCommand", { ...command, action: "run_now", force: true });
  expect(await ask("tarn.autonomy.get", "tarnAutonomyGet", scope)).toMatchObject({
    settings: { state: "active" },
    status: { pendingEvents: 1, recentCycles: [{ origin: "human" }] },
  });
});

test("a turn commissions a thread once, and leaves nothing of one that is refused", async () => {
  const { ask, begin, commission, controller, projectId } = await tarnIn();
  await ask("tarn.enable", "enableTarn", { projectId });
  await ask("tarn.send", "sendToTarn", { projectId, requestId: randomUUID(), body: "We need hats." });
  const caller = await begin();
  const { thread, firstRun } = await commission(caller);
  // Caller, key and hash are the same, so the first thread and run come back as a replay, although
  // this call brought another `threadId`.
  expect(await commission(caller)).toMatchObject({ thread, firstRun, replay: true });
  // The same key with another hash is not a replay but a clash, and is refused.
  await expect(commission(caller, { requestHash: "other" })).rejects.toThrow("belongs to a different commission");
  const refused = randomUUID();
  // 90 dollars are asked for where 40 remain. The new `requestKey` makes this a commission of its
  // own, so that the budget is what refuses it.
  await expect(commission(caller, { threadId: refused, requestKey: "gloves", budgetUsd: 90 })).rejects.toThrow(
    "Work budget unavailable: $40.00 remains",
  );
  // The test chose the thread's id itself, so it can look for what the refusal might have left
  // behind.
  expect(() => controller.threads.get(refused)).toThrow();

  const steer = { callerRunId: caller, runId: randomUUID(), threadId: thread.id, message: "In red." };
  const { database, runs } = controller;
  const asked = { prompt: "Of wool.", engineId: "codex:gpt", reasoningLevel: "high" } as const;
  // This run follows `firstRun` in the thread, so a direction now has to name `own.id` as the
  // latest. The steered run is expected to have its `high` reasoning level too, though `steer`
  // states none.
  const { run: own } = database.transaction(() => runs.insert(randomUUID(), thread.id, asked));
  const first = { ...steer, expectedLatestRunId: own.id };
  expect(await controller.submitTarnMessage(first)).toMatchObject({
    run: { status: "queued", kind: "tarn-work", intent: { reasoningLevel: "high" } },
    replay: false,
  });
  // The steered run is the latest by now, so `expectedLatestRunId` is out of date. A repeat under
  // the same `runId` still counts as a replay.
  expect(await controller.submitTarnMessage(first)).toMatchObject({ replay: true });
  // The same `runId` with other words is refused, and so is a new `runId` that still expects `own`
  // to be the latest run.
  await expect(controller.submitTarnMessage({ ...first, message: "In blue." })).rejects.toThrow("different direction");
  await expect(controller.submitTarnMessage({ ...first, runId: randomUUID() })).rejects.toThrow("newer direction");
  // To put work away that goes on stops it.
  await controller.setThreadArchived(thread.id, true, async (id) => runs.transition(id, "cancelled"));
  expect(controller.tarnWorkers.unreportedRunIds()).toEqual([]);
  expect(await controller.submitTarnMessage(first)).toMatchObject({ replay: true });
  // This direction is new and names the right latest run, but the work was stopped. Only the
  // replay above still gets its answer.
  await expect(
    controller.submitTarnMessage({ ...steer, runId: randomUUID(), expectedLatestRunId: steer.runId }),
  ).rejects.toThrow("stopped or reviewed");
  // The stop reaches further than the one thread: the same caller can't commission other work
  // under a new key either.
  await expect(commission(caller, { requestKey: "gloves" })).rejects.toThrow("The person stopped commissioned work");
});
