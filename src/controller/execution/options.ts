import { existsSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import type { OsNotification } from "#ipc/host-messages.ts";
import { WINDOW_ORIGIN } from "#ipc/window-origin.ts";
import { resolveCapturePlaywrightDir } from "#lib/agent-engines/engine-folders.ts";
import { agentFileDirs } from "#lib/agent-runs/agent-files.ts";
import type { Log } from "#lib/log.ts";
import type { BridgeAsset } from "#sandbox/previews/bridge-tag.ts";
import type { ProviderId } from "#shared/engines/engine-id.ts";
import { logToStandardError } from "../base/log.ts";
import type { FetchCatalog } from "../pricing/catalog.ts";
import { fetchModelsDevCatalog } from "../pricing/catalog.ts";
import type { ProviderModule } from "../providers/provider-module.ts";
import { loadPreviewBridge } from "../runtime/previews/bridge-asset.ts";
import { findCaddyBinary } from "../runtime/previews/machine-previews.ts";
import type { CoordinatorOptions } from "./coordinator/services.ts";
import { homeSkillsDir } from "./preparation/run-skills.ts";
import type { ModelServices } from "./services.ts";

export type ExecutionOptions = Pick<CoordinatorOptions, "quitDrainMs" | "terminalRetryMs"> & {
  log?: Log;
  /** Shows a notification of the operating system. Without it the person finds alerts in the inbox. */
  showNotification?: (notification: OsNotification) => void;
  /** The person's environment, out of which engines and other programs get theirs. */
  env: NodeJS.ProcessEnv;
  /** Settles when its search path has the folders of the person's shell. Until then no model is looked for. */
  pathKnown?: Promise<void>;
  /** The folder of the engine's program. */
  engineDir: string;
  /** The source checkout, in development. */
  repoRoot: string | null;
  /** The folders of the agents that the person defined for all projects. */
  homeAgentsDirs?: readonly string[];
  /** Holds the skills that the person keeps for all agents. */
  homeSkillsDir?: string;
  /** Holds the package that drives the capture browser. */
  capturePlaywrightDir: string | null;
  /** Docker's program, null for a machine without. By default it is looked for. */
  dockerBinary?: string | null;
  /** Where images for sandboxes are published. Without it they are built here. */
  imageRepository?: string | undefined;
  /** Caddy's program, which serves previews; null for a machine without. By default it is looked for. */
  caddyBinary?: string | null;
  /** What the window needs in previewed pages. Without it they show there, and nothing more. */
  previewBridge?: BridgeAsset | null;
  /** False builds no images ahead of the threads that will start from them. */
  warmSandboxTiers?: boolean;
  /** False starts services and apps with every run, not when somebody asks for them. */
  environmentOnDemand?: boolean;
  /** How long a sandbox that nobody uses stays awake, and how often that is looked at; 0 for never. */
  idleSleepMs?: number;
  idleSweepMs?: number;
  /** Take the place of this machine's models. */
  models?: ModelServices;
  /** Take the place of single providers. */
  providers?: Partial<Record<ProviderId, ProviderModule>>;
  ollamaBaseUrl?: string;
  /** Takes the place of GitHub's interface. No setting of a person or a project may: it gets their token. */
  githubUrl?: string;
  /** Its API keys stand in for those that the person did not save. */
  apiKeyEnv?: NodeJS.ProcessEnv;
  /** Downloads the public model catalog. Without it the stored one stays as it is. */
  fetchPriceCatalog?: FetchCatalog;
};

/** The options of the application's own controller: those of an installed build, or of a source checkout. */
export function defaultExecutionOptions(
  controllerFile: string,
  env: NodeJS.ProcessEnv = process.env,
  resourcesDir: string | null = null,
): ExecutionOptions {
  const log = logToStandardError;
  const ollamaBaseUrl = env["TARN_OLLAMA_BASE_URL"];
  const imageRepository = env["TARN_LOCAL_IMAGE_REPOSITORY"];
  const windowOrigin = env[WINDOW_ORIGIN];
  // The controller's program lies as deep when it is built as its source does.
  const root = resolve(dirname(controllerFile), "../..");
  const ofPerson = {
    homeAgentsDirs: agentFileDirs(env["HOME"]),
    homeSkillsDir: homeSkillsDir(env["HOME"]),
    ...(ollamaBaseUrl && { ollamaBaseUrl }),
    ...(imageRepository && { imageRepository }),
    ...(windowOrigin && { previewBridge: loadPreviewBridge(join(root, "dist/preview-bridge"), windowOrigin, log) }),
    ...(env["TARN_LOCAL_KEYS_FROM_ENVIRONMENT"] === "1" && { apiKeyEnv: env }),
  };
  if (resourcesDir !== null)
    return {
      log,
      env,
      ...ofPerson,
      fetchPriceCatalog: fetchModelsDevCatalog,
      engineDir: join(resourcesDir, "node-engine"),
      repoRoot: null,
      caddyBinary: findCaddyBinary(env, resourcesDir),
      capturePlaywrightDir: resolveCapturePlaywrightDir(join(resourcesDir, "pw")),
    };
  const repoRoot = ["lib", "src/controller"].every((folder) => existsSync(join(root, folder))) ? root : null;
  return {
    log,
    env,
    ...ofPerson,
    fetchPriceCatalog: fetchModelsDevCatalog,
    engineDir: env["TARN_LOCAL_ENGINE_DIR"] || join(root, "dist/node-engine"),
    repoRoot,
    capturePlaywrightDir: resolveCapturePlaywrightDir(repoRoot),
    ...idleSleepOf(env),
  };
}

/** Lets sandboxes fall asleep sooner, to try what happens then. */
function idleSleepOf(env: NodeJS.ProcessEnv): Pick<ExecutionOptions, "idleSleepMs" | "idleSweepMs"> {
  const seconds = Number(env["TARN_LOCAL_IDLE_SLEEP_SECONDS"]);
  if (!Number.isFinite(seconds) || seconds <= 0) return {};
  const idleSleepMs = Math.round(seconds * 1_000);
  return { idleSleepMs, idleSweepMs: Math.min(60_000, Math.max(5_000, Math.round(idleSleepMs / 4))) };
}
