import type { TokenUsage } from "#shared/events/run-result.ts";
import type { SourceEnvironment } from "../account-environment.ts";
import { fieldsOf, textOf } from "../loose-json.ts";
import { inFolderOfItsOwn } from "../own-folder.ts";
import { oneShotWatchdog, type Watchdog, type WatchdogReason } from "../watchdog.ts";

export type OneShotTurn = {
  /** The agent's program. */
  binary: string;
  env?: SourceEnvironment;
  model: string;
  systemPrompt: string;
  input: string;
  /** What `resolveReasoning` gives. */
  reasoning?: object | undefined;
  /** Lets the model search the web, with the agent's own tool. Of Codex's models only gpt-5.5 has it for sure. */
  webSearch?: boolean;
  signal?: AbortSignal | undefined;
  /** The person waits for something else meanwhile. */
  inBackground?: boolean;
  limits: { silenceMs: number; maxWallMs: number };
  /** Names the caller's job in a word. */
  label: string;
  /** What to say when the turn was stopped. */
  stopMessage(reason: WatchdogReason): string;
};

export type OneShotAnswer = { text: string; usage: TokenUsage };

/** A turn that gave no answer, with what it used nevertheless. */
export class CliOneShotError extends Error {
  readonly usage: TokenUsage | undefined;
  constructor(message: string, usage: TokenUsage | undefined) {
    super(message);
    this.usage = usage;
  }
}

/** Has the turn in a folder of its own, and watches over it. */
export async function haveTurn(
  turn: OneShotTurn,
  agent: string,
  answer: (folder: string, watchdog: Watchdog) => Promise<OneShotAnswer>,
): Promise<OneShotAnswer> {
  const watchdog = oneShotWatchdog(turn);
  try {
    if (watchdog.signal.aborted) throw new Error(`${turn.label} turn was cancelled before it started`);
    return await inFolderOfItsOwn(`${agent}-${turn.label}`, (folder) => answer(folder, watchdog));
  } finally {
    watchdog.stop();
  }
}

/** The effort that the caller asks of this agent. */
export function effortFor(
  agent: "codex" | "claude-code",
  { reasoning }: Pick<OneShotTurn, "reasoning">,
): string | undefined {
  const { providerOptions } = fieldsOf(reasoning);
  return textOf(fieldsOf(fieldsOf(providerOptions)[agent])["effort"]);
}
