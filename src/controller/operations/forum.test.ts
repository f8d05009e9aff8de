import { expect, test, vi } from "vitest";
import type { z } from "zod";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import { forum as operations } from "#ipc/forum.ts";
import { addProject } from "#test/projects.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { run } from "./run.ts";

type Name = keyof typeof operations;
type Reply<Asked extends Name> = z.output<(typeof operations)[Asked]["reply"]>;

async function forum() {
  const controller = await temporaryController();
  const { id: projectId } = await addProject(controller.database, await temporaryFolder());
  const wake = vi.fn();
  controller.onForumPosted(wake);
  return {
    controller,
    projectId,
    wake,
    ask: async <Asked extends Name>(name: Asked, operation: ControllerOperation, input: object) =>
      operations[name].reply.parse(await run(controller, operation, input, null)) as Reply<Asked>,
  };
}

test("the window gets every answer of the forum in the form that it takes", async () => {
  const { ask, projectId, wake } = await forum();
  const topic = { projectId, title: "Offline mode", topicType: "question", body: "What would it need, @researcher?" };
  const { topicId, postId } = await ask("forum.createTopic", "createForumTopic", topic);
  expect(wake.mock.lastCall).toEqual([topicId, { pending: [expect.any(String)], notice: null }]);
  expect(await ask("forum.reply", "replyForumTopic", { topicId, body: "Take your time." })).toEqual({
    postId: expect.any(String),
  });
  expect(wake).toHaveBeenCalledTimes(1);

  await ask("forum.editPost", "editForumPost", { postId, body: "What would it cost?" });
  expect(await ask("forum.postHistory", "forumPostHistory", { postId })).toMatchObject([{ body: topic.body }]);
  const thumbsUp = { postId, emoji: "👍" };
  expect(await ask("forum.toggleReaction", "toggleForumReaction", thumbsUp)).toEqual({ reacted: true });
  expect(await ask("forum.get", "getForumTopic", { topicId })).toMatchObject({
    title: "Offline mode",
    posts: [{ body: "What would it cost?", reactions: [{ count: 1, reactedByMe: true }] }, { reactions: [] }],
    waitingOn: [{ botSlug: "researcher", working: false, askedByBotSlug: null }],
  });

  await ask("forum.setState", "setForumTopicState", { topicId, state: "closed" });
  expect(wake).toHaveBeenCalledTimes(1);
  await ask("forum.setState", "setForumTopicState", { topicId, state: "open" });
  expect(wake.mock.lastCall).toEqual([topicId, { pending: [], notice: null }]);
  await ask("forum.setPinned", "setForumTopicPinned", { topicId, pinned: true });
  expect(await ask("forum.list", "listForumTopics", { projectId })).toMatchObject([{ pinned: true, replyCount: 1 }]);
  const { targets } = await ask("forum.mentionables", "forumMentionables", {});
  expect(targets.map(({ name }) => name)).toEqual(["Researcher", "Designer", "Reviewer", "Writer"]);
});
