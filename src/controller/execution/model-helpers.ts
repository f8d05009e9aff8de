/*
 * Builds the helpers that call small models beside the runs: a classifier, the folding of thread
 * histories and the writing of shell commands. They share one transport, which checks the budget
 * and unlocks a key at each request for one. The coordinator reaches the classifier through
 * callbacks that do not wait for it. On start, `recover` takes up work left over; `close` winds
 * down the classifier and the folding.
 */
import { decideRunMode } from "#lib/agent-runs/mode-resolution.ts";
import { settledCredential } from "#lib/ai-models/endpoints.ts";
import type { Log } from "#lib/log.ts";
import type { ModelTransport } from "../classifier/endpoint.ts";
import { RunClassification } from "../classifier/run-classification.ts";
import { ClassifierSelection } from "../classifier/selection.ts";
import { LocalClassifier } from "../classifier/service.ts";
import type { Controller } from "../facade/controller.ts";
import type { ProviderRegistry } from "../providers/registry.ts";
import type { ApiKeys } from "../secrets/api-keys.ts";
import type { ActivityHub } from "../streams/activity-hub.ts";
import type { RunBus } from "../streams/run-bus.ts";
import { finalMessage } from "../streams/run-reads.ts";
import type { CoordinatorOptions } from "./coordinator/services.ts";
import { LocalHistoryFold } from "./history-fold.ts";
import { ShellCommands } from "./shell-command.ts";

export type ModelHelpersOptions = {
  controller: Pick<
    Controller,
    "attachments" | "database" | "deviceUsage" | "runs" | "settings" | "spend" | "threads" | "usage"
  >;
  registry: ProviderRegistry;
  apiKeys: ApiKeys;
  env: NodeJS.ProcessEnv;
  ollamaBaseUrl?: string | undefined;
  bus: RunBus;
  activity: ActivityHub;
  log: Log;
};

/** What small models do beside the runs: they name threads, read answers, keep summaries and write commands. */
export class ModelHelpers {
  readonly selection: ClassifierSelection;
  readonly historyFold: LocalHistoryFold;
  readonly shellCommands: ShellCommands;
  readonly #classifier: LocalClassifier;
  readonly #classification: RunClassification;
  readonly #options: ModelHelpersOptions;

  constructor(options: ModelHelpersOptions) {
    const { activity, apiKeys, bus, controller, env, log, ollamaBaseUrl, registry } = options;
    const { attachments, database, deviceUsage, runs, settings, spend, threads, usage } = controller;
    const { installationId } = database;
    this.#options = options;
    // One selection for classifier and folding, so both follow the same settings.
    const selection = new ClassifierSelection({ registry, settings });
    this.selection = selection;
    const transport: ModelTransport = {
      env,
      ollamaBaseUrl,
      async apiKey(provider) {
        // The budget is asked by engine id, but just the provider is known here, so a made-up
        // model name fills the id: for "openai" it is "api:openai/budget-check". It runs before
        // the unlocking, so a refusal leaves the key locked.
        spend.assertCanStart(`api:${provider}/budget-check`);
        const key = await apiKeys.unlock(provider);
        // A key that cannot be unlocked becomes an error with its reason, so the request ends here
        // instead of going out without a key.
        if (!key.ok) throw new Error(key.reason);
        return settledCredential(provider, { apiKey: key.apiKey, baseUrl: key.baseUrl ?? undefined }, env);
      },
    };
    this.#classifier = new LocalClassifier({ selection, usage, installationId, transport, log });
    this.#classification = new RunClassification({
      classifier: this.#classifier,
      database,
      runs,
      threads,
      activity,
      log,
    });
    this.historyFold = new LocalHistoryFold({
      database,
      runs,
      bus,
      attachments,
      usage,
      settings,
      selection,
      transport,
      installationId,
      // Announces the change to the thread's activity, so that subscribers learn of a new summary.
      folded: (threadId, runId) => activity.change(threadId, runId),
      log,
    });
    this.shellCommands = new ShellCommands({ registry, transport, usage: deviceUsage, log });
  }

  /** What the coordinator tells of each run on its way. */
  get classification(): NonNullable<CoordinatorOptions["classification"]> {
    // Both callbacks drop their promise on purpose: a run does not wait for its classification.
    // `decideRunMode` is handed on as it is, and its result does reach the coordinator.
    const classification = this.#classification;
    return {
      prompt: (run) => void classification.prompt(run),
      respond: (runId, message) => void classification.respond(runId, message),
      decideRunMode,
    };
  }

  /** Catches up, in the background, on what the last controller had no time for. */
  async recover(): Promise<void> {
    const { bus, controller, log } = this.#options;
    // Both run side by side, and just the first gives a count. A failure of either rejects the
    // whole, and the log line is then not written.
    const [count] = await Promise.all([
      this.historyFold.recover(),
      this.#classification.recover((runId) => finalMessage(bus, controller.runs.get(runId))),
    ]);
    if (count > 0) log(`Requested ${count} history fold(s) left from the last session.`);
  }

  /** Ends all of it within about two seconds. Never fails. */
  async close(): Promise<void> {
    // The classifier closes first, and then the classifications still under way can settle. The
    // folding has no part in that order, so it closes at the same time.
    const classified = this.#classifier.close().then(() => this.#classification.settle());
    await Promise.all([classified, this.historyFold.close()]);
  }
}
