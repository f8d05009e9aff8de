import { expect, test } from "vitest";
import type { ForumAuthor } from "../forum/author.ts";
import { decideBotMentionFrom, mentionHandlesForPost } from "./governor.ts";

const person = { userId: "me" };
const writer = { botSlug: "writer" };

type Case = { author: ForumAuthor; target?: string; depth?: number; posts?: number; turns?: number; thread?: number };

test.each<[string, Case, [reason: string, notice: RegExp | null] | null]>([
  ["the person's post", { author: person, posts: 0, turns: 19 }, null],
  ["a specialist that names itself", { author: writer, target: "writer", depth: 9 }, ["self_mention", null]],
  ["a chain at its deepest", { author: writer, depth: 3 }, null],
  ["a chain that is too deep", { author: writer, depth: 4 }, ["max_depth", /^This hand-off is 4 agents deep, /]],
  ["too many bot posts", { author: writer, posts: 6, turns: 20 }, ["max_consecutive", /^That's 6 agent replies /]],
  ["too many turns", { author: person, turns: 20 }, ["topic_daily_cap", /^This topic has used its 20 agent replies /]],
  ["a thread with too many", { author: writer, thread: 20 }, ["thread_daily_cap", /^The topics of the thread /]],
  ["the person, where a thread had too many", { author: person, thread: 20 }, null],
])(
  "a summons by %s",
  (_case, { author, target = "designer", depth = 0, posts = 1, turns = 1, thread = 1 }, refusal) => {
    const decision = decideBotMentionFrom({
      targetSlug: target,
      author,
      depth,
      disabled: false,
      consecutiveBotPosts: () => posts,
      turnsToday: () => turns,
      threadTurnsToday: () => thread,
    });
    const [reason, notice] = refusal ?? [];
    expect(decision).toEqual(
      refusal
        ? { dispatch: false, depth, reason, notice: notice && expect.stringMatching(notice) }
        : { dispatch: true, depth },
    );
  },
);

test("a post summons its first four handles, and whoever its answer returns to", () => {
  const summoned = (body: string, returned: string[]) =>
    mentionHandlesForPost(body, returned).map(({ handle, triggerKind }) => `${handle} ${triggerKind}`);
  expect(summoned("@a @b @c @d @writer", [])).not.toContain("writer mention");
  expect(summoned("@a @b @c @d @writer", ["writer"])).toContain("writer mention");
  expect(summoned("@a and `@b`", ["writer"])).toEqual(["a mention", "writer reply"]);
});
