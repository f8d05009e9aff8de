import { type EngineFamily, runEngineFamily } from "#shared/engines/engine-id.ts";
import type { Environment } from "../account-environment.ts";
import type { RunPayload } from "../run-payload.ts";
import { apiDriver } from "./api/api-driver.ts";
import type { Driver } from "./driver.ts";

const drivers: Partial<Record<EngineFamily, (payload: RunPayload, environment: Environment) => Driver>> = {
  api: apiDriver,
};

/** Who leads the run. */
export function driverOf(payload: RunPayload, environment: Environment): Driver {
  const make = drivers[runEngineFamily(payload.engineId)];
  if (!make) throw new Error("This model is not available in Tarnwick.");
  return make(payload, environment);
}
