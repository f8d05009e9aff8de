import type { RelayedUsage } from "#lib/agent-engines/usage-relay.ts";
import type { Log } from "#lib/log.ts";
import type { AskPerson } from "#lib/mcp/servers/thread-server.ts";
import type { TokenUsage } from "#shared/events/run-result.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { Environment } from "../account-environment.ts";
import type { ContextMessage, RunPayload } from "../run-payload.ts";
import type { StartedAgent } from "./agents/start-agent.ts";
import type { PromptImage } from "./prompt-image.ts";
import type { Steering } from "./steering.ts";
import type { EngineTool } from "./tool.ts";
import type { LongResults } from "./tools/long-results.ts";
import type { TurnStart } from "./turn-start.ts";

/** One turn of an agent or model: the run's own, or a worker's. */
export type Turn = TurnStart & {
  engineId: string;
  /** The same for turns whose prompts begin the same. */
  promptCacheKey: string | undefined;
  /** What was said before, oldest first. */
  history: ContextMessage[];
  /** With its small texts, and where its other files lie. */
  prompt: { text: string; images: PromptImage[] };
  /** Questions are one of them, where they can be answered. */
  tools: EngineTool[];
  /** For tools that need the person's word; null where nobody can be asked. */
  askPerson: AskPerson | null;
  /** Fits what tools give to what a model gets. */
  results: Pick<LongResults, "fit" | "shorten">;
  steering: Steering;
  emit(event: TarnEvent): void;
  /** Called at every sign of life that the agent or model gives, also when there is nothing to tell. */
  heard?(): void;
  /** The ids of the run's tool calls, as far as the engine itself has to keep them apart. */
  callIds: Pick<Set<string>, "has" | "add">;
  log: Log;
  /** Writes what the turn used into the usage ledger. */
  record(usage: RelayedUsage): void;
  /** Keeps the conversation so far for the process that goes on after a pause. An agent keeps its own instead. */
  remember(messages: unknown[]): void;
};

/** What a driver is made of. */
export type DriverOptions = {
  payload: RunPayload;
  environment: Environment;
  log: Log;
  /** For the driver that leads the run itself. */
  started?: StartedAgent;
};

/** Why a turn is stopped. A paused one goes on in another process, which needs what its agent stored. */
export type StopReason = "cancelled" | "paused";

/** How a turn ended. It is the last thing that is written of a run. */
export type TurnEnd = Extract<TarnEvent, { kind: "done" | "error" }>;

/** Something that the engine itself wants to know of the model. */
export type HelperQuestion = { instructions: string; prompt: string };
export type HelperAnswer = { text: string; tokens: TokenUsage };

/** An agent or a model that a run works with. */
export interface Driver {
  /**
   * Leads a turn to its end. Once the signal aborts, with a `StopReason`, it ends all that it started and settles;
   * nobody looks at what it gives then. What it throws ends the run as an error with that message.
   */
  lead(turn: Turn, signal: AbortSignal): Promise<TurnEnd>;
  /** Hears of the turn that it leads what is known only at its end, since that is about to be stopped. */
  windUp?(): Promise<void>;
  /** Answers in one go, without tools. */
  answer(question: HelperQuestion, signal: AbortSignal): Promise<HelperAnswer>;
}
