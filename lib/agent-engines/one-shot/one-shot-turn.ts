import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TokenUsage } from "#shared/events/run-result.ts";
import type { SourceEnvironment } from "../account-environment.ts";
import { fieldsOf, textOf } from "../loose-json.ts";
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
  signal?: AbortSignal | undefined;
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

/** Gives the turn a folder of its own and watches over it. Both are gone when it ends. */
export async function inFolderOfItsOwn(
  turn: OneShotTurn,
  agent: string,
  answer: (folder: string, watchdog: Watchdog) => Promise<OneShotAnswer>,
): Promise<OneShotAnswer> {
  const watchdog = oneShotWatchdog(turn);
  if (watchdog.signal.aborted) {
    watchdog.stop();
    throw new Error(`${turn.label} turn was cancelled before it started`);
  }
  try {
    const folder = await mkdtemp(join(tmpdir(), `tarn-${agent}-${turn.label}-`));
    try {
      return await answer(folder, watchdog);
    } finally {
      // The agent may have left a file that cannot be removed; its answer counts all the same.
      await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
    }
  } finally {
    watchdog.stop();
  }
}

/** The effort that the caller asks of this agent. */
export function effortFor(agent: "codex" | "claude-code", { reasoning }: OneShotTurn): string | undefined {
  const { providerOptions } = fieldsOf(reasoning);
  return textOf(fieldsOf(fieldsOf(providerOptions)[agent])["effort"]);
}
