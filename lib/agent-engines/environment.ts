import { dirname } from "node:path";
import { runEngineFamily } from "#shared/engines/engine-id.ts";
import { marlowModelId } from "#shared/engines/marlow-model.ts";
import { LOCAL_MODEL_ENGINE_PREFIX } from "#shared/engines/public-engine-id.ts";
import {
  type Environment,
  providerAccountEnvironment,
  type SourceEnvironment,
  setVariables,
} from "./account-environment.ts";
import { searchFolders } from "./host-binaries.ts";

/** With it the desktop shell's executable runs a script. */
export const RUN_AS_SCRIPT = "ELECTRON_RUN_AS_NODE";
/** With it that executable takes archives in the person's projects for the files that they are, not for folders. */
export const ARCHIVES_AS_FILES = "ELECTRON_NO_ASAR";

export const SYSTEM_FOLDERS = ["/opt/homebrew/bin", "/usr/local/bin", "/usr/bin", "/bin", "/usr/sbin", "/sbin"];

export type EngineEnvironmentInput = {
  engineId: string;
  /** The person's own environment. */
  source: SourceEnvironment;
  dockerBinary: string | null;
  /** The Docker endpoint of a run that works in a container. */
  dockerHost?: string | undefined;
  engineDir: string;
  /** The agents that are ready, whether they lead the run or may work in it. */
  codexBinary: string | null;
  claudeBinary: string | null;
  /** The API keys that the person allowed these agents to run on. */
  providerKeyEnv?: { codex?: Environment | undefined; claude?: Environment | undefined };
  /** Describes the models of the local Ollama server. */
  localAiFile: string | null;
  /** Holds the package that drives the capture browser. */
  capturePlaywrightDir: string | null;
  playwrightBrowsersPath?: string | undefined;
  /** Known to every run, whose commands must not see what agents of other runs keep there. */
  claudeSessionsDir: string;
  codexSessionsDir: string;
  engineScratchDir: string | null;
};

/** The whole environment of a run's engine process. Fails with the reason when the engine cannot run here. */
export function buildEngineEnvironment(input: EngineEnvironmentInput): Environment {
  assertCanRun(input);
  const { source, codexBinary, claudeBinary, providerKeyEnv = {} } = input;
  const family = runEngineFamily(input.engineId);
  const agents = [
    { family: "codex", binary: codexBinary, keys: providerKeyEnv.codex },
    { family: "claude-code", binary: claudeBinary, keys: providerKeyEnv.claude },
  ] as const;
  const lead = agents.filter((agent) => agent.binary && agent.family === family);
  const workers = agents.filter((agent) => agent.binary && agent.family !== family);
  // The lead's account wins. A run on an API model never gets an agent's key.
  const accounts = [...workers, ...lead].map((agent) =>
    providerAccountEnvironment(agent.family, source, family === "api" ? {} : agent.keys),
  );
  const programs = [input.dockerBinary, ...[...lead, ...workers].map(({ binary }) => binary)];
  const folders = programs.flatMap((program) => (program ? [dirname(program)] : []));
  const ofPerson = searchFolders(source["PATH"]);
  // In the person's folder commands find what their terminals find. For a container, Docker has to be the named one.
  const path = input.dockerHost === undefined ? [...ofPerson, ...folders] : [...folders, ...ofPerson];

  return Object.assign(
    { [RUN_AS_SCRIPT]: "1", [ARCHIVES_AS_FILES]: "1" },
    providerAccountEnvironment("api", source),
    ...accounts,
    {
      PATH: [...new Set([...path, ...SYSTEM_FOLDERS])].join(":"),
      TARN_NODE_ENGINE_MCP_DIR: input.engineDir,
      TARN_RUN_FAMILY: family,
    },
    setVariables({
      DOCKER_CONFIG: source["DOCKER_CONFIG"],
      DOCKER_HOST: input.dockerHost ?? source["DOCKER_HOST"],
      PLAYWRIGHT_BROWSERS_PATH: input.playwrightBrowsersPath ?? source["PLAYWRIGHT_BROWSERS_PATH"],
      TARN_CAPTURE_PW_DIR: input.capturePlaywrightDir,
      TARN_CODEX_BIN: codexBinary,
      TARN_CODEX_SESSIONS_DIR: input.codexSessionsDir,
      TARN_CLAUDE_CODE_BIN: claudeBinary,
      TARN_CLAUDE_SESSIONS_DIR: input.claudeSessionsDir,
      TARN_DESKTOP_LOCAL_AI_FILE: input.localAiFile,
      TARN_ENGINE_SCRATCH_DIR: input.engineScratchDir,
    }),
  );
}

function assertCanRun({ engineId, codexBinary, claudeBinary, localAiFile }: EngineEnvironmentInput): void {
  const family = runEngineFamily(engineId);
  if (family === "codex" && !codexBinary) throw new Error("Codex is not ready on this Mac.");
  if (family === "claude-code" && !claudeBinary) throw new Error("Claude Code is not ready on this Mac.");
  if (engineId.startsWith(LOCAL_MODEL_ENGINE_PREFIX) && marlowModelId(engineId) === null && !localAiFile)
    throw new Error("Local AI is not set up on this Mac.");
  if (family === "mock") throw new Error("Mock engines do not run in Tarnwick.");
}
