/*
 * Checks that a patch of the follow-up settings may name some fields or none, while unknown
 * capabilities and null values are refused.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { github } from "./github.ts";

test.each([
  [{}, {}],
  [{ autoFixFailingCi: false }, { autoFixFailingCi: false }],
  [{ prCommentCommands: true }, refused],
  [{ addressReviewComments: null }, refused],
])("the follow-ups are changed with %j", (request, expected) => {
  expect(received(github["github.settings.patch"], request)).toEqual(expected);
});
