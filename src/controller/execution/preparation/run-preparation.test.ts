import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { DockerRunner } from "#sandbox/adapters/docker/runner.ts";
import { project } from "#shared/events/reducer.ts";
import { threadRunSettingsSchema } from "#shared/product/run-settings.ts";
import { addProject } from "#test/projects.ts";
import { providerStatus } from "#test/provider-records.ts";
import { createRepository } from "#test/repository.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { ProviderRegistry } from "../../providers/registry.ts";
import type { PreparationInput } from "../coordinator/services.ts";
import { RunPreparation } from "./run-preparation.ts";

const intent = { prompt: "Go", engineId: "codex:gpt-5.5" };

/** The first run of a thread, and what prepares it. */
async function preparedThread(place: "directory" | "sandbox", files: Record<string, string> = {}) {
  const controller = await temporaryController();
  const folder = await createRepository(await temporaryFolder(), files);
  const project = await addProject(controller.database, folder);
  const threadId = randomUUID();
  const { firstRun } = await controller.startThread({ threadId, projectId: project.id, place, intent });
  // The gate refuses every engine, so no test needs a provider that is signed in. Preparation has
  // to get through without one: the host tools, for example, are then simply not told.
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
  // The target is left out because each test names its own, a container or a folder.
  const input: Omit<PreparationInput, "target"> = {
    runId: firstRun.id,
    threadId,
    installationId: controller.database.installationId,
    intent,
  };
  return { controller, folder, input, preparation };
}

test("a run is not told that its project has no services when nobody could say how they stand", async () => {
  const apps = "apps:\n  web:\n    port: 3000\n    startup: node shop.js\n";
  const { controller, input, preparation } = await preparedThread("sandbox", { "apps.yml": apps });
  // The thread needs its copy first. Without one `prepare` skips the apps altogether, and the case
  // under test would not be reached.
  await controller.prepareWorkspace(input.threadId);
  // The input has no report on the apps, while the apps file declares one. `#appsPrompt` then
  // returns undefined, and the payload falls back to its general sentence. The sandbox is null, so
  // no repository is made and Docker is not called.
  const { payload } = await preparation.prepare({ ...input, target: { place: "sandbox", container: "c" } }, null);
  expect(JSON.stringify(payload)).toContain("The project's apps and services may run there too.");
});

test("a run gets the files of earlier prompts that its workspace lacks", async () => {
  const { folder, input: known, preparation } = await preparedThread("directory");
  // By default a file has 80,000 bytes, which puts it among those that lie in the workspace. The
  // one of 9 bytes does not, so it is not reported as missing although it is not on disk either.
  const file = (filename: string, mediaType = "text/csv", byteSize = 80_000) => ({
    filename,
    mediaType,
    byteSize,
    url: "data:text/csv;base64,YQ==",
  });
  const earlier = { transcript: project([]), asked: [], prompt: "Read them" };
  const prior = [
    { ...earlier, id: "r1", attachments: [file("a.csv"), file("b.csv"), file("small.csv", "text/csv", 9)] },
  ];
  // Only the first file is put in place. File names carry their position in the prompt, counted
  // from one with two digits, so a.csv at index 0 is 01-a.csv and b.csv at index 1 is 02-b.csv.
  await mkdir(join(folder, ".tarn/run-inputs/r1/attachments"), { recursive: true });
  await writeFile(join(folder, ".tarn/run-inputs/r1/attachments/01-a.csv"), "a");
  const { payload } = await preparation.prepare(
    { ...known, prior, target: { place: "directory", path: folder } },
    null,
  );
  const earlierFiles = [{ path: ".tarn/run-inputs/r1/attachments/02-b.csv", url: "data:text/csv;base64,YQ==" }];
  expect(payload).toMatchObject({ input: { earlierFiles } });
});

test("a run that goes on after a question keeps what its start recorded of its advisor", async () => {
  const { controller, folder, input: known, preparation } = await preparedThread("directory");
  const input: PreparationInput = {
    ...known,
    target: { place: "directory", path: folder, cwd: folder, shellAccess: "workspace" },
    runSettings: threadRunSettingsSchema.parse({ advisor: { enabled: true } }),
  };
  const record = vi.spyOn(controller.usage, "record");
  await preparation.prepare(input, null);
  // The gate refused the advisor's engine too, yet there is something to record, since the setting
  // asked for an advisor.
  expect(record).toHaveBeenCalled();
  // The calls of the first preparation are forgotten, so that the next expectation counts only
  // those of the resumed one.
  record.mockClear();
  await preparation.prepare({ ...input, resume: { messages: [] } }, null);
  expect(record).not.toHaveBeenCalled();
});
