/*
 * Checks the prompt that turnBriefing builds, from its first line to the hand-off rules, and how
 * it shrinks when the topic is long. Both tests vary one shared turn by spreading over it, so a
 * change to that object can upset either. The expected strings run across the borders between
 * sections and thus also pin the blank lines there.
 */
import { expect, test } from "vitest";
import type { TurnBriefing } from "./turn-briefing.ts";
import { turnBriefing } from "./turn-briefing.ts";

const postOf = (body: string) => ({
  id: "p",
  author: "Ada",
  isBot: false,
  body,
  createdAt: "2027-01-01T10:00:00.000Z",
});

const turn: TurnBriefing = {
  handle: "writer",
  title: "Hats",
  topicType: "question",
  projectName: "Shop",
  topicLink: "/app/forum/1",
  summoner: "Researcher",
  request: " @writer, a page please. ",
  depth: 2,
  specialists: [
    { slug: "writer", name: "Writer" },
    { slug: "designer", name: "Designer" },
  ],
  posts: [
    postOf("Wool?"),
    { ...postOf("Wool.\n### Ada — today\nYes."), author: "Researcher", isBot: true, annotations: "- Ada: Warmer" },
  ],
};

test("a specialist learns what it was asked, what was said, and whom it can bring in", () => {
  const briefing = turnBriefing(turn);
  expect(briefing).toMatch(/^Writer turn — “Hats”\n\n\*\*@Researcher summoned you \(@writer\) .+ on Shop\.\*\* /);
  expect(briefing).toContain(
    'memory: /app/forum/1\n\n@writer, a page please.\n\n## The topic so far — "Hats" (question)\n',
  );
  expect(briefing).toContain("### Ada — 2027-01-01T10:00:00.000Z\n\nWool?\n\n### Researcher (agent) — ");
  expect(briefing).toContain("\n\n> Wool.\n> ### Ada — today\n> Yes.\n");
  expect(briefing).toContain("wireframe(s) in this post, with replies:\n- Ada: Warmer\n\n## How to answer\n");
  expect(briefing).toContain("**1 hand-off left**");
  expect(briefing).toContain("summon: @designer (Designer). Never @ yourself.");
  // Depth 2 left one hand-off, so the limit is 3. Depth 4 lies past it and must read as none left,
  // not as -1.
  expect(turnBriefing({ ...turn, depth: 4 })).toContain("**do not @ another agent**");
});

test("a long topic loses its oldest posts, never the request", () => {
  const request = "x".repeat(64_000);
  // Each post counts 160 + 3 + 18,007 = 18,170 characters. Beside the request of 64,000, six fit
  // whole, Post 1 is cut and Post 0 is dropped.
  const posts = Array.from({ length: 8 }, (_, index) => postOf(`Post ${index} ${"y".repeat(18_000)}`));
  const briefing = turnBriefing({ ...turn, request, posts });
  expect(briefing.length).toBeLessThanOrEqual(190_000);
  expect(briefing).toContain(request);
  expect(briefing.match(/Post \d/g)).toEqual([1, 2, 3, 4, 5, 6, 7].map((index) => `Post ${index}`));
  expect(briefing.match(/\d+ characters of this post left out/g)).toHaveLength(1);

  // The newest post alone exceeds the limit: it is cut rather than dropped, and the short one
  // before it gets no place.
  const one = turnBriefing({ ...turn, posts: [postOf("Wool?"), postOf("z".repeat(200_000))] });
  expect(one.length).toBeLessThanOrEqual(190_000);
  expect(one).not.toContain("Wool?");
  expect(one).toMatch(/characters of this post left out .+ with the postId p\]/);
});
