/*
 * Runs two prompts in one thread with each engine, and slips a third into the second while that is
 * at work. The model's answers are a plain list, taken in order, so the number of requests decides
 * which one comes next. The test holds the third answer until the extra prompt is submitted, then
 * reads the requests and events to see where that prompt went.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { describeWith } from "#test/machine.ts";

const ENGINES = {
  Codex: "codex:gpt-5.5",
  "Claude Code": "claude-code:sonnet",
  Ollama: "api:custom-openai/scripted",
};

describeWith("Codex and Claude Code", "a run", () => {
  test.each(Object.entries(ENGINES))(
    "of %s uses its thread's tools, and takes a prompt into its turn",
    async (_, engineId) => {
      const steered = Promise.withResolvers<void>();
      const { controller, projectId, server } = await controllerWithAgents([
        { text: "The brown hats are of wool." },
        { text: "I look.", tools: [{ tool: "history_search", input: { query: "brown hats" } }] },
        { tools: [{ tool: "save_thread_recap", input: { text: "Hats are of wool." } }], until: steered.promise },
        { text: "They are of wool." },
        { text: "The shoes are of leather." },
      ]);
      // Gives one boolean for each request so far, in order, so a check can tell which request
      // held the text.
      const asked = (text: string) => server.prompts.map(({ body }) => JSON.stringify(body).includes(text));
      const conversation = new Conversation(controller);
      const { threadId } = conversation;
      const intent = { engineId, mode: "implementing" as const };
      const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", {
        threadId,
        projectId,
        place: "directory",
        intent: { ...intent, prompt: "What are hats made of?" },
      });
      conversation.follow(firstRun.id);
      await conversation.ended(firstRun.id);

      const [second, steering] = [randomUUID(), randomUUID()];
      await controller.request("submitRun", { runId: second, threadId, intent: { ...intent, prompt: "Say it again" } });
      // One request belongs to the first run and two to the second. The third is counted on
      // arrival, though its answer is still held.
      await expect.poll(() => server.prompts.length).toBe(3);
      // The marked word comes from the search result, so it is in the request after the search and
      // in none before.
      expect(asked("<b>hats</b>")).toEqual([false, false, true]);
      await controller.request("submitRun", {
        runId: steering,
        threadId,
        intent: { ...intent, prompt: "And the shoes?", queueIntent: "current_work" },
      });
      // Let go only now, so the second run can't end before the extra prompt has been submitted.
      steered.resolve();
      await conversation.ended(second);

      expect(asked("And the shoes?")).toContain(true);
      const told = conversation
        .events(second)
        .flatMap(({ kind, data }) => (kind === "prompt.injected" ? [data.runId] : []));
      expect(told).toEqual([steering]);
      // The steering run ends as done but has no answer of its own, since its prompt was taken
      // into the other run.
      expect(await conversation.endOf(steering)).toEqual(["done", null, undefined]);
      expect(await controller.request("threadRecaps", { threadId })).toMatchObject([
        { id: second, text: "Hats are of wool." },
      ]);
    },
  );
});
