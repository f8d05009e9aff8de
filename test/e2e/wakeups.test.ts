/*
 * Lets an agent ask to be woken in an hour, puts the machine to sleep for nine, and checks that
 * the thread goes on once and knows that it is late. The clocks belong to a machine which the test
 * moves, and the controller gets its variables, so no real hours pass. The model answers by the
 * latest cue found in a request, and the runs of the thread show what the wake-up started.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { WakeupView } from "#ipc/wakeups.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelStep } from "#test/model-server.ts";
import { sleepingMachine } from "#test/sleeping-machine.ts";

const ENGINES = {
  Codex: "codex:gpt-5.5",
  "Claude Code": "claude-code:sonnet",
  Ollama: "api:custom-openai/scripted",
};
const REASON = "whether the hats have dried";

describeWith(["Codex and Claude Code", "clocks that a test can move"], "a wake-up", () => {
  test.each(Object.entries(ENGINES))(
    "that %s set goes on with the thread, also after a night with the lid closed, and once",
    async (_, engineId) => {
      const machine = await sleepingMachine();
      // In the order in which the talk reaches them, which the search below relies on.
      const answers: [heard: string, step: ModelStep][] = [
        ["Make hats", { tools: [{ tool: "thread_wakeup", input: { delaySeconds: 3_600, reason: REASON } }] }],
        ["End your turn now", { text: "They dry for an hour." }],
        [`You asked to be woken for: ${REASON}`, { text: "They have dried." }],
      ];
      const { controller, projectId } = await controllerWithAgents(
        ({ body }) => {
          const said = JSON.stringify(body);
          // A request repeats the talk so far, so the last one holds all three cues. Searching
          // from the end finds the newest, where searching from the start would set the wake-up
          // again and again.
          return answers.findLast(([heard]) => said.includes(heard))?.[1];
        },
        { variables: await machine.controllerVariables() },
      );
      onTestFinished(() => controller.kill());
      const conversation = new Conversation(controller);
      const { threadId } = conversation;
      const intent = { prompt: "Make hats", engineId, mode: "implementing" };
      const start = { threadId, projectId, place: "directory", intent };
      const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
      conversation.follow(firstRun.id);
      await conversation.ended(firstRun.id);
      expect(await conversation.endOf(firstRun.id)).toEqual(["done", null, "They dry for an hour."]);
      const pending = async () =>
        (await controller.request<{ wakeups: WakeupView[] }>("wakeupsList", { threadId })).wakeups;
      // The wake-up outlives the run that set it, and is good for a single run.
      expect(await pending()).toMatchObject([{ kind: "wakeup", reason: REASON, maxRuns: 1 }]);

      // Counted in minutes: nine hours asleep less the one hour asked for gives the "8h" expected
      // below.
      await machine.sleep(9 * 60);
      const runs = async () =>
        (await controller.request<{ runs: ConversationRun[] }>("loadConversation", { threadId })).runs;
      // The run has an id that the test didn't choose, so it is found as the one that isn't the
      // first.
      const woken = await vi.waitUntil(async () => (await runs()).find(({ id }) => id !== firstRun.id));
      await conversation.ended(woken.id);
      expect(await conversation.endOf(woken.id)).toEqual(["done", null, "They have dried."]);
      expect(woken.prompt).toContain("This is late by 8h");
      expect(woken.mode).toBe("implementing");
      // Another hour, as long as the first delay, in which a wake-up that repeats would show
      // itself as a third run.
      await machine.sleep(60);
      expect([await pending(), (await runs()).length]).toEqual([[], 2]);
    },
  );
});
