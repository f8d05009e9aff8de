/*
 * Puts a machine to sleep at awkward moments of a thread's work and checks that the work still
 * comes to its end. threadOnLaptop starts a controller on that machine and a thread in a
 * container, with a model that picks its answer by the text it has heard. One test sleeps around a
 * tool call and while a question waits; the other sleeps while an app is still being set up, after
 * the run has ended.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { EnvironmentStatus } from "#ipc/environment.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelStep } from "#test/model-server.ts";
import { sleepingMachine } from "#test/sleeping-machine.ts";

const ENGINES = {
  Codex: { engineId: "codex:gpt-5.5", shell: "workspace_shell", ask: "request_user_input" },
  "Claude Code": { engineId: "claude-code:sonnet", shell: "Bash", ask: "AskUser" },
  Ollama: { engineId: "api:custom-openai/scripted", shell: "Bash", ask: "AskUser" },
};
/**
 * Setup takes 5 seconds, long enough for a poll to catch it before the machine sleeps; startup
 * goes on for 1234 seconds, so that phase stays visible.
 */
const APPS = "apps: {web: {port: 3000, setup: sleep 5, startup: sleep 1234}}";
/**
 * The sleeps are given in minutes: 8 * HOURS makes 480, a night, and a plain 20 is twenty minutes.
 */
const HOURS = 60;

/** A thread with a container of its own on a machine that can sleep. The model answers by what it has heard so far. */
async function threadOnLaptop(engineId: string, answers: Record<string, ModelStep>) {
  const machine = await sleepingMachine();
  const { controller, dataDir, folder, projectId } = await controllerWithAgents(
    ({ body }) => {
      const heard = JSON.stringify(body);
      // The last matching key wins, so the keys have to stand in the order of the talk. Once
      // Crimson has been heard, Add hats may still be in the request, but its answer isn't given
      // again.
      return Object.entries(answers).findLast(([said]) => heard.includes(said))?.[1];
    },
    { variables: await machine.controllerVariables() },
  );
  onTestFinished(async () => {
    await controller.kill();
    await removeContainersOf(dataDir);
  });
  await writeFile(join(folder, "apps.yml"), APPS);
  const conversation = new Conversation(controller);
  const { threadId } = conversation;
  const intent = { prompt: "Add hats", engineId, mode: "implementing" };
  const start = { threadId, projectId, place: "sandbox", intent };
  const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
  conversation.follow(firstRun.id);
  return { controller, conversation, machine, runId: firstRun.id, threadId };
}

describeWith(["Codex and Claude Code", "a Docker engine", "clocks that a test can move"], "a closed lid", () => {
  test.each(Object.entries(ENGINES))(
    "costs a run of %s in a container nothing",
    async (_, { ask, engineId, shell }) => {
      // The command spells out 6 * 7, so 42 comes from its output and not from the call itself.
      // The newline after it is escaped twice, as the output is JSON text inside a JSON request.
      const { controller, conversation, machine, runId } = await threadOnLaptop(engineId, {
        "Add hats": {
          tools: [{ tool: shell, input: { command: "sleep 2; echo $((6 * 7)) >hats.txt; cat hats.txt" } }],
        },
        "42\\\\n": { tools: [{ tool: ask, input: { prompt: "Which colour?" } }] },
        Crimson: { text: "Crimson hats." },
      });
      await machine.sleep(20);
      // Waits for the call, so that the next sleeps can fall while the command is still running.
      await vi.waitUntil(() => conversation.events(runId).some(({ kind }) => kind === "tool.call"));
      await machine.sleep(20);
      await machine.sleep(8 * HOURS);
      const question = await vi.waitUntil(() => conversation.events(runId).find(({ kind }) => kind === "question.ask"));
      await machine.sleep(8 * HOURS);
      const { token } = question.data as { token: string };
      await controller.request("answerRun", { runId, answer: { token, decision: "answer", text: "Crimson" } });
      await conversation.ended(runId);
      expect(await conversation.endOf(runId)).toEqual(["done", null, "Crimson hats."]);
      const changes = conversation.events(runId).find((event) => event.kind === "file.changes");
      expect(changes?.data.files).toMatchObject([{ path: "hats.txt", kind: "create" }]);
    },
  );

  test("stops no setup, though nobody uses the sandbox", async () => {
    const { controller, conversation, machine, runId, threadId } = await threadOnLaptop(ENGINES.Ollama.engineId, {
      "Add hats": { text: "Done." },
    });
    // With the run over, no agent keeps the sandbox in use during the long sleep.
    await conversation.ended(runId);
    await controller.request("environmentActivate", { threadId });
    const isIn = async (phase: "setup" | "startup") => {
      const status = await controller.request<EnvironmentStatus>("environmentStatus", { threadId });
      return status.state === "ready" && status.apps[0]?.phase === phase;
    };
    await vi.waitUntil(() => isIn("setup"));
    await machine.sleep(8 * HOURS);
    await vi.waitUntil(() => isIn("startup"));
  });
});
