import { type EngineFamily, runEngineFamily } from "#shared/engines/engine-id.ts";
import type { RunPayload } from "../run-payload.ts";
import { apiDriver } from "./api/api-driver.ts";
import type { Driver } from "./driver.ts";

const drivers: Partial<Record<EngineFamily, (payload: RunPayload) => Driver>> = { api: apiDriver };

/** Who leads the run. */
export function driverOf(payload: RunPayload): Driver {
  const make = drivers[runEngineFamily(payload.engineId)];
  if (!make) throw new Error("This model is not available in Tarnwick.");
  return make(payload);
}
