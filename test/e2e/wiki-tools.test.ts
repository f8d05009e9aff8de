/*
 * Saves a page of 6,000 lines through the controller, then has each engine read and patch it under
 * a scripted model, and compares the stored text as a whole. The script is a queue: each model
 * request takes the next step, and the update step finds its base revision in the very request
 * that it answers.
 */
import { expect, test } from "vitest";
import type { WikiRead } from "#ipc/wiki.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelRequest, ModelStep } from "#test/model-server.ts";

const ENGINES = {
  Codex: "codex:gpt-5.5",
  "Claude Code": "claude-code:sonnet",
};

/** The revision that the model was told last. */
function latestRevision({ body }: ModelRequest): string {
  // The body is turned into JSON once more, so a tool result in it has escaped quotes, as in
  // `\"revision\":\"` before the 40 hex digits. The character class takes such backslashes,
  // quotes, colons and spaces in any mix.
  const told = JSON.stringify(body).matchAll(/(?:currentCommit|revision)[\\": ]+([0-9a-f]{40})/g);
  // A request may repeat earlier results, so the last match counts.
  return Array.from(told, ([, revision]) => revision!).at(-1) ?? "";
}

const patch = "*** Begin Patch\n*** Update File: page.md\n@@\n-Line 2\n+Line two\n*** End Patch";

describeWith("Codex and Claude Code", "the wiki", () => {
  test.each(Object.entries(ENGINES))("is read and changed by %s, long pages too", async (_, engineId) => {
    const lines = Array.from({ length: 6_000 }, (_, index) => `Line ${index + 1}`);
    const steps: ((request: ModelRequest) => ModelStep)[] = [
      () => ({ tools: [{ tool: "wiki_read_page", input: { path: "notes" } }] }),
      (request) => ({
        tools: [
          {
            tool: "wiki_update_page",
            input: { path: "notes", operation: "update", baseRevision: latestRevision(request), patch },
          },
        ],
      }),
      () => ({ text: "Done." }),
    ];
    // A request after the third finds the queue empty and gets undefined.
    const { controller, projectId, server } = await controllerWithAgents((request) => steps.shift()?.(request));
    const scope = { kind: "project", projectId };
    // The page doesn't exist yet, so its first save builds on the head of the whole space.
    const { space } = await controller.request<{ space: { head: string } }>("openWiki", { scope });
    const page = { scope, path: "notes" };
    await controller.request("saveWiki", { ...page, markdown: lines.join("\n"), baseRevision: space.head });

    const conversation = new Conversation(controller);
    const { threadId } = conversation;
    const intent = { prompt: "Mend the notes", engineId, mode: "implementing" };
    const start = { threadId, projectId, place: "directory", intent };
    const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
    conversation.follow(firstRun.id);
    await conversation.ended(firstRun.id);

    // The engine keeps from the model what it can't take at once.
    expect(JSON.stringify(server.prompts.at(-1)!.body)).not.toContain("characters left out");
    lines[1] = "Line two";
    expect((await controller.request<WikiRead>("readWiki", page)).markdown).toBe(lines.join("\n"));
  });
});
