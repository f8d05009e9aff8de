/*
 * Creates saved prompts through the contract to show that names are trimmed while prompt texts
 * keep their blanks.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { savedPrompts } from "./saved-prompts.ts";

// The name of 160 characters is 162 long with its blanks and still passes, because trimming comes
// before the limit.
test.each([
  ["a name loses the blanks around it", { name: " Review " }, { name: "Review", prompt: "Look" }],
  ["a name is measured without them", { name: ` ${"x".repeat(160)} ` }, { name: "x".repeat(160), prompt: "Look" }],
  ["a prompt keeps its blanks", { prompt: "  \n" }, { name: "Review", prompt: "  \n" }],
  ["a name of blanks", { name: "  " }, refused],
  ["a name of 161 characters", { name: "x".repeat(161) }, refused],
  ["an empty prompt", { prompt: "" }, refused],
])("creating a saved prompt: %s", (_case, change, expected) => {
  const request = { name: "Review", prompt: "Look", ...change };
  expect(received(savedPrompts["savedPrompts.create"], request)).toEqual(expected);
});
