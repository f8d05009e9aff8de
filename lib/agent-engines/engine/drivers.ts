import type { Log } from "#lib/log.ts";
import { type EngineFamily, runEngineFamily } from "#shared/engines/engine-id.ts";
import type { Environment } from "../account-environment.ts";
import type { RunPayload } from "../run-payload.ts";
import { ApiDriver } from "./api/api-driver.ts";
import type { Driver } from "./driver.ts";

type DriverClass = new (payload: RunPayload, environment: Environment, log: Log) => Driver;

const drivers: Partial<Record<EngineFamily, DriverClass>> = { api: ApiDriver };

/** Who leads the run. */
export function driverOf(payload: RunPayload, environment: Environment, log: Log): Driver {
  const Driver = drivers[runEngineFamily(payload.engineId)];
  if (!Driver) throw new Error("This model is not available in Tarnwick.");
  return new Driver(payload, environment, log);
}
