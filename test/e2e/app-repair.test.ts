/*
 * Starts a sandbox thread on a project whose apps file cannot be parsed and lets a scripted agent
 * repair it. The script fixes the order: inspect, save a correct configuration, restart the app,
 * fetch its page. The tool results are then compared with what those steps should bring.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";

const AGENTS = {
  Codex: { engineId: "codex:gpt-5.5", shell: "workspace_shell" },
  "Claude Code": { engineId: "claude-code:sonnet", shell: "Bash" },
};

const SERVER = 'require("node:http").createServer((_, response) => response.end("We sell shoes")).listen(3000)';
/**
 * The startup is on the fourth line, where the first tool result must place the error.
 */
const appsFile = (startup: string) => `apps:\n  web:\n    port: 3000\n    startup: ${startup}\n`;

describeWith(["Codex and Claude Code", "a Docker engine"], "a project whose apps file is broken", () => {
  test.each(Object.entries(AGENTS))("is brought back to life by %s", async (_, { engineId, shell }) => {
    const { controller, dataDir, folder, projectId } = await controllerWithAgents([
      { tools: [{ tool: "sandbox_inspect", input: {} }] },
      { tools: [{ tool: "environment_config_save", input: { repo: ".", yaml: appsFile("node shop.js") } }] },
      { tools: [{ tool: "sandbox_control_app", input: { app: "web", action: "restart" } }] },
      { tools: [{ tool: shell, input: { command: "curl -s localhost:3000" } }] },
      { text: "The shop is open." },
    ]);
    onTestFinished(async () => {
      // It makes another container for the new ports as soon as the run is over.
      await controller.kill();
      await removeContainersOf(dataDir);
    });
    await writeFile(join(folder, "shop.js"), SERVER);
    // The bracket opens a YAML list that is never closed, so the whole file fails to parse. Both
    // files are written before the thread starts, so that its first look finds the fault.
    await writeFile(join(folder, "apps.yml"), appsFile("[node shop.js"));

    const conversation = new Conversation(controller);
    const { threadId } = conversation;
    const intent = { prompt: "Open the shop", engineId, mode: "implementing" };
    const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", {
      threadId,
      projectId,
      place: "sandbox",
      intent,
    });
    conversation.follow(firstRun.id);
    await conversation.ended(firstRun.id);

    const results = conversation
      .events(firstRun.id)
      .flatMap((event) => (event.kind === "tool.result" ? [JSON.stringify(event.data)] : []));
    // The array pairs the results with the four tool calls in order, so a missing or repeated
    // result fails too.
    expect(results).toEqual([
      expect.stringMatching(/apps\.yml cannot be used.* line 4,/),
      expect.stringContaining("Saved a complete workspace-only override"),
      expect.stringMatching(/status.{1,5}up/),
      expect.stringContaining("We sell shoes"),
    ]);
    expect(await conversation.endOf(firstRun.id)).toEqual(["done", null, "The shop is open."]);
  });
});
