import { runClaudeCodeTurn } from "./claude-code-turn.ts";
import { runCodexTurn } from "./codex-turn.ts";
import type { OneShotAnswer, OneShotTurn } from "./one-shot-turn.ts";

/** Asks a signed-in agent for one answer to a text. It has a fixed time, and no tools but a search if asked for. */
export const runCliOneShotTurn = ({
  cliEngine,
  ...turn
}: OneShotTurn & { cliEngine: "claude-code" | "codex" }): Promise<OneShotAnswer> =>
  cliEngine === "claude-code" ? runClaudeCodeTurn(turn) : runCodexTurn(turn);
