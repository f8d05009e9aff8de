/*
 * Runs the forum operations on a temporary controller and checks their answers, what the
 * forum-posted callback hears and what the database then holds. Each test gets its own controller,
 * project and callback spy from one set-up function. Its ask helper sends the input through run
 * and parses the answer with the request's reply schema, so an answer that does not fit fails the
 * test. Within a test the order counts: a topic is created first, and later calls use its ids or
 * the mention ids that the spy received.
 */
import { expect, test, vi } from "vitest";
import type { z } from "zod";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import { MOST_TOPIC_POSTS, MOST_WAITING_ON, forum as operations } from "#ipc/forum.ts";
import { addProject } from "#test/projects.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { failureReply } from "./failure-reply.ts";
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
    // The first name picks the reply schema and the second the handler. The types do not tie them
    // together, so a caller has to pass a matching pair.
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
  // This is still the one call made for the new topic: a reply that mentions no one adds none.
  expect(wake).toHaveBeenCalledTimes(1);

  await ask("forum.editPost", "editForumPost", { postId, body: "What would it cost?" });
  // The history holds the text that was replaced, not the current one, so a single edit leaves a
  // single entry.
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
  // Closing was silent, but opening the topic again calls back, even with no mention pending.
  expect(wake.mock.lastCall).toEqual([topicId, { pending: [], notice: null }]);
  await ask("forum.setPinned", "setForumTopicPinned", { topicId, pinned: true });
  // The topic has two posts and a reply count of 1, because the opening post is not a reply.
  expect(await ask("forum.list", "listForumTopics", { projectId })).toMatchObject([{ pinned: true, replyCount: 1 }]);
  const { targets } = await ask("forum.mentionables", "forumMentionables", {});
  expect(targets.map(({ name }) => name)).toEqual(["Researcher", "Designer", "Reviewer", "Writer"]);
});

test("a file comes back as it was attached, and one that cannot be shown changes nothing", async () => {
  const { ask, controller, projectId } = await forum();
  // The text "a,b" is three bytes, and it is that size, not the length of its base64 form, that
  // the metadata must report.
  const file = { projectId, filename: "Numbers.csv", mediaType: "text/csv", data: btoa("a,b") };
  const { id } = await ask("forum.uploadAttachment", "uploadForumAttachment", file);
  // The name comes back in lower case.
  const described = { filename: "numbers.csv", mediaType: "text/csv" };
  const read = (metadataOnly: boolean) => run(controller, "forumAttachment", { id, metadataOnly }, null);
  expect(await read(true)).toEqual({ ...described, byteSize: 3 });
  expect(await read(false)).toEqual({ ...described, data: file.data });

  // It calls run directly because the raw error is wanted, to be put through failureReply. Had the
  // upload gone through, its answer would lack the error and the match would fail.
  const refused = run(controller, "uploadForumAttachment", { ...file, mediaType: "text/css" }, null);
  expect(await refused.catch((error) => failureReply("uploadForumAttachment", error))).toMatchObject({
    error: expect.stringMatching(/^Unsupported attachment type/),
    acceptance: "rejected",
  });
});

test("a specialist's turn begins once, in a thread that no list shows", async () => {
  const { ask, controller, projectId, wake } = await forum();
  const topic = { projectId, title: "Offline", topicType: "question", body: "@writer, describe it" };
  const { topicId } = await ask("forum.createTopic", "createForumTopic", topic);
  // The mention's id is learned from the callback alone, so the topic must be created before
  // anything can be claimed.
  const [mentionId] = wake.mock.lastCall![1].pending;
  const claimedAt = controller.forumMentions.claim(mentionId)!.claimedAt!;
  // The time of the claim goes along with the mention, and a turn begins only if it is the time
  // that the claim was given.
  const begin = (claim = claimedAt) =>
    controller.startForumTurn({ mentionId, claimedAt: claim, projectId, slug: "writer", prompt: "Go" });
  const rows = () => controller.database.sqlite.prepare("SELECT id, bot_slug AS bot FROM runs").all();

  // A wrong claim time is answered with null, not an error, and leaves no run behind.
  expect(await begin("earlier")).toBeNull();
  expect(rows()).toEqual([]);
  const started = await begin();
  // The right claim works once; a second try with the same values gives null and adds no second
  // run.
  expect(await begin()).toBeNull();
  expect(rows()).toEqual([{ id: started!.runId, bot: "writer" }]);
  // The thread is left out of the list but can still be fetched by its id.
  expect(controller.threads.list()).toEqual([]);
  expect(controller.threads.get(started!.threadId).title).toBe("Writer");
  expect(await ask("forum.get", "getForumTopic", { topicId })).toMatchObject({
    waitingOn: [{ botSlug: "writer", working: true, runId: started!.runId }],
  });
});

test("a topic is still shown when it has more posts, and waits for more answers, than a window takes", async () => {
  const { ask, controller, projectId } = await forum();
  const topic = { projectId, title: "Long", topicType: "status", body: "First" };
  const { topicId } = await ask("forum.createTopic", "createForumTopic", topic);
  const { database, forumMentions } = controller;
  // The rows go straight into the table, which spares a call for each post. They share the
  // created_at '9', which as text sorts after an ISO date that begins with 2.
  const insert = database.sqlite.prepare(
    "INSERT INTO forum_posts (id, topic_id, body, author_bot_slug, created_at) VALUES (?, ?, ?, 'writer', '9')",
  );
  const summons = { projectId, topicId, postId: null, slug: "writer", byline: { userId: "me" }, depth: 0 } as const;
  // With the opening post there is one post more than the limit, and the second loop, which counts
  // from 0 up to and including its limit, also makes one too many.
  database.transaction(() => {
    for (let post = 1; post <= MOST_TOPIC_POSTS; post++) insert.run(crypto.randomUUID(), topicId, `Post ${post}`);
    for (let turn = 0; turn <= MOST_WAITING_ON; turn++)
      forumMentions.insert({ ...summons, triggerKind: "mention", status: "pending", detail: null });
  });
  const { posts, waitingOn } = await ask("forum.get", "getForumTopic", { topicId });
  // The opening post is the one that drops out. Were the limit 3, "First" would go and "Post 1" to
  // "Post 3" would remain, oldest first.
  expect([posts[0]!.body, posts.at(-1)!.body]).toEqual(["Post 1", `Post ${MOST_TOPIC_POSTS}`]);
  expect(waitingOn).toHaveLength(MOST_WAITING_ON);
});
