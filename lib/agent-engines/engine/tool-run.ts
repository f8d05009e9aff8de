import type { Log } from "#lib/log.ts";
import type { Environment } from "../account-environment.ts";
import type { RunPayload } from "../run-payload.ts";
import type { RelayedUsage } from "../usage-relay.ts";
import type { ControllerChannel } from "./controller-channel.ts";
import type { Place } from "./place.ts";
import type { RunningWork } from "./running-work.ts";

/** What the tools of a run are made of. */
export type ToolRun = {
  payload: RunPayload;
  place: Place;
  /** The engine's own environment. */
  environment: Environment;
  /** Null for a run that cannot reach the controller. */
  channel: ControllerChannel | null;
  work: RunningWork;
  /** Holds what must end with the run, before its process does. */
  ending: AsyncDisposableStack;
  /** Writes what a tool used of a model into the usage ledger. */
  record(usage: RelayedUsage): void;
  log: Log;
};
