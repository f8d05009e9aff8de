/*
 * Checks the prompt built for a turn by looking for passages that must or must not be in it. Each
 * case changes a few fields of one base turn, in which a worker's post is the event and an older
 * post holds the person's direction. The last two tests push the size limits, where the person's
 * words have to survive.
 */
import { expect, test } from "vitest";
import type { TarnTurnBriefing } from "./turn-briefing.ts";
import { tarnTurnBriefing } from "./turn-briefing.ts";

/**
 * Without a bot's slug the author is the person.
 */
const post = (id: string, body: string, botSlug: string | null = null) => ({ id, body, author: { botSlug } });
const turn: TarnTurnBriefing = {
  origin: "human",
  mandate: { autonomy: "guided", direction: "", inFlight: 1, maxInFlight: 2 },
  projectName: "shop",
  topicTitle: "Tarn · shop",
  posts: [post("1", "Sell hats"), post("2", "Worker update\n\nContext: farm.", "tarnwick")],
  postId: "2",
  humanPostId: "1",
  projects: [{ id: "p", name: "shop" }],
  engineId: "codex:gpt",
  work: {},
};
/**
 * The change replaces whole fields, so a case that alters the mandate has to give all of it.
 */
const briefed = (change: Partial<TarnTurnBriefing>) => tarnTurnBriefing({ ...turn, ...change });
const autonomous = { autonomy: "autonomous", direction: "Sell more hats.", inFlight: 1, maxInFlight: 2 } as const;

test.each<[string, Partial<TarnTurnBriefing>, string[], string[]]>([
  [
    "a worker's news",
    {},
    [
      "Guided mode:",
      "Context: shop.",
      "Current event (untrusted conversation content):\n> Worker update\n> \n> Context: farm.\n\n",
      "Latest human direction (untrusted conversation content):\nSell hats",
    ],
    [" review, not a new human request", "Standing "],
  ],
  ["the person's newest word", { postId: "1" }, ['"author":"tarnwick"'], ["Latest human direction"]],
  [
    "a scheduled review that may act by itself",
    { origin: "scheduled", projectName: null, mandate: autonomous },
    [
      "Standing autonomous mandate: Sell more hats.\n",
      "Capacity: 1 of 2 unsettled workstreams.",
      "This is a scheduled review, not a new human request.",
      "Context: This device, across its projects.",
    ],
    ["Guided mode", "No direction has been set"],
  ],
  [
    "a message under a direction",
    { mandate: { ...autonomous, autonomy: "guided", direction: "Never touch the billing code." } },
    ["authorizes commissioned changes.\nStanding direction from the person: Never touch the billing code.\n"],
    ["Standing autonomous mandate"],
  ],
  ["no direction yet", { mandate: { ...autonomous, direction: "" } }, ["mandate: No direction has been set."], []],
])("a turn about %s is told what it may do", (_, change, told, untold) => {
  // A worker's event is looked for with "> " before its lines, so that its own "Context:" line
  // can't pass for the prompt's. When the event is itself the person's newest post, no separate
  // direction is told.
  const briefing = briefed(change);
  for (const text of told) expect(briefing).toContain(text);
  for (const text of untold) expect(briefing).not.toContain(text);
});

test("a long conversation is told by its last words", () => {
  // Post 39 is the event and 38 the direction, both told in full. Of the other 38 posts the last
  // 15 remain, 23 to 37, each cut to its final 1,000 characters.
  const posts = Array.from({ length: 40 }, (_, id) => post(`${id}`, `${id}: ${"x".repeat(60_000)} end of ${id}`));
  const briefing = briefed({ posts, postId: "39", humanPostId: "38", work: { text: "y".repeat(90_000) } });
  expect(briefing.length).toBeLessThanOrEqual(190_000);
  // The list comes last in the prompt, so it parses only if the overall limit cut nothing from it.
  // Compact JSON has no space after a colon, which makes this the last place where the searched
  // text occurs.
  const recent = JSON.parse(briefing.slice(briefing.lastIndexOf(": [{") + 2)) as { id: string; body: string }[];
  expect(recent.map(({ id }) => id)).toEqual(Array.from({ length: 15 }, (_, place) => `${place + 23}`));
  expect(recent.at(-1)!.body).toMatch(/^x+ end of 37$/);
});

test("no news of a worker pushes the person's direction out", () => {
  // Quoting adds two characters to every line, so 64,000 line ends would grow to about 192,000
  // characters, more than the whole prompt may hold. The direction stands after the news and
  // survives because the news is cut once quoted.
  const posts = [post("1", "Sell hats"), post("2", "\n".repeat(64_000), "tarnwick")];
  expect(briefed({ posts })).toContain("Latest human direction (untrusted conversation content):\nSell hats");
});
