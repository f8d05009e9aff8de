import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { APPLICATION_CONTROLLER, startController } from "./controller.ts";
import type { ModelRequest, ModelScript, ModelStep } from "./model-server.ts";
import { modelServer } from "./model-server.ts";
import { realAgents } from "./real-agents.ts";
import { temporaryFolder } from "./temporary-folder.ts";

type AgentsOptions = {
  modelUrls?: string[];
  facts?: Record<string, unknown>;
  /** What small models answer that classify prompts and answers. */
  asides?: () => ModelStep;
  /** For the controller, and for the programs of the agents. */
  variables?: Record<string, string>;
};

/** The application's controller with both agents signed in, a model that answers from the script, and a project. */
export async function controllerWithAgents(
  script: ModelScript,
  { modelUrls = [], facts, asides = () => ({ text: "{}" }), variables = {} }: AgentsOptions = {},
) {
  const steps = Array.isArray(script) ? [...script] : script;
  const scripted = await modelServer((request) => {
    if (isAside(request)) return asides();
    return Array.isArray(steps) ? steps.shift() : steps(request);
  }, facts);
  const server = {
    ...scripted,
    get prompts() {
      return scripted.prompts.filter((request) => !isAside(request));
    },
  };
  const agents = await realAgents(server.url, { variables });
  const dataDir = join(await temporaryFolder(), "controller");
  const folder = join(dataDir, "../shop");
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, "shoes.txt"), "leather\n");
  const env = {
    ...variables,
    HOME: agents.home,
    TARN_CODEX_BIN: agents.codex,
    TARN_CLAUDE_CODE_BIN: agents.claude,
    TARN_OLLAMA_BASE_URL: `${server.url}/v1`,
    // The providers whose API the scripted model takes the place of.
    ...Object.fromEntries(modelUrls.map((provider) => [`TARN_${provider}_BASE_URL`, `${server.url}/v1`])),
  };
  const start = async (directory = dataDir) => {
    const controller = await startController(directory, env, APPLICATION_CONTROLLER);
    onTestFinished(() => controller.kill());
    return controller;
  };
  const controller = await start();
  const { id: projectId } = await controller.request<{ id: string }>("grantFolder", { path: folder });
  return { server, dataDir, folder, home: agents.home, controller, projectId, start };
}

/** The words of the two questions with which small models classify prompts and answers beside the work. */
const ASIDES = ["The outcome decides, not the work on the way", "decide whether the person who asked has to be"];

export function isAside({ body }: ModelRequest): boolean {
  const text = JSON.stringify(body ?? null);
  return ASIDES.some((words) => text.includes(words));
}

/** Whether the model is asked for a summary of what a thread's next runs are not told word for word. */
export function isSummary({ body }: ModelRequest): boolean {
  return /--- (conversation slice|current summary) ---/.test(JSON.stringify(body ?? null));
}
