/*
 * Checks that a composed comment stays within 64,000 characters by cutting the selected context
 * rather than the written text, and that a refusal gives its reason.
 */
import { expect, test } from "vitest";
import { composeCommentBody } from "./comment-body.ts";

test.each([
  ["fits whole", 63_900, 20, 63_922],
  ["fits in part", 63_900, 200, 64_000],
])("what was selected %s", (_, written, selected, length) => {
  const body = composeCommentBody("a".repeat(written), "b".repeat(selected));
  expect(body).toHaveLength(length);
  // In the second case 100 characters are left; the notice and the breaks around it take 58 and
  // the indent 4, so 38 fit.
  expect(body.match(/b/g)).toHaveLength(selected === 20 ? 20 : 38);
});

test.each([
  [" ", "", "Write a comment before posting."],
  ["a".repeat(64_001), "", "exceeds 64,000 characters"],
  ["a".repeat(63_990), "b".repeat(20), "no room"],
])("what can't be posted says why", (text, context, reason) => {
  expect(() => composeCommentBody(text, context)).toThrow(reason);
});
