import { runEngineFamily } from "#shared/engines/engine-id.ts";
import type { Environment } from "../../account-environment.ts";
import type { RunPayload } from "../../run-payload.ts";
import { ClaudeCodeProgram } from "../claude-code/claude-code-program.ts";
import { CodexProgram } from "../codex/codex-program.ts";
import { turnStart } from "../turn-start.ts";

/** The program that was started for the run's own turn, if an agent leads it. */
export type StartedAgent = { codex?: Promise<CodexProgram>; "claude-code"?: Promise<ClaudeCodeProgram> };

/**
 * Starts the agent that leads the run, and settles when that is on its way. The agent takes longer than everything else
 * until its first word, so nothing is loaded before that the start does without.
 */
export async function startAgent(
  payload: RunPayload,
  environment: Environment,
  signal: AbortSignal,
): Promise<StartedAgent> {
  const start = { environment, payload, turn: turnStart(payload), signal };
  const family = runEngineFamily(payload.engineId);
  const { TARN_CODEX_BIN: codex, TARN_CLAUDE_CODE_BIN: claude } = environment;
  const started: StartedAgent = {
    ...(family === "codex" && codex && { codex: CodexProgram.start({ ...start, binary: codex }) }),
    ...(family === "claude-code" && claude && { "claude-code": ClaudeCodeProgram.start({ ...start, binary: claude }) }),
  };
  await Promise.allSettled(Object.values(started)); // Who leads the turn hears of a failure.
  return started;
}
