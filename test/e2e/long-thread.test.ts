/*
 * Checks that a thread of forty runs still fits a small model's context, and that the decision of
 * its first run reaches the last ones. The scripted model decides once and then repeats only what
 * a request tells it, so a later right answer proves that the port was passed on. After the first
 * run the controller is stopped, the other runs are written into its data folder, and a new
 * controller starts on it. Three engines then get the same question, and the small model's prompts
 * are measured.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { controllerWithAgents, isSummary } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { addEarlierRuns } from "#test/earlier-runs.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelRequest } from "#test/model-server.ts";

const OLLAMA = "api:custom-openai/scripted";
const CONTEXT = 32_768;
const RUNS = 40;

const small = { name: "scripted", model: "scripted", capabilities: ["completion", "tools"] };
/**
 * The context length is given both for the loaded model and in the model's own description, so the
 * two agree whichever is asked for.
 */
const facts = {
  "/api/tags": { models: [small] },
  "/api/ps": { models: [{ ...small, context_length: CONTEXT }] },
  "/api/show": { ...small, model_info: { "general.architecture": "s", "s.context_length": CONTEXT } },
};

const textOf = ({ body }: ModelRequest) => JSON.stringify(body);

/** A model that decides something when it is first asked, and from then on knows only what it is told. */
function forgetfulModel() {
  // Set by the first answer that is not a summary. Requests for a summary return earlier and so
  // don't use up the decision.
  let hasDecided = false;
  return (request: ModelRequest) => {
    // Searches the whole request, so it does not matter whether the port stands in an earlier
    // answer or in a summary. Without a match `port` is undefined.
    const [, port] = /listens on port (\d+)/.exec(textOf(request)) ?? [];
    if (isSummary(request))
      return { text: `## Goal\nA shop\n## Constraints\n- ${port ? `It listens on port ${port}` : "(none)"}` };
    // The first question gets port 8123. A later one that mentions "listens on port 8123" gets the
    // same port back, and one that lacks it gets "Nobody told me.", which fails the test.
    const text = hasDecided ? "Nobody told me." : "The shop listens on port 8123.";
    hasDecided = true;
    return { text: port ? `The shop listens on port ${port}.` : text };
  };
}

describeWith("Codex and Claude Code", "a thread of many long runs", () => {
  test("stays inside a small model's context, and every agent knows what its first run decided", async () => {
    const { controller, dataDir, projectId, server, start } = await controllerWithAgents(forgetfulModel(), { facts });
    const conversation = new Conversation(controller);
    const { threadId } = conversation;
    await controller.request("classifierStatus", { check: true });
    await controller.request("selectClassifier", { engineId: OLLAMA });
    const intent = { prompt: "Choose a port", engineId: OLLAMA };
    await controller.request("startThread", { threadId, projectId, place: "directory", intent });
    await expect
      .poll(async () => (await runsOf(controller, threadId)).every(({ status }) => status === "done"))
      .toBe(true);
    await controller.close();
    await controller.kill();
    // The runs are added between two lives of the controller: the first has ended, and the second
    // finds them at its start. 39 runs of 9,000 tokens make 351,000, more than ten times the
    // context, so they can't be sent as they are.
    await addEarlierRuns(dataDir, threadId, { count: RUNS - 1, tokens: 9_000 });

    // `summaries` reads this field at each call, so it asks the new controller.
    conversation.controller = await start();
    type Context = { lineage: { text: string }[] };
    const summaries = () => conversation.controller.request<Context>("threadRunContext", { threadId });
    // The questions wait until the newest part of the lineage holds the port. An empty lineage
    // gives undefined, which the poll takes as not yet.
    await expect.poll(async () => (await summaries()).lineage.at(-1)?.text).toContain("8123");

    for (const engineId of [OLLAMA, "codex:gpt-5.5", "claude-code:sonnet"]) {
      const runId = randomUUID();
      await conversation.controller.request("submitRun", {
        runId,
        threadId,
        intent: { prompt: "Which port?", engineId },
      });
      conversation.follow(runId);
      await conversation.ended(runId);
      expect(await conversation.endOf(runId)).toEqual(["done", null, "The shop listens on port 8123."]);
    }
    // All but what the two agents asked.
    const ofSmallModel = server.prompts.filter(({ body }) => body.model === "scripted");
    // Counts four characters of JSON as one token, so the limit stands at about 131,000
    // characters.
    const sizes = ofSmallModel.map((request) => Math.ceil(textOf(request).length / 4));
    // More than ten requests must have gone to the small model; otherwise the largest size would
    // say little.
    expect(sizes.length).toBeGreaterThan(RUNS / 4);
    expect(Math.max(...sizes)).toBeLessThan(CONTEXT);
  });
});

type Run = { id: string; status: string };
async function runsOf(controller: Conversation["controller"], threadId: string): Promise<Run[]> {
  return (await controller.request<{ runs: Run[] }>("loadConversation", { threadId })).runs;
}
