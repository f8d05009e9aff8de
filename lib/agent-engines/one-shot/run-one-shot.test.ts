/*
 * Runs one-shot turns through the real agent programs and checks what a caller gets back. `ask`
 * starts a model server with scripted steps, starts a turn against it and hands over the outcome,
 * the server and a search for leftover folders. The tests then compare the answer, the error or
 * the recorded requests with the script. The last test calls `runCliOneShotTurn` directly, since
 * its turn never reaches a model.
 */
import { globSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { describeWith } from "#test/machine.ts";
import { type ModelStep, modelServer } from "#test/model-server.ts";
import { PATIENCE_MS } from "#test/patience.ts";
import { realAgents } from "#test/real-agents.ts";
import { CliOneShotError } from "./one-shot-turn.ts";
import { runCliOneShotTurn } from "./run-one-shot.ts";

/**
 * The web search test relies on this Codex model, see `webSearch` in `OneShotTurn`.
 */
const MODELS = { codex: "gpt-5.5", "claude-code": "haiku" } as const;
type Agent = keyof typeof MODELS;
const BOTH: Agent[] = ["codex", "claude-code"];
const LIMITS = { silenceMs: PATIENCE_MS, maxWallMs: PATIENCE_MS };

/** Asks the real agent, whose model answers from the script. */
async function ask(cliEngine: Agent, steps: ModelStep[], more: { signal?: AbortSignal; webSearch?: boolean } = {}) {
  const server = await modelServer(steps);
  const agents = await realAgents(server.url);
  // The label becomes part of the temporary folder's name, so a random one lets `leftFolders` find
  // this turn's folders and no other's.
  const label = `ask-${crypto.randomUUID().slice(0, 8)}`;
  const answer = runCliOneShotTurn({
    cliEngine,
    binary: cliEngine === "codex" ? agents.codex : agents.claude,
    env: {},
    model: MODELS[cliEngine],
    systemPrompt: "Answer in one word.",
    input: "Which colour has the sky?",
    reasoning: { providerOptions: { [cliEngine]: { effort: "low" } } },
    ...more,
    limits: LIMITS,
    label,
    stopMessage: (reason) => `stopped by ${reason}`,
  });
  // Turns a rejection into a value, so that it is not reported as unhandled while a test still
  // waits for something else. Wrapped in the returned object, the promise does not hold up `await
  // ask(...)`, and a test can act while the turn runs.
  const settled = answer.then(
    (value) => ({ value }),
    (error) => ({ error }),
  );
  return { server, settled, leftFolders: () => globSync(join(tmpdir(), `tarn-*-${label}-*`)) };
}

describeWith("Codex and Claude Code", "a one-shot turn", () => {
  test.for(BOTH)("of %s gives its answer and what it used", async (agent) => {
    const { server, settled, leftFolders } = await ask(agent, [
      { reasoning: "Up there", text: "Blue", usage: { input: 100, cached: 60, output: 3 } },
    ]);

    // Cached tokens are taken out of the input: 100 - 60 = 40.
    const usage = { inputTokens: 40, outputTokens: 3, cacheRead: 60, cacheCreate: 0 };
    expect(await settled).toEqual({ value: { text: "Blue", usage } });
    expect(JSON.stringify(server.prompts[0]!.body)).toContain("Answer in one word.");
    expect(leftFolders()).toEqual([]);
  });

  test.for(BOTH)("of %s that fails after its first words has no answer, but its usage", async (agent) => {
    // The tool call makes the agent ask the model again, and that second request meets the 429.
    // The 100 tokens of the first step must survive in the error.
    const { settled } = await ask(agent, [
      { text: "Let me see", tools: [{ tool: "look" }], usage: { input: 100 } },
      ...Array(3).fill({ error: { status: 429, type: "usage_limit_reached", message: "Enough for today" } }),
    ]);

    const { error } = (await settled) as { error: CliOneShotError };
    expect(error).toBeInstanceOf(CliOneShotError);
    expect(error.message).toMatch(/usage limit|Enough for today/);
    expect(error.usage).toMatchObject({ inputTokens: 100 });
  });

  test.for(BOTH)("of %s ends with its caller, and leaves nothing behind", async (agent) => {
    const caller = new AbortController();
    const { signal } = caller;
    // This step never finishes, so the turn is still open when the caller aborts.
    const { server, settled, leftFolders } = await ask(agent, [{ until: new Promise(() => {}) }], { signal });
    // Aborting before the turn is under way could end in "cancelled before it started" instead of
    // the stop message.
    await vi.waitFor(() => expect(server.prompts).toHaveLength(1));
    caller.abort();

    expect(await settled).toMatchObject({ error: { message: "stopped by parent" } });
    expect(leftFolders()).toEqual([]);
  });

  test("of Codex can search the web", async () => {
    const { server, settled } = await ask("codex", [{ text: "Blue" }], { webSearch: true });
    expect(await settled).toMatchObject({ value: { text: "Blue" } });
    expect(server.prompts[0]!.body.tools).toContainEqual(expect.objectContaining({ type: "web_search" }));
  });

  test("of Claude Code can search the web", async () => {
    // The expected answer is the third step's text, so a request in between has to use up the
    // second.
    const { settled } = await ask(
      "claude-code",
      [
        { tools: [{ tool: "WebSearch", input: { query: "sky" } }] },
        { text: "It is blue: example.com" },
        { text: "Blue" },
      ],
      { webSearch: true },
    );
    expect(await settled).toMatchObject({ value: { text: "Blue" } });
  });

  test("of Claude Code does not try a refused sign-in again", async () => {
    const refusal = { error: { status: 401, type: "authentication_error", message: "invalid x-api-key" } };
    // A second try would be served "Blue" and settle with a value, so the error shows that there
    // was none.
    const { settled } = await ask("claude-code", [refusal, { text: "Blue" }]);
    expect(await settled).toMatchObject({ error: { message: expect.stringContaining("sign-in was refused") } });
  });
});

test("a turn that was cancelled before does not start", async () => {
  const turn = {
    cliEngine: "codex" as const,
    binary: "/missing",
    model: "gpt-5.5",
    systemPrompt: "",
    input: "",
    signal: AbortSignal.abort(),
    limits: LIMITS,
    label: "fold",
    stopMessage: String,
  };
  await expect(runCliOneShotTurn(turn)).rejects.toThrow("fold turn was cancelled before it started");
  // Without the signal the same turn gets as far as the missing program, so the rejection above
  // came from the signal and not from the path.
  await expect(runCliOneShotTurn({ ...turn, signal: undefined })).rejects.toThrow("ENOENT");
});
