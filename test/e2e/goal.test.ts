/*
 * Has a scripted agent pursue a goal of two criteria while claiming too early that both are met,
 * so that only the verifiers' verdicts can send it into a second turn. pursued sets up the thread,
 * waits until the goal is over and hands back what the tests compare. One test runs in the folder
 * itself with three engines, the other in a copy, where the work must end up in a commit.
 */
import { randomUUID } from "node:crypto";
import { readdir } from "node:fs/promises";
import { expect, onTestFinished, test } from "vitest";
import type { GoalView } from "#ipc/goals.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelStep } from "#test/model-server.ts";
import { createRepository, runGit } from "#test/repository.ts";

/**
 * The engines call their tools by different names, so the script takes the names from here.
 */
const ENGINES = {
  Codex: { engineId: "codex:gpt-5.5", write: "workspace_write", shell: "workspace_shell" },
  "Claude Code": { engineId: "claude-code:sonnet", write: "Write", shell: "Bash" },
  Ollama: { engineId: "api:custom-openai/scripted", write: "Write", shell: "Bash" },
};

/**
 * The text after the blank line is the verdict's evidence: it comes back in the goal's criteria
 * and, for a failed one, in a later prompt.
 */
const judged = (verdict: string, found: string): ModelStep => ({
  text: `STRATEGY: command-verifiable\nVERDICT: ${verdict}\n\n${found}`,
});

/** A thread whose agent makes one hat a turn and says each time that it has made both, until its goal is over. */
async function pursued({ engineId, shell, write }: (typeof ENGINES)["Codex"], place: "directory" | "sandbox") {
  // Both criteria are reported as done in each turn, although the first turn has written wool.txt
  // alone.
  const progress = { criteria: [1, 2].map((ordinal) => ({ ordinal, done: true })) };
  const turn = (hat: string): ModelStep[] => [
    { tools: [{ tool: write, input: { path: `${hat}.txt`, content: "A hat" } }] },
    { tools: [{ tool: "report_goal_progress", input: progress }] },
    { text: "Both are done." },
  ];
  // The first match wins, so "" stands last and serves the opening turn. In order: wool is made,
  // criterion 1 is proven and 2 is not, felt is made, and both are proven. That makes two turns
  // and four checks.
  const scripts: [words: string, steps: ModelStep[]][] = [
    ["Write one git commit message", [{ text: "feat: sell hats" }]],
    ["Criterion 1 of 2", [judged("proven", "Wool is there."), judged("proven", "Wool is still there.")]],
    [
      "Criterion 2 of 2",
      [
        { tools: [{ tool: shell, input: { command: place === "directory" ? "touch felt.txt" : "ls" } }] },
        judged("not_proven", "Felt is missing."),
        judged("proven", "Felt is there."),
      ],
    ],
    ["Continue toward this thread's standing goal", turn("felt")],
    ["", turn("wool")],
  ];
  const { controller, dataDir, folder, projectId, server } = await controllerWithAgents(({ body }) => {
    const asked = JSON.stringify(body);
    // "" matches any request, so an entry is always found; shift uses its steps up one by one.
    return scripts.find(([words]) => asked.includes(words))![1].shift();
  });
  // The test in the folder itself does not require a Docker engine, so containers are looked for
  // only after a sandbox run.
  onTestFinished(async () => {
    await controller.kill();
    if (place === "sandbox") await removeContainersOf(dataDir);
  });
  await createRepository(folder, { "shoes.txt": "leather\n" });
  const threadId = randomUUID();
  const prompt = "/goal Sell hats\nDone when:\n- there is a hat of wool\n- there is one of felt";
  const intent = { prompt, engineId, mode: "implementing" };
  await controller.request("startThread", { threadId, projectId, place, intent });
  const read = async () => (await controller.request<{ goal: GoalView }>("goalsGet", { threadId })).goal;
  // Waits for any end, not just for success, so that a goal that stopped early shows its state in
  // the caller's comparison instead of a timeout.
  await expect.poll(async () => (await read()).state).not.toBe("pursuing");
  const runs = async () => {
    const conversation = await controller.request<{ runs: ConversationRun[] }>("loadConversation", { threadId });
    return conversation.runs.map(({ botSlug, status }) => `${botSlug ?? "agent"} ${status}`).toSorted();
  };
  // The goal is final by now, but runs is passed on as a function, since further runs such as the
  // commit may still follow.
  return { folder, goal: await read(), runs, server };
}

describeWith("Codex and Claude Code", "a goal", () => {
  test.each(Object.entries(ENGINES))(
    "is pursued by %s until independent checks, which only read, have proven each criterion",
    async (_, engine) => {
      const { folder, goal, runs, server } = await pursued(engine, "directory");
      const { criteria, state, stopReason, turnsUsed } = goal;
      expect([state, stopReason, turnsUsed]).toEqual(["achieved", "all criteria proven", 2]);
      // The evidence is that of the second round: a criterion already proven is checked again, and
      // the newer finding replaces the older.
      expect(criteria.map(({ evidence }) => evidence)).toEqual(["Wool is still there.", "Felt is there."]);
      expect(await readdir(folder)).toEqual(expect.arrayContaining(["felt.txt", "wool.txt"]));
      // The verifier's finding has to reach the model, or the second turn would not know what was
      // lacking.
      expect(server.prompts.some(({ body }) => JSON.stringify(body).includes("Verifier: Felt is missing."))).toBe(true);
      // Sorted by name rather than by time, so the order in which the checks finish does not
      // matter.
      expect(await runs()).toEqual(["agent done", "agent done", ...Array(4).fill("goal_verifier done")]);
    },
  );
});

describeWith(["Codex and Claude Code", "a Docker engine"], "a goal", () => {
  test("in a copy has its work committed once it is achieved", async () => {
    const { folder, goal, runs } = await pursued(ENGINES.Codex, "sandbox");
    expect(goal.state).toBe("achieved");
    await expect.poll(runs).toContain("commit done");
    // With --all the commit is found on whatever branch it was made. The newest comes first, its
    // files in order of path, and the exact comparison rules out a third commit.
    const log = () => runGit(folder, "log", "--all", "--name-only", "--format=%s");
    await expect.poll(log).toBe("feat: sell hats\n\nfelt.txt\nwool.txt\nFirst\n\nshoes.txt\n");
  });
});
