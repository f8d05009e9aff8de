import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import type { DockerRunner } from "#sandbox/adapters/docker/runner.ts";
import { threadRunSettingsSchema } from "#shared/product/run-settings.ts";
import { addProject } from "#test/projects.ts";
import { providerStatus } from "#test/provider-records.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { ProviderRegistry } from "../../providers/registry.ts";
import type { PreparationInput } from "../coordinator/services.ts";
import { RunPreparation } from "./run-preparation.ts";

test("a run that goes on after a question keeps what its start recorded of its advisor", async () => {
  const controller = await temporaryController();
  const folder = await temporaryFolder();
  const project = await addProject(controller.database, folder);
  const threadId = randomUUID();
  const intent = { prompt: "Go", engineId: "codex:gpt-5.5" };
  const start = { threadId, projectId: project.id, place: "directory", intent };
  const { firstRun } = await controller.startThread(start);
  const registry = {
    gate: async () => ({ ok: false, provider: null, message: "Not now." }),
    all: async () => providerStatus({}).providers,
  };
  const preparation = new RunPreparation({
    controller,
    registry: registry as unknown as ProviderRegistry,
    bus: { publish: vi.fn() },
    docker: vi.fn() as unknown as DockerRunner,
    apiRun: vi.fn(),
    homeAgentsDirs: [],
    skills: { prepare: async () => [] },
    engineEnvironment: () => ({}),
    log: () => {},
  });
  const input: PreparationInput = {
    runId: firstRun.id,
    threadId,
    installationId: controller.database.installationId,
    intent,
    target: { place: "directory", path: folder, cwd: folder, shellAccess: "workspace" },
    runSettings: threadRunSettingsSchema.parse({ advisor: { enabled: true } }),
  };

  const record = vi.spyOn(controller.usage, "record");
  await preparation.prepare(input, null);
  expect(record).toHaveBeenCalled();
  record.mockClear();
  await preparation.prepare({ ...input, resume: { messages: [] } }, null);
  expect(record).not.toHaveBeenCalled();
});
