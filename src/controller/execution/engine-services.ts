/*
 * Binds the controller's stores, the models, the sandboxes and the streams into the one object
 * that engines are driven with. Some members are passed through as they are, the others are
 * closures that call their store only when an engine needs it. Usage receipts go through one
 * shared `WorkerRuns`, which reports changed threads to the activity hub.
 */
import type { EngineHost } from "#lib/desktop-agent/engine-host.ts";
import type { Log } from "#lib/log.ts";
import type { Controller } from "../facade/controller.ts";
import { pricedUsageEvent } from "../pricing/run-costs.ts";
import { withStoredMedia } from "../storage/media/tool-media.ts";
import type { ActivityHub } from "../streams/activity-hub.ts";
import type { RunBus } from "../streams/run-bus.ts";
import type { LocalWorkQueue } from "./coordinator/work-queue.ts";
import type { LocalModels } from "./local-models.ts";
import type { ContainerRuntime } from "./sandboxes/container-runtime.ts";
import type { EngineServices } from "./services.ts";
import { recordRelayedUsage } from "./usage/relayed-usage.ts";
import { agentsOnApiKeyOf, recordRunCredential } from "./usage/run-credential.ts";
import { WorkerRuns } from "./usage/worker-runs.ts";

type EngineServicesOptions = {
  controller: Pick<
    Controller,
    "artifacts" | "database" | "pricing" | "runMedia" | "runs" | "spend" | "tarnAutonomy" | "usage" | "workspaces"
  >;
  models: Pick<LocalModels, "environments" | "services" | "sessions">;
  runtime: Pick<ContainerRuntime, "sandboxes">;
  workQueue: LocalWorkQueue;
  bus: RunBus;
  activity: ActivityHub;
  engine: EngineHost;
  log: Log;
};

/** What every engine needs, whoever drives it: its start, the books on what it costs, and a place for its pictures. */
export function engineServices(options: EngineServicesOptions): EngineServices {
  const { activity, bus, controller, engine, log, models, runtime, workQueue } = options;
  const { artifacts, database, pricing, runMedia, runs, spend, tarnAutonomy, usage, workspaces } = controller;
  const { installationId } = database;
  const workers = new WorkerRuns({
    runs,
    usage,
    artifacts,
    // The arrow keeps the call on `pricing`; a bare method would lose its `this`.
    agentsOnApiKey: (runId) => pricing.agentsOnApiKey(runId),
    installationId,
    log,
    changed: (threadId, runId) => activity.change(threadId, runId),
  });
  return {
    workQueue,
    database,
    runs,
    bus,
    activity,
    engine,
    installationId,
    log,
    // Being async, it turns a refusal into a rejection, and the models' own hook is then not
    // reached. A run without an engine id is checked under the empty name.
    async beforeStart(run) {
      tarnAutonomy.assertCanStart(run);
      spend.assertCanStart(run.intent.engineId ?? "");
      await models.services.beforeStart?.(run);
    },
    recordUsage: (runId, receipt) => recordRelayedUsage(usage, runId, receipt, workers),
    // `workers` is here the run's own list and hides the `WorkerRuns` above. Gate and workers are
    // taken out of what is recorded: they count only through the provider and the agents that run
    // on an API key.
    recordCredential: (runId, { gate, workers, ...use }) =>
      recordRunCredential(usage, runId, {
        ...use,
        provider: gate.provider,
        agentsOnApiKey: agentsOnApiKeyOf([gate, ...workers], spend),
        installationId,
      }),
    pricedEvent: (runId, event) => pricedUsageEvent(pricing, runId, event, log),
    externalizeMedia: (event, run) => withStoredMedia(event, run, { media: runMedia, log }),
    removeSessions: (runId) => models.sessions.remove(runId),
    // A thread without a workspace gets that empty result back, and no sandbox is asked for.
    async appsOf(threadId) {
      const copy = workspaces.forThread(threadId);
      return copy && runtime.sandboxes.forAside(copy);
    },
    engineEnvironment: (start) => models.environments.compose(start),
  };
}
