import { existsSync, globSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { describeWith } from "#test/machine.ts";
import { type ModelStep, modelServer } from "#test/model-server.ts";
import { realAgents } from "#test/real-agents.ts";
import { CliOneShotError } from "./one-shot-turn.ts";
import { runCliOneShotTurn } from "./run-one-shot.ts";

const MODELS = { codex: "gpt-6.3-astra", "claude-code": "haiku" } as const;
type Agent = keyof typeof MODELS;

/** Asks the real agent, whose model answers from the script. */
async function ask(cliEngine: Agent, steps: ModelStep[], more: { signal?: AbortSignal; silenceMs?: number } = {}) {
  const server = await modelServer(steps);
  const agents = await realAgents(server.url);
  const label = `ask-${crypto.randomUUID().slice(0, 8)}`;
  const answer = runCliOneShotTurn({
    cliEngine,
    binary: cliEngine === "codex" ? agents.codex : agents.claude,
    env: { HOME: agents.home },
    model: MODELS[cliEngine],
    systemPrompt: "Answer in one word.",
    input: "Which colour has the sky?",
    reasoning: { providerOptions: { [cliEngine]: { effort: "low" } } },
    signal: more.signal,
    limits: { silenceMs: more.silenceMs ?? 30_000, maxWallMs: 40_000 },
    label,
    stopMessage: (reason) => `stopped by ${reason}`,
  });
  return { server, answer, folders: () => globSync(join(tmpdir(), `tarn-*-${label}-*`)) };
}

describeWith("Codex and Claude Code", "a one-shot turn", () => {
  test.for<Agent>(["codex", "claude-code"])("of %s gives its answer and what it used", async (agent) => {
    const { server, answer, folders } = await ask(agent, [
      { reasoning: "Up there", text: "Blue", usage: { input: 100, cached: 60, output: 3 } },
    ]);

    expect(await answer).toEqual({
      text: "Blue",
      usage: { inputTokens: 40, outputTokens: 3, cacheRead: 60, cacheCreate: 0 },
    });
    console.log(
      agent,
      JSON.stringify(server.prompts[0]!.body).length,
      JSON.stringify(server.prompts[0]!.body).slice(0, 6000),
    );
    expect(folders()).toEqual([]);
  });
});
