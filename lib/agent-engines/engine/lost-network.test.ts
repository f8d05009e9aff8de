/*
 * Puts a login page between a run and its model, and checks that the run tries again and ends as
 * if nothing had happened. The scripted model answers once with a tool call, then gives the page
 * until the test opens the network. The agents and the API engine have to show the same
 * transcript.
 */
import { expect, test } from "vitest";
import { AGENTS, agentRuns, type RealAgent, transcriptOf } from "#test/agent-runs.ts";
import { engineRuns } from "#test/engine-runs.ts";
import { describeWith } from "#test/machine.ts";
import { type ModelStep, modelServer } from "#test/model-server.ts";

const REASON = expect.stringContaining("Some networks want you to sign in on a web page first.");

/** Begins, gets nothing but the network's own page until that is told, and then answers. */
function untilSignedIn(tool: string) {
  let hasBegun = false;
  // An object, so that answer sees it when the test opens the network later.
  const network = { isOpen: false };
  const answer = (): ModelStep => {
    if (network.isOpen) return { text: "All done." };
    if (hasBegun) return { page: true };
    hasBegun = true;
    return { text: "I look.", tools: [{ tool, input: { command: "echo built" } }] };
  };
  return { network, answer };
}

/**
 * Each stands here once: trying again must not repeat the first answer or the command.
 */
const LOOKED = ["I look.", expect.stringContaining("built"), "All done."];

describeWith("Codex and Claude Code", "a network that answers everything with its login page", () => {
  test.for<RealAgent>(["codex", "claude-code"])("costs a run of %s nothing but time", async (agent) => {
    const { network, answer } = untilSignedIn(AGENTS[agent].shell);
    const { start, server } = await agentRuns(agent, answer);
    const run = await start();
    expect(await run.next("rate-limit")).toMatchObject({ attempt: 1, message: REASON });
    // Opened only after a failed attempt was told, or the run might never meet the page.
    network.isOpen = true;
    const { state, shown } = transcriptOf((await run.end()).events);
    expect(shown).toEqual(LOOKED);
    expect(state.result).toMatchObject({ outcome: "done", finalMessage: "All done." });
    // The last prompt still has the task, the first answer and the command's output before the
    // request to go on. JSON escapes line feeds, so the dots match across them.
    expect(JSON.stringify(server.prompts.at(-1)!.body)).toMatch(/Do it\..*I look\..*built.*Go on where you stopped/);
  });
});

test("a provider is asked again when the network answers in its place", async () => {
  const { network, answer } = untilSignedIn("Bash");
  const provider = await modelServer(answer);
  const { start } = await engineRuns(provider);
  const payload = {
    engineId: "api:openai/scripted",
    modelRow: { provider: "openai" as const, modelId: "scripted" },
    credential: { kind: "api-key" as const, apiKey: "made-up", baseUrl: `${provider.url}/v1` },
  };
  const run = await start({ payload });
  expect(await run.next("rate-limit")).toMatchObject({ attempt: 1, message: REASON });
  network.isOpen = true;
  expect(transcriptOf((await run.end()).events).shown).toEqual(LOOKED);
});
