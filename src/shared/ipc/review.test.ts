/*
 * Sends requests through the contracts of two review operations and expects each to come back
 * unchanged or be refused. One table probes who reviews, the other the choice of a model.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { review } from "./review.ts";

const threadId = "11111111-2222-3333-4444-555555555555";
const reviewerModel = { engineId: "codex:a", reasoningLevel: "high", speed: "fast" };

// The model may be left out of a run but not be null, and 20 keys pass even when they repeat.
test.each([
  ["by one reviewer", { reviewerKeys: ["review_tests_contracts"] }, true],
  ["by 20, with a model", { reviewerKeys: Array(20).fill("review_security"), reviewerModel }, true],
  ["by nobody", { reviewerKeys: [] }, false],
  ["by 21", { reviewerKeys: Array(21).fill("review_security") }, false],
  ["by a reviewer with a capital", { reviewerKeys: ["review_Security"] }, false],
  ["by a reviewer with a digit", { reviewerKeys: ["review_2"] }, false],
  ["with null for a model", { reviewerKeys: ["review_security"], reviewerModel: null }, false],
])("a review runs %s", (_case, request, fits) => {
  expect(received(review["review.run"], { threadId, ...request })).toEqual(fits ? { threadId, ...request } : refused);
});

// Here the field is required but nullable: null says that no model is chosen, while an empty
// request is refused.
test.each([
  [{ reviewerModel }, true],
  [{ reviewerModel: null }, true],
  [{}, false],
  [{ reviewerModel: { engineId: "e".repeat(301) } }, false],
  [{ reviewerModel: { engineId: "codex:a", reasoningLevel: "extreme" } }, false],
  [{ threadId, reviewerModel }, false],
])("the model of every review is set by %j: %j", (request, fits) => {
  expect(received(review["review.setModel"], request)).toEqual(fits ? request : refused);
});
