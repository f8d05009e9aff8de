/*
 * Checks deriveBoardStateDetails with a table: each row holds a set of facts, the board state they
 * must give and a pattern for the reason. Several rows set facts that compete, such as a failed
 * run beside a closed pull request, so the table pins the order in which the rules are asked as
 * well as their single outcomes.
 */
import { expect, test } from "vitest";
import { type BoardStateInput, deriveBoardStateDetails } from "./board-state.ts";

/**
 * Counts as a repository without written code, since it has neither commits nor a pull request.
 * Rows spread it and override the fields they are about; the research row takes it unchanged, so
 * no delivery state comes out and the mode decides.
 */
const repo = { prStatus: null, commitCount: 0, mergedToProject: false } as const;

test.each<[BoardStateInput, string, RegExp]>([
  [{ latestStatus: "error", repos: [{ ...repo, prStatus: "closed" }] }, "problematic", /latest run failed/],
  [{ latestStatus: "done", repos: [{ ...repo, prStatus: "closed" }] }, "problematic", /a pull request was closed/],
  [
    { attention: { kind: "response" }, responseAttentionSummary: " Pick one " },
    "waiting-on-you",
    /^Waiting on you: Pick one$/,
  ],
  [{ latestStatus: "queued", hasActiveRun: true }, "working", /earlier request/],
  [{ latestStatus: "error", hasActiveRun: true, hasActiveTopLevelRun: false }, "working", /finishing steps/],
  [{ latestStatus: "cancelled" }, "problematic", /was cancelled/],
  [{ latestStatus: "cancelled", isUncommitted: true }, "uncommitted", /no commit yet/],
  [{ latestStatus: "cancelled", repos: [{ ...repo, commitCount: 1, mergedToProject: true }] }, "done", /merged/],
  [{ latestStatus: "done", latestMode: "research", repos: [repo] }, "research", /read-only/],
  [{ latestStatus: "done", latestMode: "research", hasUnbuiltPlan: true }, "planning", /not been built yet/],
  [
    {
      repos: [
        { ...repo, commitCount: 2 },
        { ...repo, prStatus: "open" },
      ],
    },
    "committed-no-pr",
    /at least one repository/,
  ],
  [{ repos: [{ ...repo, prStatus: "open", hasNewerCommits: true }] }, "pr-needs-update", /in the open pull request/],
  [{ repos: [{ ...repo, commitCount: 1, mergedToProject: true }] }, "done", /merged into the project/],
  [
    { repos: [{ ...repo, commitCount: 1, mergedToProject: true }], isUncommitted: true },
    "uncommitted",
    /no commit yet/,
  ],
  [{ repos: [{ ...repo, commitCount: 1 }], isUncommitted: true }, "uncommitted", /no commit yet/],
  [{ latestStatus: "done", isUnapplied: true }, "unapplied", /not in your folder yet/],
  [{ repos: [{ ...repo, prStatus: "open" }], isUncommitted: true }, "pr-open", /in an open pull request/],
  [
    {
      repos: [{ ...repo, commitCount: 1 }],
      hasUnbuiltPlan: true,
      latestUnbuiltPlanAt: new Date(2),
      latestCodeActivityAt: new Date(1),
      latestUnbuiltPlanStatus: "approved",
    },
    "planning",
    /approved but has not been built/,
  ],
])("%j is %s", (facts, state, reason) => {
  const found = deriveBoardStateDetails(facts);
  // State and reason are compared as one pair, so a failing row shows both. The next step is not
  // checked.
  expect([found.state, found.explanation.reason]).toEqual([state, expect.stringMatching(reason)]);
});
