/*
 * Checks the finished seeds, panel and specialists against the real prompt texts, so a broken text
 * or a renamed slug shows up here. Adding a bot, a review dimension or a specialist means changing
 * the expected numbers and lists as well.
 */
import { expect, test } from "vitest";
import { getHardcodedSystemBotPrompt, MENTIONABLE_SPECIALISTS, SYSTEM_BOT_SEEDS, systemBotName } from "./bot-seeds.ts";
import { predefinedReviewers } from "./review-dimensions.ts";
import { DIMENSION_LENS_MARKER } from "./review-prompts.ts";

test("every bot has a name of its own and something to say", () => {
  expect(new Set(SYSTEM_BOT_SEEDS.map(({ slug }) => slug)).size).toBe(23);
  // Catches an empty prompt, a value that was missing when the text was put together, and markers
  // left unfilled.
  for (const { system_prompt } of SYSTEM_BOT_SEEDS) expect(system_prompt).not.toMatch(/^$|undefined|\[\[|<!-- slot/);
  expect(systemBotName("project_lead")).toBe("Project Lead");
  expect(systemBotName("toString")).toBeUndefined();
});

test("all reviewers of a panel share the text before their own, so that a provider reads it once", () => {
  const reviewers = predefinedReviewers();
  const parts = reviewers.map(({ systemPrompt }) => systemPrompt.split(DIMENSION_LENS_MARKER));
  // Two parts mean that the marker occurs exactly once in each of the seven prompts.
  expect(parts.map(({ length }) => length)).toEqual(Array(7).fill(2));
  expect(new Set(parts.map(([shared]) => shared)).size).toBe(1);
  expect(parts.every(([, lens]) => lens && !lens.includes("\n"))).toBe(true);
  expect(reviewers.flatMap(({ label, recommended }) => (recommended ? [label] : []))).toEqual([
    "Correctness",
    "Security",
    "Conventions",
    "Tests & contracts",
  ]);
});

test("a specialist speaks with its core in a comment, and with the forum's rules in the forum", () => {
  expect(MENTIONABLE_SPECIALISTS.map(({ handle }) => handle)).toEqual(["researcher", "designer", "reviewer", "writer"]);
  const { persona } = MENTIONABLE_SPECIALISTS[1]!;
  // Given a string, `toMatch` looks for it literally, so signs in the persona don't act as a
  // pattern.
  expect(getHardcodedSystemBotPrompt("designer")).toMatch(`${persona}\nShared rules for every summoned specialist:`);
});
