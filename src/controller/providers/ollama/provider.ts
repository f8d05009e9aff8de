/*
 * Checks whether Ollama answers, what it serves and which of its models can be used, and can start
 * the application on macOS. A check asks for the version first. Without one it looks for an
 * installation, otherwise it gathers models and contexts, builds the rows and reports either a
 * ready state or the reason why no model fits. Only a ready result writes the file that tells
 * engines the address. Options and the interface are fixed at construction, and no result is kept
 * between checks.
 */
import { execFile } from "node:child_process";
import { access } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { SYSTEM_FOLDERS } from "#lib/agent-engines/environment.ts";
import { OLLAMA_BASE_URL } from "#lib/ai-models/ollama-address.ts";
import { replaceFile } from "../../base/replace-file.ts";
import { localModels } from "../local-models.ts";
import type { ProviderCheck, ProviderModel, ProviderModule } from "../provider-module.ts";
import { effectiveContext, ollamaModelOption } from "./model-option.ts";
import { OllamaInterface } from "./native-interface.ts";
import { serverContextLength } from "./server-context.ts";

const START_TIMEOUT_MS = 10_000;
const FIRST_ORDER = 300;
/**
 * Serves both as the example in the message and as the command of the status, so the two stay the
 * same.
 */
const PULL = "ollama pull <model>";

type OllamaProviderOptions = {
  /** Written for the engines: it tells where Ollama answers. */
  localAiFile: string;
  env: Readonly<Record<string, string | undefined>>;
  baseUrl?: string;
  platform?: NodeJS.Platform;
  /** Where Ollama is when it is installed. */
  places?: readonly string[];
};

/** The models that Ollama serves on this machine. */
export class OllamaProvider implements ProviderModule {
  readonly id = "ollama";
  readonly #options: Required<OllamaProviderOptions>;
  readonly #interface: OllamaInterface;

  constructor(options: OllamaProviderOptions) {
    const { env, baseUrl = OLLAMA_BASE_URL, platform = process.platform } = options;
    const places = options.places ?? [
      "/Applications/Ollama.app",
      join(env["HOME"] || homedir(), "Applications/Ollama.app"),
      "/usr/local/bin/ollama",
      "/opt/homebrew/bin/ollama",
    ];
    // The defaults come after the spread, so an option passed as undefined cannot overwrite them.
    this.#options = { ...options, baseUrl, platform, places };
    this.#interface = new OllamaInterface(baseUrl);
  }

  async check(): Promise<ProviderCheck> {
    const version = await this.#interface.version();
    if (version === null) return this.#notRunning();
    const { env, platform } = this.#options;
    const { port } = this.#interface;
    // The three readings do not depend on each other and run together. If one of them rejects, the
    // whole check rejects.
    const [models, loaded, ofServer] = await Promise.all([
      this.#interface.models(),
      this.#interface.loadedContexts(),
      serverContextLength({ version, port, env, platform }),
    ]);
    // A model that is not loaded gives undefined and one without a stated window gives null. Both
    // become null here, so effectiveContext moves on to the server's value. Orders start at 300
    // and follow Ollama's list.
    const options = models.map((model, index) =>
      ollamaModelOption(model, FIRST_ORDER + index, effectiveContext(model, loaded.get(model.name) ?? null, ofServer)),
    );
    const usable = options.filter(({ availability }) => availability.state === "ready");
    // This returns before the file is written, so a check without usable models leaves an earlier
    // file as it was.
    if (usable.length === 0) return noUsableModels(version, options);
    return {
      status: {
        provider: this.id,
        state: "ready",
        version,
        message: `Ollama ${version} is running with ${usable.length} ${usable.length === 1 ? "model" : "models"} Tarn can use.`,
        recovery: [],
        models: options,
      },
      runtime: { localAiFile: await this.#writeLocalAiFile(), localModels: localModels(usable) },
    };
  }

  async #notRunning(): Promise<ProviderCheck> {
    // A place that does not exist rejects, which is the normal case for most of them. allSettled
    // keeps those rejections as results, and one accessible place is enough to count as installed.
    const found = await Promise.allSettled(this.#options.places.map((place) => access(place)));
    const status = found.some((place) => place.status === "fulfilled")
      ? ({
          state: "not-running",
          message: "Ollama is installed but not running. Start Ollama, then check again.",
          recovery: ["start", "check"],
        } as const)
      : ({
          state: "not-installed",
          message: "Ollama was not found. Install Ollama to run models on this Mac, then check again.",
          recovery: ["install", "check"],
        } as const);
    // The recovery lists are readonly through "as const", so they are copied into a plain array.
    return { status: { provider: this.id, ...status, recovery: [...status.recovery], models: [] }, runtime: {} };
  }

  /** Starts the Ollama application. */
  async start(): Promise<void> {
    if (this.#options.platform !== "darwin") throw new Error("Start Ollama, then check again.");
    // The command gets only PATH and HOME, not the rest of the environment.
    const env = { PATH: SYSTEM_FOLDERS.join(":"), HOME: this.#options.env["HOME"] || homedir() };
    // This resolves when the open command ends, which does not show that the server answers yet.
    // Only another check tells that.
    await promisify(execFile)("open", ["-a", "Ollama"], { timeout: START_TIMEOUT_MS, env });
  }

  /** Engines read from this file where Ollama answers. */
  async #writeLocalAiFile(): Promise<string> {
    const { localAiFile, baseUrl } = this.#options;
    // The address is written as it was configured, for example with its /v1/ path, and not in the
    // form that the native interface uses.
    await replaceFile(localAiFile, `${JSON.stringify({ baseUrl }, null, 2)}\n`);
    return localAiFile;
  }
}

function noUsableModels(version: string, models: ProviderModel[]): ProviderCheck {
  const none = { provider: "ollama", state: "no-models", version, models } as const;
  // One model that lacks only context is enough for the context advice. With one model without
  // tools and another with 8K, raising the context makes the second usable, so nothing needs to be
  // pulled.
  const needContext = models.some(
    ({ availability }) => availability.state === "unavailable" && availability.recovery === "context",
  );
  if (needContext)
    return {
      status: {
        ...none,
        message:
          "None of your Ollama models can run Tarn yet: each needs tool calling and at least 32K context. Raise Ollama's context length (OLLAMA_CONTEXT_LENGTH=32768), then check again.",
        recovery: ["context", "check"],
      },
      runtime: {},
    };
  // An empty list also ends up here, since some() is false for it, and gets its own message.
  const message =
    models.length === 0
      ? `Ollama has no models yet. Pull one that supports tools, for example with \`${PULL}\`, then check again.`
      : "None of your Ollama models can call tools, which Tarn needs. Pull one that supports tools, then check again.";
  return { status: { ...none, message, recovery: ["pull", "check"], command: PULL }, runtime: {} };
}
