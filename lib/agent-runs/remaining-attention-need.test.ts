/*
 * Checks when a finished response stops asking for something, given merges and closings before, at
 * and after the moment it asked. Each row runs twice: once with the status "done" for the expected
 * need, and once with "error", which has to give null whatever the row holds.
 */
import { expect, test } from "vitest";
import { remainingResponseAttentionNeed } from "./remaining-attention-need.ts";

/**
 * All three share one ISO format in UTC, so comparing them as text gives their order in time.
 */
const [before, asked, after] = ["2026-01-01T09:00:00.000Z", "2026-01-01T10:00:00.000Z", "2026-01-01T11:00:00.000Z"];

const pr = (url: string, merged_at: string | null = null, closed_at: string | null = null) => ({
  pr_url: url,
  merged_at,
  closed_at,
});
const question = { disposition: "awaiting_user" };
const decision = (...awaitedPrUrls: unknown[]) => ({
  disposition: "awaiting_user",
  awaitedAction: "pr_decision",
  awaitedPrUrls,
});

// A merge at exactly `asked` counts as done since. Closing settles a pull request that was named
// for a decision, but not an open question. The empty string and the 1 are ignored; otherwise that
// decision could never be settled.
test.each([
  ["an open question", question, [pr("a")], [], "reply"],
  ["a question before a merge into the project", question, [], [before, asked], null],
  ["a question after it", question, [], [before], "reply"],
  ["a question before a merged pull request", question, [pr("a", after)], [], null],
  ["a question before a closed one", question, [pr("a", null, after)], [], "reply"],
  ["two pull requests, both decided", decision("a", "b", "", 1), [pr("a", asked), pr("b", null, after)], [], null],
  ["two pull requests, one open", decision("a", "b"), [pr("a", after), pr("b")], [after], "action"],
  ["a pull request that was closed earlier", decision("a"), [pr("a", null, before)], [], "action"],
  ["a pull request that nothing is known of", decision("a"), [], [], "action"],
  ["a decision on no certain pull request", decision(), [pr("a", after)], [], null],
  ["a complete answer", { disposition: "complete" }, [], [], null],
])("%s", (_name, classification, prDecisions, projectMergedAt, need) => {
  const run = { classification, responsePromptedAt: asked, prDecisions, projectMergedAt };
  expect(remainingResponseAttentionNeed({ ...run, latestStatus: "done" })).toBe(need);
  expect(remainingResponseAttentionNeed({ ...run, latestStatus: "error" })).toBeNull();
});
