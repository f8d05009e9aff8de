/*
 * Checks the sentences made from a thread's counts, pull requests, merges and uncommitted work.
 * Each case lays a few fields over the summary of one listed thread, so whatever a case does not
 * name keeps that thread's value. The table compares whole texts, which fixes the order, plurals
 * and full stops along with the wording.
 */
import { expect, test } from "vitest";
import { listedThread } from "#test/listed-threads.ts";
import { toThreadSummary } from "../../services/threads/to-thread-summary.ts";
import type { ThreadSummary } from "../thread-summary.ts";
import { changeSummary, mergedFollowupSummary, uncommittedSummary } from "./change-summary.ts";

const uncommitted = { repoCount: 1, filesChanged: 1, additions: 4, deletions: 2, fromReap: false };
/**
 * Given fields win, and nothing is derived from them: setting `prStatus` leaves `prs` as the
 * listed thread has it.
 */
const summary = (fields: Partial<ThreadSummary>) => ({ ...toThreadSummary(listedThread(1)), ...fields });

test.each<[string, Partial<ThreadSummary>, object, string]>([
  ["nothing", {}, {}, ""],
  [
    "changes and a pull request",
    { commitCount: 1, filesChanged: 2, additions: 1, prStatus: "open", prNumber: 7, prNeedsUpdate: true },
    { status: "Working" },
    "Working. PR #7 needs update. 1 commit, 2 files changed, 1 line added, 0 removed.",
  ],
  [
    "several pull requests, without commits",
    { commitCount: 3, prs: [{ status: "closed", hasNewerCommits: true }] },
    { commits: false },
    "PR closed.",
  ],
  ["a merge into the project", { projectMerge: { hasNewerCommits: false } }, {}, "Merged to main."],
  [
    "work after a merge",
    { prs: [{ status: "merged", hasNewerCommits: true }], uncommitted },
    { prs: false },
    "Uncommitted changes in 1 file. Pull request merged, then newer commits and uncommitted changes were added that are not merged yet.",
  ],
])("changes: %s", (_name, fields, options, text) => {
  expect(changeSummary(summary(fields), options)).toBe(text);
});

test("what is not committed", () => {
  expect(uncommittedSummary(null)).toBe("Uncommitted changes");
  expect(uncommittedSummary(uncommitted)).toBe("Uncommitted: 1 file · +4 −2");
  expect(uncommittedSummary({ ...uncommitted, repoCount: 2, filesChanged: 3 })).toBe(
    "Uncommitted: 3 files across 2 repos · +4 −2",
  );
  // With 0 files the text falls back to plain "changes" and drops the line figures, although they
  // are still 4 and 2 here.
  expect(uncommittedSummary({ ...uncommitted, repoCount: 2, filesChanged: 0, fromReap: true })).toMatch(
    /^Uncommitted: changes across 2 repos\nThe sandbox was reclaimed/,
  );
});

test("only what came after a merge follows it up", () => {
  // Without a merge there is nothing to follow up, so uncommitted work alone gives null.
  expect(mergedFollowupSummary(summary({ uncommitted }))).toBeNull();
  expect(mergedFollowupSummary(summary({ prStatus: "merged" }))).toBeNull();
  expect(mergedFollowupSummary(summary({ prStatus: "merged", hasPostMergeActivity: true }))).toMatchObject({
    newerCommits: true,
    uncommitted: false,
  });
  // `hasNewerCommits` is false, so the uncommitted changes are the one follow-up named.
  expect(mergedFollowupSummary(summary({ projectMerge: { hasNewerCommits: false }, uncommitted }))?.description).toBe(
    "Merged to main, then uncommitted changes were added that are not merged yet",
  );
});
