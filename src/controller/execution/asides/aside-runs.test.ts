/*
 * Runs `AsideRuns` against a temporary controller, a SQLite run bus and scripted engines, with
 * stubs for places, apps and Thread MCP. `askedThread` builds one such setup for a test. Its `ask`
 * stores a contextual ask, hands the run to `start`, which returns before the answer is there, and
 * gives the run back. The tests then poll the stored status or the bus until the expected state
 * appears.
 */
import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test, vi } from "vitest";
import { addProject } from "#test/projects.ts";
import type { Script } from "#test/run-side.ts";
import { scriptedModels } from "#test/run-side.ts";
import { scriptedEngines } from "#test/scripted-engine.ts";
import { stageEngineFor } from "#test/stage-engine.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { CONTEXTUAL_ASK_BOT_SLUG } from "../../storage/runs/run-kinds.ts";
import { createSqliteRunBus } from "../../streams/run-bus.ts";
import { AsideRuns } from "./aside-runs.ts";

type Places = ConstructorParameters<typeof AsideRuns>[0]["places"];

/** A thread beside which questions are answered as their scripts say. */
async function askedThread(places?: Places) {
  const controller = await temporaryController();
  const { database, runs } = controller;
  const bus = createSqliteRunBus(database);
  const { host: engine } = await scriptedEngines();
  const path = await temporaryFolder();
  const { id: projectId } = await addProject(database, path);
  const threadId = randomUUID();
  await controller.startThread({ threadId, projectId, place: "directory", intent: { prompt: "Sell hats" } });
  const asides = new AsideRuns({
    runs,
    stages: stageEngineFor({ database, runs, bus, engine }),
    places: places ?? {
      ensure: async () => ({ place: "directory", path, cwd: path, shellAccess: "workspace" }),
      target: async (place) => ({ target: place as never }),
    },
    models: scriptedModels,
    appsOf: async () => null,
    assertEngine() {},
    background: { track: () => {} },
    threadMcp: async () => null,
    releaseThreadMcp() {},
    sandboxIdle() {},
    installationId: database.installationId,
    log: () => {},
    botSlug: CONTEXTUAL_ASK_BOT_SLUG,
    texts: { interrupted: "Interrupted.", engineExited: "Exited.", failed: "Failed." },
  });
  onTestFinished(() => asides.close());
  const ask = async (...script: Script) => {
    // The script travels inside the prompt, so each question brings its own steps to the same
    // setup.
    const intent = { prompt: JSON.stringify(script), engineId: "api:openai/gpt-5", model: "gpt-5" };
    const { run } = await controller.acceptContextualAsk({ runId: randomUUID(), threadId, intent });
    asides.start({ run });
    return run;
  };
  return { ask, asides, bus, engine, runs };
}

test("an answer stops at once, whatever its thread's place waits for", async () => {
  const reached = Promise.withResolvers<void>();
  // This promise never settles and takes no notice of the abort signal, so the run can end only if
  // the stop does not wait for the preparation. `reached` resolves first, which places the cancel
  // while `ensure` is pending.
  const ensure = () => {
    reached.resolve();
    return new Promise<never>(() => {});
  };
  const { ask, asides, runs } = await askedThread({ ensure, target: ensure });
  const run = await ask([{ done: "Wool." }]);
  await reached.promise;
  await asides.cancel(run.id);
  await vi.waitFor(() => expect(runs.get(run.id).status).toBe("cancelled"));
});

test("an answer without a limit may take hours", async () => {
  const { ask, bus, engine, runs } = await askedThread();
  const run = await ask([{ ask: "q" }, { done: "Wool." }]);
  await vi.waitFor(() => expect(bus.read(run.id).map(({ event }) => event.kind)).toContain("question.ask"));

  // Only `Date` jumps, by 5 × 3,600,000 ms or five hours, while real timers go on firing. The jump
  // comes after the question is on the bus, so the answer is already under way when the hours
  // pass.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 5 * 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  const looks = vi.spyOn(engine, "read");
  // The spy counts reads made after the jump. More than two show that the run is still followed at
  // the new time, and only then is its question answered.
  await vi.waitFor(() => expect(looks.mock.calls.length).toBeGreaterThan(2));
  await engine.answer(run.id, 1, "q", { decision: "approve" });
  await vi.waitFor(() => expect(runs.get(run.id).status).toBe("done"));
});
