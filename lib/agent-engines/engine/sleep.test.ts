/*
 * Puts a machine to sleep for hours in the middle of commands, sub-agents and model answers, and
 * checks that the runs still end with the right output. Scripted model servers play the model, and
 * a held promise keeps an answer unfinished until the sleeps are over. One test drives real
 * agents; the other sets a local model, whose answer survives, beside a provider that has to be
 * asked again.
 */
import { expect, test } from "vitest";
import { AGENTS, agentRuns, type RealAgent, transcriptOf } from "#test/agent-runs.ts";
import { engineRuns } from "#test/engine-runs.ts";
import { describeWith } from "#test/machine.ts";
import { type ModelRequest, type ModelStep, modelServer } from "#test/model-server.ts";
import { sleepingMachine } from "#test/sleeping-machine.ts";

/**
 * Sleeps are given in minutes: 8 * HOURS is 480, and 0.45 is 27 seconds.
 */
const HOURS = 60;

/** Answers by what was said so far, since a model may be asked the same again. */
function scripted(steps: Record<string, ModelStep>) {
  return ({ body }: ModelRequest) => {
    const heard = JSON.stringify(body);
    // The last listed step whose key occurs in the request wins, so later stages must stand
    // further down. A request with both "Do it." and the output 42 gets the sub-agent step. The
    // output keys are escaped twice because the output is JSON text inside a JSON body.
    return Object.entries(steps).findLast(([said]) => heard.includes(said))?.[1];
  };
}

/**
 * The shell does the sum, so 42 can come only from a command that ran to its end, not from the
 * command's own text.
 */
const counts = (tool: string, command: string): ModelStep => ({
  tools: [{ tool, input: { command: `sleep 2; echo $((${command}))` } }],
});

describeWith(["Codex and Claude Code", "clocks that a test can move"], "a closed lid", () => {
  test.for<RealAgent>(["codex", "claude-code"])("ends no command, sub-agent or answer of %s", async (agent) => {
    const machine = await sleepingMachine();
    const answer = Promise.withResolvers<void>();
    const { shell, task } = AGENTS[agent];
    const { start } = await agentRuns(
      agent,
      scripted({
        "Do it.": counts(shell, "6 * 7"),
        "42\\\\n": { tools: [{ tool: task, input: { description: "Look", prompt: "Look at ALPHA." } }] },
        "ALPHA has 55": { text: "I know all of it now.", restUntil: answer.promise },
        "You are a sub-agent": counts(shell, "5 * 11"),
        "55\\\\n": { text: "ALPHA has 55." },
      }),
      machine.variables,
    );
    const run = await start();
    await run.next("tool.call");
    await machine.sleep(20);
    await machine.sleep(8 * HOURS);
    // Skips other states until the worker is at work, so that the next sleeps meet a running
    // sub-agent.
    while ((await run.next("worker.state")).phase !== "working");
    await machine.sleep(20);
    await machine.sleep(8 * HOURS);
    // The answer has begun but cannot end before the promise resolves, so these sleeps fall into
    // the middle of it.
    await run.next("message.part");
    await machine.sleep(20);
    await machine.sleep(8 * HOURS);
    answer.resolve();
    const { state, shown } = transcriptOf((await run.end()).events);
    expect(shown.slice(0, 2)).toEqual([
      expect.stringContaining('"output":"42\\n"'),
      expect.stringMatching(/^Task: "ALPHA has 55/),
    ]);
    // Claude Code may keep the first word of an answer that broke off.
    expect(shown.at(-1)).toBe("I know all of it now.");
    expect(state.result).toMatchObject({ outcome: "done", failedToolCalls: 0 });
  });
});

describeWith("clocks that a test can move", "a closed lid", () => {
  test("keeps the answer of a local model, and asks a provider again whose connection was lost", async () => {
    const machine = await sleepingMachine();
    const answer = Promise.withResolvers<void>();
    // Each server gets its own list. The third step is reached only if the answer is asked for a
    // second time.
    const steps = (): ModelStep[] => [
      counts("Bash", "6 * 7"),
      { text: "I know all of it now.", restUntil: answer.promise },
      { text: "Here again." },
    ];
    const [local, provider] = await Promise.all([modelServer(steps()), modelServer(steps())]);
    const hosted = {
      engineId: "api:openai/scripted",
      modelRow: { provider: "openai" as const, modelId: "scripted" },
      credential: { kind: "api-key" as const, apiKey: "made-up", baseUrl: `${provider.url}/v1` },
    };
    const environment = machine.variables;
    const runs = await Promise.all([
      (await engineRuns(local)).start({ environment }),
      (await engineRuns(provider)).start({ environment, payload: hosted }),
    ]);
    await Promise.all(runs.map((run) => run.next("tool.call")));
    await machine.sleep(8 * HOURS);
    await Promise.all(runs.map((run) => run.next("message.part")));
    await machine.sleep(8 * HOURS);
    // So much later that the provider's silence tells, and not so late that it looks like another sleep.
    await machine.sleep(0.45);
    // Only the hosted run, second in the list, is expected to take back its broken answer.
    await runs[1]!.next("transcript.retract");
    answer.resolve();
    const ends = await Promise.all(runs.map((run) => run.end()));
    const texts = ends.map(({ events }) => transcriptOf(events).shown);
    const counted = expect.stringContaining('"output":"42\\n"');
    expect(texts).toEqual([
      [counted, "I know all of it now."],
      [counted, "Here again."],
    ]);
  });
});
