import { readdir } from "node:fs/promises";
import { expect, test } from "vitest";
import type { GoalView } from "#ipc/goals.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelStep } from "#test/model-server.ts";
import { createRepository } from "#test/repository.ts";

const ENGINES = {
  Codex: { engineId: "codex:gpt-5.5", write: "workspace_write", shell: "workspace_shell" },
  "Claude Code": { engineId: "claude-code:sonnet", write: "Write", shell: "Bash" },
  Ollama: { engineId: "api:custom-openai/scripted", write: "Write", shell: "Bash" },
};

const judged = (verdict: string, found: string) => ({
  text: `STRATEGY: command-verifiable\nVERDICT: ${verdict}\n\n${found}`,
});

describeWith("Codex and Claude Code", "a goal", () => {
  test.each(Object.entries(ENGINES))(
    "is pursued by %s until independent checks have proven each criterion",
    async (_, { engineId, shell, write }) => {
      const turn = (hat: string): ModelStep[] => [
        { tools: [{ tool: write, input: { path: `${hat}.txt`, content: "A hat" } }] },
        {
          tools: [
            { tool: "report_goal_progress", input: { criteria: [1, 2].map((ordinal) => ({ ordinal, done: true })) } },
          ],
        },
        { text: "Both are done." },
      ];
      const scripts: [words: string, steps: ModelStep[]][] = [
        ["Criterion 1 of 2", [judged("proven", "Wool is there."), judged("proven", "Wool is still there.")]],
        [
          "Criterion 2 of 2",
          [
            // It only reads, whatever it tries.
            { tools: [{ tool: shell, input: { command: "touch felt.txt; ls" } }] },
            judged("not_proven", "Felt is missing."),
            judged("proven", "Felt is there."),
          ],
        ],
        ["Continue toward this thread's standing goal", turn("felt")],
        ["", turn("wool")],
      ];
      const { controller, folder, projectId, server } = await controllerWithAgents(({ body }) => {
        const asked = JSON.stringify(body);
        return scripts.find(([words]) => asked.includes(words))![1].shift();
      });
      await createRepository(folder, { "shoes.txt": "leather\n" });
      const threadId = crypto.randomUUID();
      const prompt = "/goal Sell hats\nDone when:\n- there is a hat of wool\n- there is one of felt";
      const intent = { prompt, engineId, mode: "implementing" };
      await controller.request("startThread", { threadId, projectId, place: "directory", intent });
      const goal = async () => (await controller.request<{ goal: GoalView }>("goalsGet", { threadId })).goal;
      await expect.poll(async () => (await goal()).state).not.toBe("pursuing");

      const { criteria, state, stopReason, turnsUsed } = await goal();
      expect([state, stopReason, turnsUsed]).toEqual(["achieved", "all criteria proven", 2]);
      expect(criteria.map(({ evidence }) => evidence)).toEqual(["Wool is still there.", "Felt is there."]);
      // The first check had found no felt, and made none.
      expect(await readdir(folder)).toEqual(expect.arrayContaining(["felt.txt", "wool.txt"]));
      expect(server.prompts.some(({ body }) => JSON.stringify(body).includes("Verifier: Felt is missing."))).toBe(true);
      const { runs } = await controller.request<{ runs: ConversationRun[] }>("loadConversation", { threadId });
      expect(runs.map(({ botSlug, status }) => `${botSlug ?? "agent"} ${status}`).toSorted()).toEqual([
        "agent done",
        "agent done",
        ...Array(4).fill("goal_verifier done"),
      ]);
    },
  );
});
