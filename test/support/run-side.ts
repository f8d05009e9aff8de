/*
 * Wires real storage, a run bus and a run coordinator over one data directory, with scripted
 * models in place of real ones. A script travels as JSON in the run's prompt: `startThread` and
 * `submit` write it there, and `prepare` parses it back into the steps for the engine. Both only
 * store runs, so the caller kicks the coordinator to set a thread going.
 */
import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import type { EngineHost } from "#lib/desktop-agent/engine-host.ts";
import { providerOfEngine } from "#shared/engines/engine-id.ts";
import { ThreadHolds } from "../../src/controller/base/thread-holds.ts";
import { RunCoordinator } from "../../src/controller/execution/coordinator/coordinator.ts";
import type { CoordinatorOptions } from "../../src/controller/execution/coordinator/services.ts";
import type { ModelServices } from "../../src/controller/execution/services.ts";
import { Database } from "../../src/controller/storage/database.ts";
import { Projects } from "../../src/controller/storage/projects.ts";
import type { Run } from "../../src/controller/storage/runs/run.ts";
import { Runs } from "../../src/controller/storage/runs/runs.ts";
import { Settings } from "../../src/controller/storage/settings.ts";
import { Threads } from "../../src/controller/storage/threads/threads.ts";
import { ActivityHub } from "../../src/controller/streams/activity-hub.ts";
import { createSqliteRunBus } from "../../src/controller/streams/run-bus.ts";
import type { EngineStep } from "./scripted-engine.ts";

/** What each engine of a run does: the first one, and the one that goes on after a question. */
export type Script = [first: EngineStep[], resumed?: EngineStep[]];

/** Each engine gets the script that its run's prompt holds. */
export const scriptedModels: ModelServices = {
  // Lets each engine pass as ready. An engine id without a provider, or none at all, falls back to
  // "ollama".
  gate: async (engineId) => {
    const provider = providerOfEngine(engineId) ?? "ollama";
    return { ok: true, provider, option: { modelId: "scripted" }, runtime: {} };
  },
  priorRuns: async () => ({}),
  async prepare({ intent, resume }) {
    // The prompt has to be a script in JSON; plain text makes the parse throw. From
    // `[[{"done":"A"}],[{"done":"B"}]]` a new engine gets step A and a resumed one step B. With
    // only one list in the script, a resumed engine gets undefined steps.
    const [first, resumed] = JSON.parse(intent.prompt) as Script;
    const payload = { engineId: intent.engineId ?? "api:scripted", steps: resume ? resumed : first };
    return { payload, model: "scripted", mode: "implementing", workers: [] };
  },
};

/** The run side of a controller whose threads work in one folder, with engines that do what their prompts say. */
export async function openRunSide(dataDir: string, engine: EngineHost, options: Partial<CoordinatorOptions> = {}) {
  const database = await Database.open(dataDir);
  const folder = join(dataDir, "project");
  await mkdir(folder, { recursive: true });
  // The callback is where attachment rows would be written. It can be empty because `submit` below
  // passes no attachments.
  const runs = new Runs(database, () => {});
  const projects = new Projects(database);
  // Threads and coordinator have to share this one instance, or a hold set through one would be
  // unknown to the other.
  const holds = new ThreadHolds(() => {});
  const threads = new Threads({ database, holds, settings: new Settings(database), projects, runs });
  const bus = createSqliteRunBus(database);
  const activity = new ActivityHub();
  // Stands in for workspaces, images and sandboxes, so a run that asks for one gets a rejection
  // instead of quietly working elsewhere.
  const noCopies = () => Promise.reject(new Error("This thread works in the folder."));
  const coordinator = new RunCoordinator({
    database,
    runs,
    threads,
    holds,
    bus,
    activity,
    engine,
    installationId: database.installationId,
    // Each thread works in the same project folder, so files that one run leaves there are seen by
    // the next.
    directory: async () => ({ place: "directory", path: folder, cwd: folder, shellAccess: "workspace" }),
    workspace: noCopies,
    ensureImage: noCopies,
    sandbox: { ensure: noCopies, resetProcesses: noCopies },
    ...scriptedModels,
    engineEnvironment: () => ({}),
    recordUsage: () => "stored",
    recordCredential: () => {},
    ...options,
  });

  return {
    database,
    runs,
    bus,
    coordinator,
    folder,
    /** Makes a thread with its first run, and starts nothing. */
    startThread(...script: Script): Run {
      // The first call creates the project and later calls reuse it, so all threads belong to one
      // project.
      const { id: projectId } =
        projects.list()[0] ??
        projects.upsert({ root: folder, source: "folder", remoteHost: null }, { dev: 1n, ino: 1n });
      const intent = { prompt: JSON.stringify(script) };
      return threads.start({ threadId: randomUUID(), projectId, intent, place: "directory" }).firstRun;
    },
    /** Sends another prompt to the thread. */
    submit(threadId: string, ...script: Script): Run {
      // Inserts the run straight into the store, inside a transaction, with no engine id;
      // `prepare` then uses "api:scripted".
      return database.transaction(() => runs.insert(randomUUID(), threadId, { prompt: JSON.stringify(script) })).run;
    },
  };
}
export type RunSide = Awaited<ReturnType<typeof openRunSide>>;
