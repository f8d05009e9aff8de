/*
 * Asks a question in the forum that mentions two specialists, and expects one post from each,
 * written by a real agent whose model is scripted. The script keeps no state: turnOf reads from
 * each request who is asking and whether that one has already posted. Afterwards neither
 * workspaces nor containers may be left.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { LocalForumTopicReply } from "#ipc/forum.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { docker, removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelRequest, ModelScript } from "#test/model-server.ts";

const ENGINES = { Codex: "codex:gpt-5.5", "Claude Code": "claude-code:sonnet" };

/** Whose turn it is that asks the model, and whether it has replied to the topic. */
function turnOf({ body }: ModelRequest): { who: string; replied: boolean } {
  const asked = JSON.stringify(body);
  // The request may hold JSON inside JSON, so the second pattern lets backslashes stand between
  // the words: both status":"posted and status\":\"posted match. "Researcher turn — " gives who
  // "Researcher", and no match gives "".
  return { who: /([A-Z][a-z]+) turn — /.exec(asked)?.[1] ?? "", replied: /status[\\": ]+posted/.test(asked) };
}

async function forumWithAgents(engineId: string, script: ModelScript) {
  // Then what is left over is looked for every few seconds.
  const variables = { TARN_LOCAL_IDLE_SLEEP_SECONDS: "20" };
  const { controller, dataDir, projectId, server } = await controllerWithAgents(script, { variables });
  // The controller goes first, so that it cannot start another container while they are being
  // removed.
  onTestFinished(async () => {
    await controller.kill();
    await removeContainersOf(dataDir);
  });
  const defaultModelSelection = { kind: "model", engineId };
  // Has to precede the first topic, as createForumTopic is sent no engine of its own.
  await controller.request("setSetting", { key: "conversation-preferences", value: { defaultModelSelection } });
  const topic = { projectId, title: "Wool", topicType: "question" };
  return {
    server,
    dataDir,
    ask: async (body: string) =>
      (await controller.request<{ topicId: string }>("createForumTopic", { ...topic, body })).topicId,
    topic: (topicId: string) => controller.request<LocalForumTopicReply>("getForumTopic", { topicId }),
  };
}

describeWith(["Codex and Claude Code", "a Docker engine"], "specialists in the forum", () => {
  test.each(Object.entries(ENGINES))("answer with %s, and leave nothing behind", async (_, engineId) => {
    const { ask, dataDir, topic } = await forumWithAgents(engineId, (request) => {
      const { replied, who } = turnOf(request);
      // Once the reply's result is part of the conversation the turn ends with plain text;
      // otherwise the model would post again and again.
      return replied
        ? { text: "Done." }
        : { tools: [{ tool: "forum_reply", input: { markdown: `The ${who} says wool.` } }] };
    });
    const topicId = await ask("@researcher @writer wool or felt?");
    await expect.poll(async () => (await topic(topicId)).waitingOn).toEqual([]);
    const posts = (await topic(topicId)).posts.map(({ author, body }) => `${author.botSlug}: ${body}`);
    // Sorted because either specialist may finish first. The person's own post has a null botSlug,
    // which the template turns into "null".
    expect(posts.sort()).toEqual([
      "null: @researcher @writer wool or felt?",
      "researcher: The Researcher says wool.",
      "writer: The Writer says wool.",
    ]);
    await expect.poll(() => readdir(join(dataDir, "workspaces"))).toEqual([]);
    // Stopped containers count too, hence -a. Without --no-trunc a long mount path would be cut
    // short and the search for dataDir could miss it.
    expect(docker("ps", "-a", "--no-trunc", "--format", "{{.Mounts}}")).not.toContain(dataDir);
  });
});
