/*
 * Runs each engine against a scripted model that calls a shell, a file reader and a shop's tool,
 * all with results too long to pass on whole. The model's second request then shows what it got of
 * each. Command and shop lose their middle, while the file stops after a whole line and names the
 * offset to go on from.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { AGENTS, agentRuns, type RealAgent } from "#test/agent-runs.ts";
import { engineRuns } from "#test/engine-runs.ts";
import { has } from "#test/machine.ts";
import { modelServer } from "#test/model-server.ts";
import { withShop } from "#test/shop-server.ts";
import { fieldsOf, recordsOf } from "../loose-json.ts";

const tests = Array.from({ length: 3_000 }, (_, index) => `\u001b[32m✓\u001b[39m "test" ${index}`);
/**
 * An é takes two bytes in UTF-8, so a cut within one would show in the checks for forty of them.
 */
const lines = (count: number) => Array.from({ length: count }, (_, index) => `${index + 1}: ${"é".repeat(40)}`);
const apps = ["first", "second", "third"].map((app) => ({ app, log: lines(1_000).join("\n") }));

test.for(["codex", "claude-code", "api"] as const)(
  "a model gets the beginning and the end of what is too long for it, and finds the rest (%s)",
  async (engine, { skip }) => {
    if (engine !== "api" && !has("Codex and Claude Code")) skip();
    const { shell, read } = engine === "api" ? { shell: "Bash", read: "Read" } : AGENTS[engine as RealAgent];
    const script = [
      {
        tools: [
          { tool: shell, input: { command: "cat tests; echo FAILED 1 test" } },
          { tool: read, input: { path: "long.txt" } },
          { tool: "find_hats", input: {} },
        ],
      },
      { text: "Seen." },
    ];
    const { server, start, folder } =
      engine === "api"
        ? await modelServer(script).then(async (server) => ({ server, ...(await engineRuns(server)) }))
        : await agentRuns(engine, script);
    writeFileSync(join(folder, "tests"), `${tests.join("\n")}\n`);
    writeFileSync(join(folder, "long.txt"), lines(3_000).join("\n"));
    await (await start({ input: await withShop(JSON.stringify({ apps })) })).end();

    // The second request is the first that brings results, in the order of the calls above.
    const [command, file, shop] = resultsIn(server.prompts[1]!.body);
    const { output, exitCode } = JSON.parse(command!);
    expect(exitCode).toBe(0);
    expect(output).toMatch(/^\u001b\[32m✓.* "test" 0\n.*characters left out here.*"test" 2999\nFAILED 1 test\n$/s);
    // If 700 is the last line shown, the next offset must be 701, so that no line is lost or read
    // twice.
    const [, last, next] = /^\[Lines 1 to (\d+) of 3000\. Read on with offset (\d+)\.\]\n1\t1: é/.exec(file!)!;
    expect(file).toMatch(new RegExp(`\\n${last}\t${last}: é{40}$`));
    expect(Number(next)).toBe(Number(last) + 1);
    expect(shop).toMatch(/\{"apps":\[\{"app":"first".*characters left out here.*1000: é{40}"\}\]\}$/s);
    // The file has the apps as plain text and counts them from 0, so the second is [1].
    const [, whole] = /The whole text is in (\S+):/.exec(shop!)!;
    expect(readFileSync(whole!, "utf8")).toContain("\n[1] app: second\nlog: 1: é");
  },
);

/** What the model reads of its tools, in whichever form the request has it. */
function resultsIn(body: object): string[] {
  const results: string[] = [];
  // The replacer sees each value at any depth, so results are found however a provider nests them.
  // It must return the value, or the walk would go no deeper.
  JSON.stringify(body, (_, value) => {
    const { type, role, output, content = output } = fieldsOf(value);
    if (type === "function_call_output" || type === "tool_result" || role === "tool")
      results.push(typeof content === "string" ? content : String(recordsOf(content).map(({ text }) => text)));
    return value;
  });
  return results;
}
