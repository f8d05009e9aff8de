/*
 * Puts prompts to Codex, Claude Code and a plain API model through a running controller, while a
 * model server plays back the answers that a test lists. A run is started with begin, followed
 * through the events of its conversation, and judged by how it ended and by what the model was
 * sent. The tests count on the list being used up in order, with retries and follow-up requests
 * taking the next answer, so a change that adds a request needs a step for it. The last test also
 * checks where the person's key turns up.
 */
import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { globSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { hostRequestMessage } from "#ipc/host-messages.ts";
import type { ProviderStatus } from "#ipc/provider.ts";
import type { RunningController } from "#test/controller.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelStep } from "#test/model-server.ts";

/**
 * A scripted step must call a tool by the name that the engine under test knows. Claude Code and
 * Ollama share their names here, while Codex has its own.
 */
const ENGINES = {
  Codex: { engineId: "codex:gpt-5.5", write: "workspace_write", shell: "workspace_shell", ask: "request_user_input" },
  "Claude Code": { engineId: "claude-code:sonnet", write: "Write", shell: "Bash", ask: "AskUser" },
  Ollama: { engineId: "api:custom-openai/scripted", write: "Write", shell: "Bash", ask: "AskUser" },
};

/**
 * A retry-after of 1 asks the client to wait one second, which keeps the repeated request within
 * the time of a test.
 */
const THROTTLED: ModelStep = {
  error: { status: 429, type: "rate_limit_error", message: "Slow down" },
  headers: { "retry-after": "1" },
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
      const { conversation, runId } = await begin(controller, projectId, "Add hats", engineId);
      const { threadId } = conversation;
      await conversation.ended(runId);
      // The end is a status, an error message and the closing text; what the model said along with
      // its tool call is not part of it.
      expect(await conversation.endOf(runId)).toEqual(["done", null, "There are hats now."]);
      expect(await readFile(join(folder, "hats.txt"), "utf8")).toBe("wool\n");

      const second = randomUUID();
      await controller.request("submitRun", {
        runId: second,
        threadId,
        intent: { prompt: "What did I ask?", engineId },
      });
      await conversation.ended(second);
      // The second run submits only its own question, so the first prompt must come from what the
      // thread remembers.
      expect(JSON.stringify(server.prompts.at(-1)!.body)).toContain("Add hats");
    },
  );

  test.each(Object.entries(ENGINES))(
    "asks through %s, and goes on with the answer after a restart",
    async (_, engine) => {
      const { controller, projectId, start, server } = await controllerWithAgents([
        { text: "I have to know.", tools: [{ tool: engine.ask, input: { prompt: "Which colour?" } }] },
        { text: "Red it is." },
      ]);
      const { conversation, runId } = await begin(controller, projectId, "Add shoes", engine.engineId);
      // Until the event is there, reading its data throws, and waitFor tries again.
      const question = await vi.waitFor(() => {
        const ask = conversation.events(runId).find((event) => event.kind === "question.ask");
        return ask!.data.token;
      });
      await controller.close();
      await controller.kill();
      const next = await start();
      // The conversation still holds the ended controller, so it is pointed at the new one before
      // it follows the run again. The token from before the restart must still be accepted.
      conversation.controller = next;
      conversation.follow(runId);
      await next.request("answerRun", { runId, answer: { token: question, decision: "answer", text: "Crimson" } });
      await conversation.ended(runId);
      expect(await conversation.endOf(runId)).toEqual(["done", null, "Red it is."]);
      expect(JSON.stringify(server.prompts.at(-1)!.body)).toContain("Crimson");
    },
  );

  test("that is stopped at a question leaves nothing among the person's own sessions of Claude Code", async () => {
    const { ask, engineId } = ENGINES["Claude Code"];
    const { controller, home, projectId } = await controllerWithAgents([
      { tools: [{ tool: ask, input: { prompt: "Which colour?" } }] },
    ]);
    const { conversation, runId } = await begin(controller, projectId, "Add shoes", engineId);
    await vi.waitFor(() => expect(conversation.events(runId).map(({ kind }) => kind)).toContain("question.ask"));
    const transcripts = () => globSync(`${home}/.claude/projects/*/*`);
    // Without a transcript seen first, the empty list at the end would prove nothing.
    await vi.waitFor(() => expect(transcripts()).not.toEqual([]));
    await controller.request("cancelRun", { runId });
    await vi.waitFor(() => expect(transcripts()).toEqual([]));
  });

  test.each(Object.entries(ENGINES))("reaches %s at work, and another one stops it", async (_, engine) => {
    // The first answer is held until the second message has been submitted, so that message meets
    // a run at work. The sleep of 600 seconds then keeps the run going until it is cancelled.
    const gate = Promise.withResolvers<void>();
    const { controller, projectId, server } = await controllerWithAgents([
      { tools: [{ tool: engine.shell, input: { command: "echo one" } }], until: gate.promise },
      { text: "Still at it.", tools: [{ tool: engine.shell, input: { command: "sleep 600" } }] },
    ]);
    const { conversation, runId } = await begin(controller, projectId, "Add shoes", engine.engineId);
    await vi.waitFor(() => expect(server.prompts).toHaveLength(1));
    const steering = { prompt: "And boots", engineId: engine.engineId, queueIntent: "current_work" };
    const steeringRun = randomUUID();
    await controller.request("submitRun", { runId: steeringRun, threadId: conversation.threadId, intent: steering });
    gate.resolve();
    await vi.waitFor(() => expect(JSON.stringify(server.prompts.at(-1)!.body)).toContain("And boots"));
    // The message was submitted as a run of its own, yet the event belongs to the run it was
    // brought into.
    await vi.waitFor(() => expect(conversation.events(runId).map(({ kind }) => kind)).toContain("prompt.injected"));
    await controller.request("cancelRun", { runId });
    await conversation.ended(runId);
    expect((await conversation.endOf(runId))[0]).toBe("cancelled");
  });

  test.each(Object.entries(ENGINES))("waits for the model of %s when that throttles", async (_, { engineId }) => {
    const { controller, projectId, server } = await controllerWithAgents([THROTTLED, { text: "There are shoes." }]);
    const { conversation, runId } = await begin(controller, projectId, "Add shoes", engineId);
    await conversation.ended(runId);
    expect(await conversation.endOf(runId)).toEqual(["done", null, "There are shoes."]);
    // Status events are known by their label and others by their kind, so one list serves for
    // either way in which an engine reports the wait.
    const told = conversation.events(runId).map(({ kind, data }) => (kind === "status" ? data.label : kind));
    expect(told).toContain(engineId.startsWith("codex") ? "Codex is retrying" : "rate-limit");
    expect(server.prompts).toHaveLength(2);
  });

  test.each(Object.entries(ENGINES))("ends with what went wrong in the model of %s", async (_, { engineId }) => {
    // Twenty equal errors outlast an engine that asks again a few times before it gives up.
    const { controller, projectId } = await controllerWithAgents(
      Array(20).fill({ error: { status: 400, message: "No such colour" } }),
    );
    const { conversation, runId } = await begin(controller, projectId, "Add shoes", engineId);
    await conversation.ended(runId);
    const [status, message] = await conversation.endOf(runId);
    expect([status, message]).toEqual(["error", expect.stringContaining("No such colour")]);
  });

  test("has a signed-in agent search the web for a model that cannot", async () => {
    // The first and third answers are for the model under test, the second for the agent that
    // searches on its behalf. Were no agent asked, the run would end with the second text.
    const { controller, projectId, server } = await controllerWithAgents([
      { tools: [{ tool: "WebSearch", input: { query: "hats" } }] },
      { text: "Hats are of wool: https://hats.example" },
      { text: "There are hats." },
    ]);
    await controller.request("providerStatus", { check: true });
    const { conversation, runId } = await begin(controller, projectId, "Find hats", ENGINES.Ollama.engineId);
    await conversation.ended(runId);
    expect(await conversation.endOf(runId)).toEqual(["done", null, "There are hats."]);
    expect(JSON.stringify(server.prompts.at(-1)!.body)).toContain("Hats are of wool: https://hats.example");
  });
});

test.each([
  ["openai", "api:openai/"],
  ["custom-openai", "api:custom/scripted"],
])("a model is reached with the person's key for %s, which is found nowhere afterwards", async (provider, value) => {
  const { controller, dataDir, projectId, server } = await controllerWithAgents(
    [THROTTLED, { tools: [{ tool: "Bash", input: { command: "env" } }] }, { text: "Paid for." }],
    { modelUrls: ["OPENAI"] },
  );
  const key = "sk-made-up-0123456789-abcdefghij";
  const ownServer = provider === "custom-openai" ? { baseUrl: `${server.url}/v1` } : {};
  // The ciphertext does not hold the key, which reaches the controller through unlockWith's
  // replies instead.
  const credential = { engine: "api", provider, label: "mine", ciphertext: btoa("sealed"), ...ownServer };
  await controller.request("createApiCredential", credential);
  // Not awaited, because the loop goes on until the controller closes. It has to be running before
  // the first request that needs the key.
  void unlockWith(controller, key);
  const models = await controller.request<ProviderStatus>("providerStatus", { check: true });
  const [model] = models.providers!.api.models;
  expect(model!.value).toContain(value);
  const { conversation, runId } = await begin(controller, projectId, "Add shoes", model!.value);
  await conversation.ended(runId);
  expect(await conversation.endOf(runId)).toEqual(["done", null, "Paid for."]);
  // Three requests: the throttled one, the one answered with a tool call and the one that brings
  // the final text.
  expect(server.prompts.map(({ headers }) => headers.authorization)).toEqual(Array(3).fill(`Bearer ${key}`));
  await controller.close();
  // The search covers the folder above the data, takes binary files as text and the key as a plain
  // string, and prints the names of files that hold it. The events are looked through too, since
  // the env command would print a key left in the shell's environment.
  const { stdout } = spawnSync("grep", ["-rlaF", key, join(dataDir, "..")], { encoding: "utf8" });
  expect([stdout, JSON.stringify(conversation.events(runId)).includes(key)]).toEqual(["", false]);
});

async function unlockWith(controller: RunningController, apiKey: string) {
  try {
    for (;;) {
      const { hostRequest } = hostRequestMessage.parse(await controller.next((message) => "hostRequest" in message));
      controller.send({ hostReply: { id: hostRequest.id, ok: true, apiKey } });
    }
  } catch {
    // The controller has closed.
  }
}

/**
 * The thread's id is known beforehand, but the run's id comes with the reply, so following can
 * start only afterwards.
 */
async function begin(controller: RunningController, projectId: string, prompt: string, engineId: string) {
  const conversation = new Conversation(controller);
  const { threadId } = conversation;
  const intent = { prompt, engineId, mode: "implementing" };
  const start = { threadId, projectId, place: "directory", intent };
  const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
  conversation.follow(firstRun.id);
  return { conversation, runId: firstRun.id };
}
