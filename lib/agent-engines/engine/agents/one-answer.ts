/*
 * Puts one question to an agent's command line program and gives back its text with the tokens it
 * used. The question's instructions become the system prompt, its prompt the input.
 */
import type { Environment } from "../../account-environment.ts";
import { runCliOneShotTurn } from "../../one-shot/run-one-shot.ts";
import type { HelperAnswer, HelperQuestion } from "../driver.ts";

const LIMITS = { silenceMs: 120_000, maxWallMs: 300_000 };

type Agent = { cliEngine: "codex" | "claude-code"; binary: string; env: Environment; model: string };

/** Has an agent answer a question of the engine itself. */
export async function answerInOneGo(
  agent: Agent,
  { instructions: systemPrompt, prompt: input }: HelperQuestion,
  signal: AbortSignal,
): Promise<HelperAnswer> {
  const { text, usage: tokens } = await runCliOneShotTurn({
    ...agent,
    systemPrompt,
    input,
    signal,
    limits: LIMITS,
    label: "helper",
    // Only the reason "parent" is told as a stopped run; every other one, such as a limit that ran
    // out, reads as taking too long.
    stopMessage: (reason) => (reason === "parent" ? "The run was stopped." : "The agent took too long to answer."),
  });
  return { text, tokens };
}
