/*
 * Checks three pure readers with plain values: the display of a pull request, its mergeability
 * badge, and the model request in a classification. The pull request cases lay small changes over
 * one shared reading, so each names only what decides it.
 */
import { expect, test } from "vitest";
import { readPromptModelRequest } from "./prompt-model-request.ts";
import { mergeabilityBadge, type PullRequestReading, pullRequestDisplay } from "./pull-request-display.ts";

/**
 * Nothing here is failed, pending or blocked, yet `canMerge` is false, so unchanged it falls
 * through to the last answer, "Not ready".
 */
const reading: PullRequestReading = {
  prStatus: "open",
  needsUpdate: false,
  loading: false,
  error: false,
  status: { canMerge: false, mergeable: true, checks: { failed: 0, pending: 0 }, mergeBlockReason: "" },
};
/**
 * The test spreads its changes only one level deep, so the nested status has to be completed here
 * or its other fields would be lost.
 */
const checked = (status: Partial<NonNullable<PullRequestReading["status"]>>) => ({
  status: { ...reading.status!, ...status },
});

// Several rows set rival signals to pin their order: merged beats a retry, a waiting retry beats a
// needed update, and `canMerge` beats three pending checks.
test.each<[Partial<PullRequestReading>, string, string]>([
  [{ prStatus: "merged", mergeRetry: "retrying" }, "Merged", "review"],
  [{ mergeRetry: "waiting", needsUpdate: true }, "Resolving conflicts", "active"],
  [{ needsUpdate: true, loading: true }, "Needs update", "attention"],
  [{ status: null, error: true }, "Open", "neutral"],
  [checked({ canMerge: true, checks: { failed: 0, pending: 3 } }), "Ready to merge", "success"],
  [checked({ mergeable: false }), "Needs attention", "danger"],
  [checked({ mergeable: null }), "Being checked", "active"],
  [checked({ review: { decision: "REVIEW_REQUIRED" } }), "Review required", "attention"],
  [{}, "Not ready", "attention"],
])("a pull request of %o is %s", (more, label, tone) => {
  expect(pullRequestDisplay({ ...reading, ...more })).toMatchObject({ label, tone });
});

test("what is in the way of a merge is told", () => {
  expect(mergeabilityBadge({ ...reading.status!, mergeBlockReason: "Two reviews are missing." })).toEqual({
    label: "Not ready",
    variant: "attention",
    title: "Two reviews are missing.",
  });
});

test("the model that a prompt asks for is read as far as it can be used", () => {
  const matched = { phrase: "the big one", status: "matched", engineId: "codex:one", label: "One" };
  const route = { engineId: "codex:one", credentialKind: "api-key" };
  // The route with a numeric `engineId` is dropped by itself, and `via` takes the label because
  // none was given.
  expect(readPromptModelRequest({ modelRequest: { ...matched, routes: [route, { engineId: 1 }] } })).toEqual({
    ...matched,
    via: "One",
    routes: [route],
  });
  expect(readPromptModelRequest({ modelRequest: { phrase: "x", status: "unmatched", suggestions: ["a", 1] } })).toEqual(
    {
      phrase: "x",
      status: "unmatched",
      suggestions: ["a"],
    },
  );
  // A matched request without its phrase, engine and label is refused as a whole.
  expect(readPromptModelRequest({ modelRequest: { status: "matched" } })).toBeNull();
});
