/*
 * Puts one question to a signed-in agent's command-line engine and gives back its completion. The
 * target decides engine, binary and model; the question brings messages, environment, time limit
 * and abort signal. A missing binary throws before anything is started.
 */
import type { SourceEnvironment } from "#lib/agent-engines/account-environment.ts";
import { providerAccountEnvironment } from "#lib/agent-engines/account-environment.ts";
import { runCliOneShotTurn } from "#lib/agent-engines/one-shot/run-one-shot.ts";
import type { ModelRequest } from "#lib/agent-runs/classifier-http/endpoint.ts";
import { type ModelTarget, reasoningFor } from "../model-target.ts";
import type { Completion } from "./answer-over-http.ts";

type AgentQuestion = ModelRequest & {
  /** The person's environment, out of which the agent gets its own. */
  env: SourceEnvironment;
  timeoutMs: number;
  /** Names the caller's job, also to the person when it took too long. */
  label: string;
};

/** What to say when a question was given up. */
export function stopMessage({
  signal,
  timeoutMs,
  label,
}: Pick<AgentQuestion, "signal" | "timeoutMs" | "label">): string {
  // An abort whose reason is named TimeoutError, as from AbortSignal.timeout, counts as running
  // out of time. So does a stop with no abort at all: 90000 ms then reads as 90 seconds.
  const isCancelled = signal.aborted && signal.reason?.name !== "TimeoutError";
  if (isCancelled) return `The ${label} call was cancelled.`;
  return `The ${label} did not answer within ${Math.round(timeoutMs / 1_000)} seconds.`;
}

/** Asks a signed-in agent's model. */
export async function agentCompletion(target: ModelTarget, question: AgentQuestion): Promise<Completion> {
  const { provider, option, runtime } = target;
  const { messages, signal, env, timeoutMs, label } = question;
  const cliEngine = provider === "codex" ? "codex" : "claude-code";
  if (!runtime.binary) throw new Error(`${provider === "codex" ? "Codex" : "Claude Code"} is not ready on this Mac.`);
  // Splits the messages into system text and all the rest, keeping their order. Role names are
  // dropped from the joined input.
  const said = (isSystem: boolean) =>
    messages
      .filter(({ role }) => (role === "system") === isSystem)
      .map(({ content }) => content)
      .join("\n\n");
  return runCliOneShotTurn({
    cliEngine,
    binary: runtime.binary,
    env: providerAccountEnvironment(cliEngine, env, runtime.apiKeyEnv),
    model: option.modelId,
    systemPrompt: said(true),
    input: said(false),
    reasoning: reasoningFor(target),
    signal,
    inBackground: true,
    limits: { silenceMs: timeoutMs, maxWallMs: timeoutMs },
    label,
    // Built only when called, because the wording depends on the signal's state at that moment.
    stopMessage: () => stopMessage(question),
  });
}
