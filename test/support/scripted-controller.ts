// The application's controller, but for the models: its engines do what their prompts say. While there is a file "hold"
// in its data directory, no model answers whether it is ready.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { parentChannel } from "#platform/child.ts";
import { defaultExecutionOptions } from "../../src/controller/execution/options.ts";
import type { ModelServices } from "../../src/controller/execution/services.ts";
import { startExecution } from "../../src/controller/execution/start.ts";
import { runController } from "../../src/controller/process/controller-process.ts";
import { startersDirOf } from "../../src/controller/templates/starter-repositories.ts";
import { APPLICATION_CONTROLLER } from "./controller.ts";
import { scriptedModels } from "./run-side.ts";

const dataDir = process.argv[2]!;
const models: ModelServices = {
  ...scriptedModels,
  async gate(engineId) {
    while (existsSync(join(dataDir, "hold"))) await wait(10);
    return scriptedModels.gate(engineId);
  },
};
// Tests ask nothing of the network, and these nothing of Docker.
const { fetchPriceCatalog: _, ...defaults } = defaultExecutionOptions(APPLICATION_CONTROLLER);
const options = { ...defaults, repoRoot: null, dockerBinary: null, models };
void runController(parentChannel()!, dataDir, {
  startersDir: startersDirOf(APPLICATION_CONTROLLER),
  startExecution: (controller) => startExecution(controller, options),
});
