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

test("an answer without a limit may take hours", async () => {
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
    places: {
      ensure: async () => ({ place: "directory", path, cwd: path, shellAccess: "workspace" }),
      target: async (place) => ({ target: place as never }),
    },
    models: scriptedModels,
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

  const script: Script = [[{ ask: "q" }, { done: "Wool." }]];
  const intent = { prompt: JSON.stringify(script), engineId: "api:openai/gpt-5", model: "gpt-5" };
  const { run } = await controller.acceptContextualAsk({ runId: randomUUID(), threadId, intent });
  asides.start({ run });
  await vi.waitFor(() => expect(bus.read(run.id).map(({ event }) => event.kind)).toContain("question.ask"));

  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 5 * 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  const looks = vi.spyOn(engine, "read");
  await vi.waitFor(() => expect(looks.mock.calls.length).toBeGreaterThan(2));
  await engine.answer(run.id, 1, "q", { decision: "approve" });
  await vi.waitFor(() => expect(runs.get(run.id).status).toBe("done"));
});
