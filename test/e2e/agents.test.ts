import { randomUUID } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { APPLICATION_CONTROLLER, startController } from "#test/controller.ts";
import { Conversation } from "#test/conversation.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelStep } from "#test/model-server.ts";
import { modelServer } from "#test/model-server.ts";
import { realAgents } from "#test/real-agents.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

const ENGINES = {
  Codex: { engineId: "codex:gpt-5.5", write: "workspace_write" },
  "Claude Code": { engineId: "claude-code:sonnet", write: "Write" },
  Ollama: { engineId: "api:custom-openai/scripted", write: "Write" },
};

/** The application's controller with both agents signed in, a model that answers from the script, and a project. */
async function withAgents(script: ModelStep[]) {
  const server = await modelServer(script);
  const agents = await realAgents(server.url);
  const dataDir = join(await temporaryFolder(), "controller");
  const folder = join(dataDir, "../shop");
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, "shoes.txt"), "leather\n");
  const env = {
    HOME: agents.home,
    TARN_CODEX_BIN: agents.codex,
    TARN_CLAUDE_CODE_BIN: agents.claude,
    TARN_OLLAMA_BASE_URL: `${server.url}/v1`,
  };
  const start = async () => {
    const controller = await startController(dataDir, env, APPLICATION_CONTROLLER);
    onTestFinished(() => controller.kill());
    return controller;
  };
  const controller = await start();
  const { id: projectId } = await controller.request<{ id: string }>("grantFolder", { path: folder });
  return { server, folder, controller, projectId, start };
}

describeWith("Codex and Claude Code", "a prompt", () => {
  test.each(Object.entries(ENGINES))(
    "is answered by %s, which changes a file on the way",
    async (_, { engineId, write }) => {
      const { controller, folder, projectId, server } = await withAgents([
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
