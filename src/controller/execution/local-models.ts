/*
 * Puts together what this machine's models need: the engines' environments, agent sessions,
 * providers, API keys and the small helper models. The constructor wires them in order, because
 * later parts read earlier ones from the instance. The resulting services answer whether a model
 * can run, load a thread's earlier history and prepare a run. Options can replace those services
 * as a whole, in which case the providers and helpers are still built.
 */
import { NO_MODEL_CHOSEN } from "#lib/agent-runs/payload/engine.ts";
import type { ApiRun } from "#lib/agent-runs/payload/preparation.ts";
import type { Log } from "#lib/log.ts";
import { CLAUDE_CODE_PREFIX } from "#shared/engines/claude-code-engine-id.ts";
import type { Controller } from "../facade/controller.ts";
import { prepareApiRun } from "../providers/api/prepare-run.ts";
import type { LocalProviders } from "../providers/local-providers.ts";
import { localProviders } from "../providers/local-providers.ts";
import type { MachineDocker } from "../runtime/docker.ts";
import type { ApiKeys } from "../secrets/api-keys.ts";
import { withEnvironmentKeys } from "../secrets/api-keys.ts";
import type { ActivityHub } from "../streams/activity-hub.ts";
import type { RunBus } from "../streams/run-bus.ts";
import { AgentSessions } from "./agent-sessions.ts";
import type { ModelHelpersOptions } from "./model-helpers.ts";
import { ModelHelpers } from "./model-helpers.ts";
import type { ExecutionOptions } from "./options.ts";
import { EngineEnvironments } from "./preparation/engine-environments.ts";
import { loadLocalHistory } from "./preparation/load-history.ts";
import type { RunPreparationOptions } from "./preparation/run-preparation.ts";
import { RunPreparation } from "./preparation/run-preparation.ts";
import type { RunSkills } from "./preparation/run-skills.ts";
import type { ModelServices } from "./services.ts";

/**
 * Takes the controller as the sum of what the helpers, the preparation and the API keys need, so a
 * caller may pass less than the whole controller.
 */
type LocalModelsOptions = {
  controller: ModelHelpersOptions["controller"] &
    RunPreparationOptions["controller"] &
    Pick<Controller, "apiCredentials" | "prices">;
  docker: MachineDocker;
  skills: RunSkills;
  bus: RunBus;
  activity: ActivityHub;
  log: Log;
};

/** The models of this machine: where they come from, what runs get from them, and what small ones do beside the runs. */
export class LocalModels {
  readonly environments: EngineEnvironments;
  readonly sessions: AgentSessions;
  readonly providers: LocalProviders;
  readonly services: ModelServices;
  readonly helpers: ModelHelpers;
  /**
   * The stored keys, with those of the environment added when the options name one. Providers,
   * paid runs and helpers share this one source.
   */
  readonly apiKeys: ApiKeys;
  /** Unlocks the key of a model that the person pays for. */
  readonly apiRun: (engineId: string) => Promise<ApiRun>;

  constructor(options: LocalModelsOptions, chosen: ExecutionOptions) {
    const { activity, bus, controller, docker, log } = options;
    const { capturePlaywrightDir, engineDir, env, ollamaBaseUrl } = chosen;
    const { dataDir } = controller.database;
    this.environments = new EngineEnvironments({
      env,
      docker,
      engineDir,
      dataDir,
      capturePlaywrightDir,
      // A function because the providers do not exist yet at this point. It may be called only
      // after the constructor has set them.
      searcher: () => this.providers.registry.agentOnSubscription(),
      log,
    });
    this.sessions = new AgentSessions({ dataDir, env });
    const apiKeys = chosen.apiKeyEnv
      ? withEnvironmentKeys(controller.apiCredentials, chosen.apiKeyEnv)
      : controller.apiCredentials;
    this.apiKeys = apiKeys;
    this.providers = localProviders({
      stores: controller,
      dataDir,
      env,
      apiKeys,
      log,
      modules: chosen.providers,
      ollamaBaseUrl,
      pathKnown: chosen.pathKnown,
    });
    const { registry } = this.providers;
    const { prices, spend } = controller;
    // Asks the budget before anything touches a key. As the function is async, a refusal reaches
    // the caller as a rejected promise, and no key is unlocked for that run.
    this.apiRun = async (engineId) => {
      spend.assertCanStart(engineId);
      return prepareApiRun(engineId, {
        credentials: apiKeys,
        model: (provider, modelId) => prices.apiModel(provider, modelId),
        ownModel: (engineId) => registry.resolve(engineId),
        env: this.environments.source,
      });
    };
    // Comes after the environments, providers and `apiRun`, which `#services` reads from the
    // instance; moved further up, it would find them undefined.
    this.services = chosen.models ?? this.#services(options, chosen.homeAgentsDirs ?? []);
    this.helpers = new ModelHelpers({ controller, registry, apiKeys, env, ollamaBaseUrl, bus, activity, log });
  }

  /**
   * Builds one preparation that all later runs share, and wraps it with the gate and the history.
   */
  #services(
    { bus, controller, docker, log, skills }: LocalModelsOptions,
    homeAgentsDirs: readonly string[],
  ): ModelServices {
    const { apiRun, environments } = this;
    const { registry } = this.providers;
    const { attachments, database, runs } = controller;
    const preparation = new RunPreparation({
      controller,
      registry,
      bus,
      docker: docker.run,
      apiRun,
      homeAgentsDirs,
      skills,
      engineEnvironment: (start) => environments.compose(start),
      log,
    });
    return {
      // Without an engine id the registry is not asked, and the person is told that no model is
      // chosen.
      gate: async (engineId) => (engineId ? registry.gate(engineId) : { ok: false, message: NO_MODEL_CHOSEN }),
      // Loads what came before this run, so its own prompt is not part of the history. No history
      // becomes an empty object, so callers need not check for null.
      priorRuns: async ({ id, threadId }) =>
        (await loadLocalHistory({ database, runs, bus, attachments, log }, { threadId, beforeRunId: id })) ?? {},
      prepare: (input, sandbox) => preparation.prepare(input, sandbox),
    };
  }

  /** Claude Code says only in a run which model an alias stands for. */
  rememberAlias(engineId: string, model: string): void {
    // Ids of other engines are ignored. From the rest, the prefix is cut: with the prefix followed
    // by "opus", the model is noted for "opus".
    if (engineId.startsWith(CLAUDE_CODE_PREFIX))
      this.providers.names.observeClaude(engineId.slice(CLAUDE_CODE_PREFIX.length), model);
  }
}
