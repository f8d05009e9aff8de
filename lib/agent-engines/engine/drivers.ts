import { type EngineFamily, runEngineFamily } from "#shared/engines/engine-id.ts";
import type { Environment } from "../account-environment.ts";
import type { Driver, DriverOptions } from "./driver.ts";

type DriverClass = new (options: DriverOptions) => Driver;

/** Each is loaded by itself: an agent's run needs none of the model clients, and starts sooner without them. */
const drivers: Partial<Record<EngineFamily, () => Promise<DriverClass>>> = {
  codex: async () => (await import("./codex/codex-driver.ts")).CodexDriver,
  "claude-code": async () => (await import("./claude-code/claude-code-driver.ts")).ClaudeCodeDriver,
  api: async () => (await import("./api/api-driver.ts")).ApiDriver,
};

/** Loads who may lead a run in this environment: what speaks to models, or the agents whose programs it names. */
export async function loadDrivers(environment: Environment): Promise<void> {
  const { TARN_RUN_FAMILY: family, TARN_CODEX_BIN: codex, TARN_CLAUDE_CODE_BIN: claude } = environment;
  // An agent that is named there as well only searches or advises.
  if (family === "api") return void (await drivers.api!());
  if (codex) await drivers.codex!();
  if (claude) await drivers["claude-code"]!();
}

/** Who leads the run. */
export async function driverOf(options: DriverOptions): Promise<Driver> {
  const load = drivers[runEngineFamily(options.payload.engineId)];
  if (!load) throw new Error("This model is not available in Tarnwick.");
  return new (await load())(options);
}
