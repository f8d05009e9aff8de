/*
 * Checks how a tool that needs the person's agreement behaves under the engine families, with a
 * scripted model and a small HTTP server in place of the application. The server answers
 * `promoted: false` with a question until a test sets `state.agreed`, so a test decides when the
 * agreement takes effect. The cases cover an answer given while the run waits, a pause that is
 * resumed with the answer, and a run that cannot ask.
 */
import { createServer } from "node:http";
import { expect, test } from "vitest";
import { agentRuns, transcriptOf } from "#test/agent-runs.ts";
import { engineRuns, resumeAfter } from "#test/engine-runs.ts";
import { describeWith } from "#test/machine.ts";
import { type ModelStep, modelServer } from "#test/model-server.ts";
import { listenForRuns } from "#test/thread-socket.ts";

const TOOL = "environment_config_promote";
const question = { prompt: "For every thread?", intro: "It changes much.", options: ["Yes", "No"] };
const callTool: ModelStep = { tools: [{ tool: TOOL, input: { repo: ".", confirmed: true } }] };

/** An application that does what it is asked only once `agreed` holds. */
async function application() {
  // Shared with the test, which flips it while the server runs; the handler reads it anew for
  // every request.
  const state = { agreed: false };
  const server = createServer((_request, response) =>
    response.end(JSON.stringify(state.agreed ? { promoted: true } : { promoted: false, question, note: "Later." })),
  );
  const environment = {
    TARN_QUERY_ID: "r",
    TARN_SERVER_URL: await listenForRuns(server),
    TARN_THREAD_MCP_TOKEN: "t",
    TARN_THREAD_TOOLS_ALLOW: TOOL,
  };
  const servers = { thread: { type: "local" as const, command: ["node", "thread-mcp.cjs"], environment } };
  return { state, mcp: { api: { servers, names: ["thread"] } } };
}

const FAMILIES = ["codex", "claude-code", "api"] as const;
const runsOf = async (family: (typeof FAMILIES)[number], script: ModelStep[]) =>
  family === "api" ? engineRuns(await modelServer(script)) : agentRuns(family, script);

describeWith("Codex and Claude Code", "a tool that needs the person's word", () => {
  test.for(FAMILIES)("has the run ask, and then works (%s)", async (family) => {
    const { state, mcp } = await application();
    const run = await (await runsOf(family, [callTool, { text: "Done." }])).start({ input: { mcp } });
    const { token, ...asked } = await run.next("question.ask");
    expect(asked).toEqual(question);
    // Set before the answer goes out, since what follows the answer has to find the server ready
    // to report the promotion.
    state.agreed = true;
    await run.answer(token, "Yes\nBut not tonight.");
    const { shown } = transcriptOf((await run.end()).events);
    expect(shown).toContainEqual(expect.stringMatching(/promoted\\":true.*But not tonight/));
  });

  test.for(FAMILIES)("is called again when the run paused over the question (%s)", async (family) => {
    const { state, mcp } = await application();
    // The script calls the tool twice, once before the pause and once after the resume, because
    // the answer alone does not do the work.
    const { start } = await runsOf(family, [callTool, callTool, { text: "Done." }]);
    const run = await start({ input: { mcp } });
    await run.next("question.ask");
    await run.cancel();
    const paused = await run.end();
    state.agreed = true;
    const resume = resumeAfter(paused.last, "Yes");
    // Goes on under the same run id as generation 2, and the transcript is then read from both
    // parts together.
    const { events } = await (await start({ runId: run.runId, generation: 2, input: { mcp, resume } })).end();
    const { shown } = transcriptOf([...paused.events, ...events]);
    expect(shown).toEqual([
      expect.stringMatching(/Yes.*Nothing is done yet/),
      expect.stringContaining('promoted\\":true'),
      "Done.",
    ]);
  });

  test("leaves that for later where nobody can be asked", async () => {
    const { mcp } = await application();
    const run = await (await runsOf("api", [callTool, { text: "Done." }])).start({ input: { mcp, omitAskUser: true } });
    const { events } = await run.end();
    expect(events.filter(({ kind }) => kind === "question.ask")).toEqual([]);
    // Here `note` follows `promoted` directly, so the match also shows that the question is gone
    // from the result.
    expect(transcriptOf(events).shown[0]).toMatch(/"promoted\\":false,\\"note\\":\\"Later\.\\"\}/);
  });
});
