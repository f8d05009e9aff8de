/*
 * Checks how a posted comment becomes one bridge request and how the stored records come back,
 * with a scripted bridge that gives the answers and keeps what it was sent. The first test follows
 * a post that succeeds; the second covers inputs refused locally and a refusal that comes from the
 * bridge. Both start from the same thread, submission and text.
 */
import { expect, test } from "vitest";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { createCommentsService } from "./comment-service.ts";

const threadId = crypto.randomUUID();
const submissionId = crypto.randomUUID();
const post = { threadId, submissionId, body: "@gpt-5 is this right?" };

test("a comment is sent with what it has and comes back with the reply that will answer it", async () => {
  const stored = {
    id: submissionId,
    threadId,
    source: "comment" as const,
    authorExternalId: null,
    authorName: "Ada",
    authorAvatarUrl: null,
    body: post.body,
    occurredAt: "2026-03-01T10:00:00.000Z",
    attachments: [] as [],
    metadata: {},
  };
  const consultation = { ...stored, id: crypto.randomUUID(), authorExternalId: "codex:gpt-5" };
  const bridge = scriptedBridge({ "threads.comment": () => ({ comment: stored, consultation }) });
  const mention = { engineId: "codex:gpt-5", handle: "gpt-5", name: "GPT-5" };

  const posted = await createCommentsService(bridge).comment({
    ...post,
    attachments: [],
    mentionedUserIds: [],
    parentCommentId: undefined,
    mentionedModel: mention,
  });

  // Strict equality also counts keys that hold undefined, so the undefined parent and the empty
  // lists must be left out of the request altogether. The mention loses its name on the way.
  expect(bridge.requests("threads.comment")).toStrictEqual([
    { ...post, mentionedModel: { engineId: "codex:gpt-5", handle: "gpt-5" } },
  ]);
  const occurredAt = new Date("2026-03-01T10:00:00.000Z");
  expect(posted).toEqual({ comment: { ...stored, occurredAt }, consultation: { ...consultation, occurredAt } });
});

test("what this device can't post is refused before anything is sent, and a refusal keeps its sentence", async () => {
  const bridge = scriptedBridge({ "threads.comment": () => fail("rejected", "Thread not found.") });
  const { comment } = createCommentsService(bridge);

  await expect(comment({ ...post, mentionedUserIds: [threadId] })).rejects.toThrow("There is nobody else to mention");
  await expect(comment({ ...post, attachments: [{}] })).rejects.toThrow("cannot include attachments");
  // Still empty after two refusals, because both checks run before the call goes out.
  expect(bridge.calls).toEqual([]);
  await expect(comment(post)).rejects.toThrow("Thread not found.");
});
