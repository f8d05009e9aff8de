import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { describeWith } from "#test/machine.ts";

const ENGINES = {
  Codex: { engineId: "codex:gpt-5.5", write: "workspace_write" },
  "Claude Code": { engineId: "claude-code:sonnet", write: "Write" },
  Ollama: { engineId: "api:custom-openai/scripted", write: "Write" },
};

describeWith("Codex and Claude Code", "a prompt", () => {
  test.each(Object.entries(ENGINES))(
    "is answered by %s, which changes a file on the way",
    async (_, { engineId, write }) => {
      const { controller, folder, projectId, server } = await controllerWithAgents([
        { text: "I look first.", tools: [{ tool: write, input: { path: "hats.txt", content: "wool\n" } }] },
        { text: "There are hats now." },
        { text: "You asked for hats." },
      ]);
      const conversation = new Conversation(controller);
      const { threadId } = conversation;
      const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", {
        threadId,
        projectId,
        place: "directory",
        intent: { prompt: "Add hats", engineId, mode: "implementing" },
      });
      conversation.follow(firstRun.id);
      await conversation.ended(firstRun.id);
      expect(await conversation.endOf(firstRun.id)).toEqual(["done", null, "There are hats now."]);
      expect(await readFile(join(folder, "hats.txt"), "utf8")).toBe("wool\n");

      const second = randomUUID();
      await controller.request("submitRun", {
        runId: second,
        threadId,
        intent: { prompt: "What did I ask?", engineId },
      });
      await conversation.ended(second);
      expect(JSON.stringify(server.prompts.at(-1)!.body)).toContain("Add hats");
    },
  );
});
