/*
 * Drives the forum store through `temporaryForum`, which gives each test its own forum, a clock
 * that moves only by hand and helpers that open topics and begin turns. The tests follow a post
 * from storing to listing, editing and reactions, and check what is undone or refused when a step
 * fails. Times are exact to the millisecond, so the order of topics and versions can be foretold.
 */
import { expect, test, vi } from "vitest";
import { temporaryForum } from "#test/forum.ts";

test("lists the pinned topics first, then those with the newest posts, with who wrote last", async () => {
  const { clock, forum, open, person, projectId } = await temporaryForum();
  const titles = (search = {}) => forum.list({ projectId, ...search }).map(({ title }) => title);
  const old = open("It costs 100% of a day", "Old");
  open("It costs 1000 days", "Same time");
  // The first two topics share one instant, so only the order of insertion separates them. This
  // millisecond puts the third ahead by time.
  clock.now += 1;
  const { topicId } = open("a_b", "New");
  expect(titles()).toEqual(["New", "Same time", "Old"]);

  forum.setPinned({ topicId: old.topicId, pinned: true });
  forum.setState({ topicId, state: "answered" });
  clock.now += 1;
  forum.reply({ topicId, body: "Done", author: { botSlug: "writer" } });
  expect(forum.list({ projectId })).toMatchObject([
    { title: "Old", pinned: true, replyCount: 0, lastReplyAuthor: null, author: { ...person, name: null } },
    { title: "New", replyCount: 1, lastReplyAuthor: { userId: null, botSlug: "writer", name: "Writer" } },
    { title: "Same time" },
  ]);
  // The spaces are trimmed and the percent sign is taken literally. As a wildcard it would also
  // find "It costs 1000 days".
  expect(titles({ search: " 100% " })).toEqual(["Old"]);
  expect(titles({ search: "A_B" })).toEqual(["New"]);
  // A blank search counts as none, so only the state filters here.
  expect(titles({ search: " ", state: "open" })).toEqual(["Old", "Same time"]);
  expect(titles({ topicType: "finding" })).toEqual([]);
});

test("a specialist's answer is posted once, however often it is sent", async () => {
  const { begin, forum, mentions, open } = await temporaryForum();
  const { topicId, summons } = open("@researcher, how?");
  const onStored = vi.fn();
  forum.onStored = onStored;
  const turn = begin(summons.pending[0]!);
  const { postId } = turn.reply("So. @writer, write it down.");
  expect(mentions.get(turn.id)).toMatchObject({ status: "answered", replyPostId: postId });
  // The repeat gives the first post's id and summons nobody again, and `onStored` has heard of one
  // post.
  expect(turn.reply("So. @writer, write it down.")).toEqual({ postId, summons: { pending: [], notice: null } });
  expect(onStored.mock.calls).toMatchObject([[{ postId, kind: "reply", opensTopic: false }]]);
  expect(forum.get(topicId, null).posts).toMatchObject([{}, { sourceRunId: turn.runId }]);

  const writer = begin(mentions.startable()[0]!.id);
  mentions.settle(writer.id, "failed", "It took too long.");
  expect(() => writer.reply("Late")).toThrow("This specialist turn is no longer running.");
  expect(forum.get(topicId, null).posts).toHaveLength(2);
});

test("a post that cannot summon is stored, one whose summons fails is not", async () => {
  const { forum, mentions, open, person } = await temporaryForum();
  const { topicId } = open();
  const post = { topicId, body: "@writer", author: person };
  // Two ways to stay quiet: an interim post in an open topic, then an ordinary one in a closed
  // topic.
  forum.reply({ ...post, kind: "interim_ack" });
  forum.setState({ topicId, state: "closed" });
  forum.reply(post);
  expect(mentions.forTopic(topicId)).toEqual([]);

  forum.setState({ topicId, state: "open" });
  forum.onPost = () => {
    throw new Error("No.");
  };
  // The hook throws inside the transaction, which takes the inserted post with it. The three that
  // remain are the opening post and the two quiet ones.
  expect(() => forum.reply(post)).toThrow("No.");
  expect(forum.get(topicId, null).posts).toHaveLength(3);
});

test("keeps what stood in a post before each edit, byte for byte", async () => {
  const { clock, forum, open, person } = await temporaryForum();
  const first = "\0Half \ud83d\r\n--- a\n\n";
  const { topicId, postId } = open(first);
  const edit = (body: string, userId = person.userId) => forum.editPost({ postId, body, userId });
  const stored = forum.get(topicId, null).posts[0]!.body;
  expect(stored).toBe("Half \ufffd\r\n--- a\n\n");
  const long = Array.from({ length: 3_000 }, (_, line) => line % 7).join("\n");
  // Three edits leave two versions: "Short " is stored as "Short", which changes nothing. Each
  // version bears the time at which it was replaced, so the long text, written at .001, shows
  // .002.
  for (const body of [` ${long}\n`, "Short", "Short "]) {
    clock.now += 1;
    edit(body);
  }
  expect(forum.postHistory(postId)).toEqual([
    { body: long, editedAt: "2026-01-01T00:00:00.002Z" },
    { body: stored, editedAt: "2026-01-01T00:00:00.001Z" },
  ]);
  expect(() => edit(" \0 ")).toThrow("Post body must be between 1 and 64000 characters.");
  expect(() => edit("Mine", "other")).toThrow("Only the author can edit a post.");
});

test("counts each emoji of each user once, the most frequent first", async () => {
  const { forum, open } = await temporaryForum();
  const { topicId, postId } = open();
  const react = (emoji: string, userId: string) => forum.toggleReaction({ postId, emoji, userId }).reacted;
  // The last call takes back the fourth, so that emoji is missing from the counts below.
  expect([react("👀", "me"), react("👍", "me"), react("👍", "you"), react("🎉", "me"), react("🎉", "me")]).toEqual([
    true,
    true,
    true,
    true,
    false,
  ]);
  expect(forum.get(topicId, "you").posts[0]!.reactions).toEqual([
    { emoji: "👍", count: 2, reactedByMe: true },
    { emoji: "👀", count: 1, reactedByMe: false },
  ]);
});
