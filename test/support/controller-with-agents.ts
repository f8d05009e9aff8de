import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { APPLICATION_CONTROLLER, startController } from "./controller.ts";
import type { ModelStep } from "./model-server.ts";
import { modelServer } from "./model-server.ts";
import { realAgents } from "./real-agents.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** The application's controller with both agents signed in, a model that answers from the script, and a project. */
export async function controllerWithAgents(script: ModelStep[]) {
  const server = await modelServer(script);
  const agents = await realAgents(server.url);
  const dataDir = join(await temporaryFolder(), "controller");
  const folder = join(dataDir, "../shop");
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, "shoes.txt"), "leather\n");
  const env = {
    HOME: agents.home,
    TARN_CODEX_BIN: agents.codex,
    TARN_CLAUDE_CODE_BIN: agents.claude,
    TARN_OLLAMA_BASE_URL: `${server.url}/v1`,
  };
  const start = async () => {
    const controller = await startController(dataDir, env, APPLICATION_CONTROLLER);
    onTestFinished(() => controller.kill());
    return controller;
  };
  const controller = await start();
  const { id: projectId } = await controller.request<{ id: string }>("grantFolder", { path: folder });
  return { server, dataDir, folder, controller, projectId, start };
}
