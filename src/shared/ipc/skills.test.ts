/*
 * Runs skill references through the contract of `skills.read` and expects each to come back
 * unchanged or to be refused.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { skills } from "./skills.ts";

const id = "0a1b2c3d-2222-3333-4444-555555555555";

// Without the `m` flag, `$` matches only at the very end, so a trailing newline is refused.
test.each([
  ["an imported skill", `upload:${id}`, { ref: `upload:${id}` }],
  ["a built-in skill", "first-party:unique-design", { ref: "first-party:unique-design" }],
  ["an id in capitals", `upload:${id.toUpperCase()}`, refused],
  ["a slug of 65 characters", `first-party:${"x".repeat(65)}`, refused],
  ["a line after the reference", `upload:${id}\n`, refused],
])("a skill reference: %s", (_case, ref, expected) => {
  expect(received(skills["skills.read"], { ref })).toEqual(expected);
});
