import type { Log } from "#lib/log.ts";
import type { QuestionAsk } from "#shared/events/asks.ts";
import type { Environment } from "../account-environment.ts";
import type { RunPayload } from "../run-payload.ts";
import type { ControllerChannel } from "./controller-channel.ts";
import type { ForegroundWork } from "./foreground-work.ts";
import type { Place } from "./place.ts";
import type { ToolUse } from "./tool.ts";

/** What the tools of a run are made of. */
export type ToolRun = {
  payload: RunPayload;
  place: Place;
  /** The engine's own environment. */
  environment: Environment;
  /** Null for a run that cannot reach the controller. */
  channel: ControllerChannel | null;
  /** Asks the person, and gives the answer. The process may end meanwhile, and another one hands the answer on. */
  ask(question: Omit<QuestionAsk, "token">, use: ToolUse): Promise<string>;
  foreground: ForegroundWork;
  /** Holds what must end with the run. */
  ending: AsyncDisposableStack;
  log: Log;
};
