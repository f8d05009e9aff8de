import { join } from "node:path";
import { ensureEngineScratchDir } from "#lib/agent-engines/engine-folders.ts";
import { buildEngineEnvironment } from "#lib/agent-engines/environment.ts";
import type { Log } from "#lib/log.ts";
import { runEngineFamily } from "#shared/engines/engine-id.ts";
import type { CoordinatorOptions, ReadyModel } from "../coordinator/services.ts";

/** What a provider tells of this machine for the runs on its models. */
type ProviderRuntime = ReadyModel["runtime"] & {
  /** The program of an agent. */
  binary?: string;
  /** The API key that the agent may run on. */
  apiKeyEnv?: Record<string, string>;
  /** Describes the models of the local Ollama server. */
  localAiFile?: string;
};

type EngineEnvironmentsOptions = {
  env: NodeJS.ProcessEnv;
  docker: { readonly binary: string | null };
  engineDir: string;
  dataDir: string;
  capturePlaywrightDir: string | null;
  /** The agent that searches the web for models which can't do so by themselves. */
  searcher(): ReadyModel | null;
  log: Log;
};

/** Composes the environments of engine processes, which get nothing of this one's but what they need. */
export class EngineEnvironments {
  readonly #options: EngineEnvironmentsOptions;
  #scratchDir: string | null | undefined;

  constructor(options: EngineEnvironmentsOptions) {
    this.#options = options;
  }

  /** The person's own environment. */
  get source(): NodeJS.ProcessEnv {
    return this.#options.env;
  }

  /** The whole environment of a run's engine, for the model that leads it and those that may work for it. */
  compose({
    engineId,
    dockerHost,
    gate,
    workers = [],
  }: Parameters<CoordinatorOptions["engineEnvironment"]>[0]): Record<string, string> {
    const { env, docker, engineDir, dataDir, capturePlaywrightDir, searcher } = this.#options;
    const models = [gate, ...workers, runEngineFamily(engineId) === "api" ? searcher() : null];
    const runtimeOf = (provider: string): ProviderRuntime =>
      models.find((model) => model?.provider === provider)?.runtime ?? {};
    const codex = runtimeOf("codex");
    const claude = runtimeOf("claude");
    return buildEngineEnvironment({
      engineId,
      source: env,
      dockerBinary: docker.binary,
      dockerHost,
      engineDir,
      codexBinary: codex.binary ?? null,
      claudeBinary: claude.binary ?? null,
      providerKeyEnv: { codex: codex.apiKeyEnv, claude: claude.apiKeyEnv },
      localAiFile: runtimeOf("ollama").localAiFile ?? null,
      capturePlaywrightDir,
      claudeSessionsDir: join(dataDir, "claude-sessions"),
      codexSessionsDir: join(dataDir, "codex-sessions"),
      engineScratchDir: this.#ensureScratchDir(),
    });
  }

  /** Tried once: without the folder engines use the system's temporary one. */
  #ensureScratchDir(): string | null {
    if (this.#scratchDir !== undefined) return this.#scratchDir;
    const { dataDir, log } = this.#options;
    try {
      this.#scratchDir = ensureEngineScratchDir(dataDir);
    } catch (error) {
      log("The engine keeps its scratch in the temp directory: the data directory's could not be made.", error);
      this.#scratchDir = null;
    }
    return this.#scratchDir;
  }
}
