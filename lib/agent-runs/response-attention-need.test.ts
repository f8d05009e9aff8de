/*
 * Checks which stored classifications still ask something of the person, the summary that goes
 * with them, and when a message waits to be classified. The last three flagged rows show that
 * `requestFulfilled`, `failed` and `dismissedAt` each outweigh a disposition that would otherwise
 * ask for a reply.
 */
import { expect, test } from "vitest";
import {
  responseAttentionNeed,
  responseAttentionSummary,
  responseClassificationPending,
} from "./response-attention-need.ts";

test.each([
  ["a question", { disposition: "awaiting_user" }, "reply"],
  ["a pull request to decide on", { disposition: "awaiting_user", awaitedAction: "pr_decision" }, "action"],
  ["something to do elsewhere", { disposition: "awaiting_action" }, "action"],
  ["an unconfirmed result", { disposition: "needs_review" }, "review"],
  ["a complete answer", { disposition: "complete" }, null],
  ["a fulfilled request", { disposition: "awaiting_user", requestFulfilled: true }, null],
  ["a failed classification", { disposition: "awaiting_user", failed: true }, null],
  ["a dismissed response", { disposition: "awaiting_user", dismissedAt: "2026-01-01T00:00:00.000Z" }, null],
  ["no classification", null, null],
])("%s asks for: %j -> %s", (_name, classification, need) => {
  expect(responseAttentionNeed(classification)).toBe(need);
  // The summary has to be null exactly where the need is, even though words are supplied; a null
  // classification is passed on as null.
  expect(responseAttentionSummary(classification && { ...classification, summary: " Merge it. " })).toBe(
    need && "Merge it.",
  );
});

test("only a message with words waits for its classification", () => {
  expect(responseClassificationPending(null, "Done.")).toBe(true);
  expect(responseClassificationPending(null, " \n")).toBe(false);
  // An empty object counts as a stored classification, so nothing is pending.
  expect(responseClassificationPending({}, "Done.")).toBe(false);
  expect(responseAttentionSummary({ disposition: "needs_review", summary: " " })).toBeNull();
});
