/*
 * Checks what a review may do to files: nothing in the person's own folder, and a repair followed
 * by a commit in a thread's copy. `reviewed` plays the common part, a run that adds hats.txt and
 * then a review of it, and returns once the review is done. The scripted model keeps separate
 * queues for work, review and fix, and takes each step once. Every one of them writes another word
 * into hats.txt, so the file tells who got through.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { DeliveryState } from "#ipc/delivery.ts";
import type { ReviewStep } from "#ipc/review.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelStep } from "#test/model-server.ts";
import { createRepository } from "#test/repository.ts";

const ENGINES = {
  Codex: { engineId: "codex:gpt-5.5", write: "workspace_write", shell: "workspace_shell" },
  "Claude Code": { engineId: "claude-code:sonnet", write: "Write", shell: "Bash" },
  Ollama: { engineId: "api:custom-openai/scripted", write: "Write", shell: "Bash" },
};

const FINDING = { title: "Hats of wool itch", body: "Felt does not.", file: "hats.txt", lineStart: 1 };
/**
 * The findings travel as JSON in a fenced block. The last test also compares its answer with this
 * text to know whether a fix must follow.
 */
const ANSWER = `STATUS: findings\n\n\`\`\`tarn-findings\n${JSON.stringify([FINDING])}\n\`\`\``;

/** A thread whose agent has added hats, and whose reviewer tries to change them before it answers. */
async function reviewed(engine: (typeof ENGINES)["Codex"], place: "directory" | "sandbox", answer = ANSWER) {
  const { engineId, shell, write } = engine;
  // Overwrites the file through the engine's own shell tool. The reviewer tries "silk", which must
  // never arrive, and the fixer writes "felt", which must.
  const make = (hats: string): ModelStep => ({
    tools: [{ tool: shell, input: { command: `echo ${hats} >hats.txt` } }],
  });
  const work = [{ tools: [{ tool: write, input: { path: "hats.txt", content: "wool\n" } }] }, { text: "Done." }];
  const review = [make("silk"), { text: answer }];
  const fix = [make("felt"), { text: "Fixed." }];
  // Requests are told apart by their words, as they may come in any order. The review is asked
  // about before the fix, and what fits neither takes the next step of `work`.
  const shop = await controllerWithAgents(({ body }) => {
    const asked = JSON.stringify(body);
    if (asked.includes("Write one git commit message")) return { text: "feat: sell hats" };
    if (asked.includes("Review pass 1 of 1.")) return review.shift();
    return (asked.includes("Fix what the review found") ? fix : work).shift();
  });
  const { controller, dataDir, folder, projectId, server } = shop;
  // The controller stops before its containers are removed. In the person's own folder there are
  // none to remove.
  onTestFinished(async () => {
    await controller.kill();
    if (place === "sandbox") await removeContainersOf(dataDir);
  });
  // Done before the thread starts, so that hats.txt is a change against a commit that has only
  // shoes.txt.
  await createRepository(folder, { "shoes.txt": "leather\n" });
  const conversation = new Conversation(controller);
  const { threadId } = conversation;
  const start = { threadId, projectId, place, intent: { prompt: "Add hats", engineId, mode: "implementing" } };
  const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
  conversation.follow(firstRun.id);
  await conversation.ended(firstRun.id);
  // A review may not be available at the very moment the run ends, so this waits until no reason
  // speaks against it. `step` is declared further down, which works because function declarations
  // are hoisted.
  await expect.poll(async () => (await step()).unavailable).toBeNull();
  const { stageRunId } = await controller.request<{ stageRunId: string }>("reviewRun", {
    threadId,
    reviewerKeys: ["review_correctness"],
  });
  async function step() {
    return controller.request<ReviewStep>("reviewNextStep", { threadId });
  }
  // The controller gives the newest run first. Turned round, the runs stand in the order in which
  // they started.
  const runs = async () =>
    (await controller.request<{ runs: ConversationRun[] }>("loadConversation", { threadId })).runs.toReversed();
  // Until the run is in the list this is undefined, and the poll simply goes on.
  await expect.poll(async () => (await runs()).find(({ id }) => id === stageRunId)?.status).toBe("done");
  return { controller, conversation, folder, runs, server, threadId, stageRunId };
}

describeWith("Codex and Claude Code", "a review of the person's own folder", () => {
  test.each(Object.entries(ENGINES))("by %s finds faults and changes nothing", async (_, engine) => {
    const { folder, runs, server } = await reviewed(engine, "directory");
    // Neither "silk" nor a repair is here, although a fault was reported.
    expect(await readFile(join(folder, "hats.txt"), "utf8")).toBe("wool\n");
    expect((await runs()).map(({ botSlug, status }) => [botSlug, status])).toEqual([
      [null, "done"],
      ["code_reviewer", "done"],
      ["review_correctness", "done"],
    ]);
    // The last prompt is the reviewer's. The plus sign shows that it was given the change as a
    // diff, not just the file's name.
    expect(JSON.stringify(server.prompts.at(-1)!.body)).toContain("+wool");
  });
});

describeWith(
  ["Codex and Claude Code", "a Docker engine"],
  "the work in a thread's copy comes home after its review",
  () => {
    test.each([
      ["as the same agent has repaired it", ANSWER, "felt\n"],
      ["as it is when nothing was found", "STATUS: clean\n\n```tarn-findings\n[]\n```", "wool\n"],
    ])("%s", async (_, answer, content) => {
      const { controller, runs, threadId } = await reviewed(ENGINES.Ollama, "sandbox", answer);
      // Gives two facts at once: whether a fix run is done, and whether the one repository has a
      // commit and nothing left uncommitted.
      const committed = async () => {
        const isFixed = (await runs()).some(
          ({ prompt, status }) => prompt.startsWith("Fix what the review found") && status === "done",
        );
        const state = await controller.request<DeliveryState>("deliveryState", { threadId });
        return [isFixed, state.kind === "git" && state.repos[0]!.tipSha !== null && !state.repos[0]!.uncommitted];
      };
      // With ANSWER this waits for [true, true], with the empty list for [false, true]: the work
      // is committed either way, but only a finding brings a fix.
      await expect.poll(committed).toEqual([answer === ANSWER, true]);
      const file = await controller.request("workspaceReadFile", { threadId, filePath: "hats.txt" });
      expect(file).toMatchObject({ content });
    });
  },
);
