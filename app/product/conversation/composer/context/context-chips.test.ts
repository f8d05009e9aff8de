/*
 * Checks which chips a text gives, and what remains of it when one of its references is taken out.
 */
import { expect, test } from "vitest";
import { contextChips, withoutReference } from "./context-chips.ts";

// Each expected string is a label and its detail, hence `Slack link link`. The last row has twelve
// mentions and gets the limit of eight chips.
test.each([
  ["see @src/app/main.ts and @src/app/main.ts", ["main.ts file mention"]],
  ["@opus why? Mail a@b.c", ["opus model opinion"]],
  ["@designer why?", ["designer specialist opinion"]],
  ["https://github.com/a/shop/pull/42 (https://github.com/a/shop/issues/7)", ["PR #42 link", "Issue #7 link"]],
  ["https://github.com/a/shop, https://github.com", ["a/shop link", "github.com link"]],
  ["https://team.slack.com/archives/C1 https://www.example.com/x https://", ["Slack link link", "example.com link"]],
  ["https://notgithub.com/a/b @ada", ["ada file mention", "notgithub.com link"]],
  [Array.from({ length: 12 }, (_, index) => `@f${index}`).join(" "), expect.objectContaining({ length: 8 })],
])("%j refers to %j", (text, expected) => {
  const chips = contextChips(text, {
    specialistHandle: "designer",
    modelMention: { handle: "opus", costLabel: null },
  });
  expect(chips.map(({ label, detail }) => `${label} ${detail}`)).toEqual(expected);
});

test.each([
  ["x @a  y", "@a", "x y"],
  ["@ab and @a", "@a", "@ab and "],
  ["@a\n    indented  code", "@a", "\n    indented  code"],
  ["See\n@a here", "@a", "See\nhere"],
  ["x@a", "@a", "x@a"],
  ["See (https://a.test/b) and https://a.test, now", "https://a.test", "See (https://a.test/b) and , now"],
  ["See (https://a.test/b).", "https://a.test/b", "See ()."],
])("%j without %j", (text, reference, expected) => expect(withoutReference(text, reference)).toBe(expected));
