import type { Environment } from "../../account-environment.ts";
import type { RunPayload } from "../../run-payload.ts";
import type { TurnStart } from "../turn-start.ts";

/** With what an agent's program is started for a turn. */
export type ProgramStart = {
  binary: string;
  /** The engine's own. */
  environment: Environment;
  payload: RunPayload;
  turn: TurnStart;
  /** Ends the program when it aborts, with a `StopReason`. */
  signal: AbortSignal;
};
