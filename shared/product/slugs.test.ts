/*
 * Checks how a name turns into a slug, and which candidates follow once that slug is taken.
 */
import { expect, test } from "vitest";
import { freeSlugCandidates, slugifyName } from "./slugs.ts";

// "!!!" shrinks to a single hyphen, which is trimmed away, so the fallback steps in.
test.each([
  ["My App", "my-app"],
  ["crème", "cre-me"],
  ["ﬁnal  --  v2!", "final-v2"],
  ["!!!", "folder"],
  [`${"a".repeat(47)} b`, `${"a".repeat(47)}-`],
])("the name %j has the slug %j", (name, slug) => {
  expect(slugifyName(name, { fallback: "folder" })).toBe(slug);
});

test("a taken slug gets a number from 2 to 199", () => {
  const candidates = [...freeSlugCandidates("app")];
  expect([candidates.length, candidates[0], candidates[1], candidates.at(-1)]).toEqual([
    199,
    "app",
    "app-2",
    "app-199",
  ]);
});
