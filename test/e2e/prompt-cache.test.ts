import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelRequest } from "#test/model-server.ts";

const ENGINES = {
  Codex: { engineId: "codex:gpt-5.5", write: "workspace_write" },
  "Claude Code": { engineId: "claude-code:sonnet", write: "Write" },
  Ollama: { engineId: "api:custom-openai/scripted", write: "Write" },
};

/** What the model is given, in the order in which its provider reads it and without what stands for no words. */
function wordsOf({ body }: ModelRequest): string {
  const { tools, system, input, messages } = body;
  const isNoWord = (key: string) => ["id", "cache_control"].includes(key);
  return JSON.stringify([tools, system, input, messages], (key, value) => (isNoWord(key) ? undefined : value));
}

function sharedBeginning(one: string, other: string): string {
  let length = 0;
  while (length < one.length && one[length] === other[length]) length++;
  return one.slice(0, length);
}

describeWith("Codex and Claude Code", "the provider of a thread's model", () => {
  test.each(Object.entries(ENGINES))("reads at each prompt only what is new (%s)", async (_, { engineId, write }) => {
    const { controller, projectId, server } = await controllerWithAgents([
      { text: "I look first.", tools: [{ tool: write, input: { path: "hats.txt", content: "wool\n" } }] },
      { text: "There are hats." },
      { text: "There are shoes." },
      { text: "There are boots." },
    ]);
    // As a window does it at the start: the models that sub-agents may have are known from then on.
    await controller.request("providerStatus", { check: true });
    const conversation = new Conversation(controller);
    const { threadId } = conversation;
    const start = { threadId, projectId, place: "directory", intent: { prompt: "Add hats", engineId } };
    const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
    conversation.follow(firstRun.id);
    await conversation.ended(firstRun.id);
    for (const prompt of ["Add shoes", "Add boots"]) {
      const runId = randomUUID();
      await controller.request("submitRun", { runId, threadId, intent: { prompt, engineId } });
      await conversation.ended(runId);
    }
    const [first, , second, third] = server.prompts.map(wordsOf);
    // The end of the instructions, and the end of the first run.
    expect(sharedBeginning(first!, second!)).toContain("say so when you could not verify your work.");
    expect(sharedBeginning(second!, third!)).toContain("There are hats.");
  });
});
