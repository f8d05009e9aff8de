/*
 * Checks without a page how the state of repositories becomes badges, next steps, actions, palette
 * commands and the report of a push. repoOf passes a raw state through toWorkspaceRepo, so a test
 * names only what differs from a repository with two commits that are nowhere else. The expected
 * texts also fix which condition wins when several hold at once.
 */
import { expect, test } from "vitest";
import { computed, ref, shallowRef } from "vue";
import type { DeliveryCommit, MergeState, PullRequest, RepoDeliveryState } from "#ipc/delivery.ts";
import {
  countSteps,
  nextStepsSummary,
  repoDeliveryBadge,
  repoNextSteps,
  summarizeRepos,
} from "../repos/repo-status.ts";
import { toWorkspaceRepo } from "../repos/workspace-repo.ts";
import { pullRequestCommands } from "./pull-request-commands.ts";
import { summarizePush } from "./push-summary.ts";
import { nextWay, waysOut } from "./ways-out.ts";
import { type Refused, workPlaces } from "./work-places.ts";

/**
 * One digit repeated gives a full hash of 40 signs: shaOf(2) is forty twos. A number of two digits
 * would come out too long.
 */
const shaOf = (digit: number) => String(digit).repeat(40);
const commit = (digit: number) => ({ sha: shaOf(digit) }) as DeliveryCommit;
/**
 * The head is the same as the tip in repoOf, so this pull request is up to date. With shaOf(1) it
 * lacks the latest commit and is stale.
 */
const pull = (more: Partial<PullRequest> = {}) =>
  ({ number: 7, status: "open", headSha: shaOf(2), draft: false, ...more }) as PullRequest;
const remote = {
  name: "origin",
  url: "https://github.com/ada/shop.git",
  github: "ada/shop",
  githubPush: "ada/shop",
  pushedSha: null,
  ahead: true,
  refusal: null,
};
/**
 * The 2 new commits match the two in repoOf.
 */
const ready: MergeState = { state: "ready", target: "main", paths: ["a"], morePaths: 0, newCommits: 2, undone: [] };
/** A repository with two commits that are nowhere else yet. */
const repoOf = (more: Partial<RepoDeliveryState> = {}) =>
  toWorkspaceRepo({
    dir: "",
    name: "shop",
    branch: "tarn/hats",
    baseSha: shaOf(0),
    tipSha: shaOf(2),
    identity: { name: "Ada", email: "ada@example.com", source: "settings" },
    uncommitted: false,
    isCommitting: false,
    leftOut: [],
    refusal: null,
    commits: [commit(2), commit(1)],
    merge: ready,
    remote: null,
    pullRequests: [],
    ...more,
  });
const merged = { state: "merged", target: "main", sha: shaOf(9) } as const;
const behind: MergeState = { state: "behind", target: "main", paths: [], morePaths: 0, newCommits: 1, undone: [] };
const resolving = { state: "resolving", target: "main", message: "An agent resolves them." } as const;
const blocked = { state: "blocked", reason: "dirty", target: "main", message: "Commit them first." } as const;
/**
 * Spread over repoOf, this takes away the commits, the tip and the merge together, so that none of
 * them still tells of work.
 */
const unchanged: Partial<RepoDeliveryState> = { commits: [], tipSha: null, merge: { state: "none" } };

// The columns are the state, the label of the badge, the title of the first step and the label of
// the next action; null stands for none. Rows with two conditions show the order: resolving a
// merge comes before committing, and committing before updating a stale pull request.
test.each<[Partial<RepoDeliveryState>, string | null, string | null, string | null]>([
  [
    { merge: resolving, uncommitted: true },
    "conflict",
    "resolve conflicts with the base branch",
    "Resolve the conflicts",
  ],
  [{ merge: behind }, null, "update from base — the project moved on", "Update and merge into main…"],
  [
    { remote, uncommitted: true, pullRequests: [pull({ headSha: shaOf(1) })] },
    "PR stale",
    "commit the changes",
    "Commit changes",
  ],
  [
    { remote, pullRequests: [pull({ headSha: shaOf(1) })] },
    "PR stale",
    "update pull request #7",
    "Update pull request #7",
  ],
  [{ remote }, null, "open a pull request", "Merge into main…"],
  [{}, null, "merge into the project", "Merge into main…"],
  [{ remote, merge: merged, pullRequests: [pull()] }, "PR #7", "pull request #7 is up to date", null],
  [
    { remote, merge: behind, pullRequests: [pull({ status: "merged" })] },
    "merged",
    "pull what was merged on GitHub",
    "Pull into main",
  ],
  [{ merge: blocked }, null, "something is in the way of the merge", "Merge into main…"],
  // What was merged before the latest commit says nothing of that.
  [
    { remote, pullRequests: [pull({ status: "merged", headSha: shaOf(1) })] },
    null,
    "open a pull request",
    "Merge into main…",
  ],
  [{ merge: merged }, "merged", "merged", null],
  [unchanged, "unchanged", null, null],
])("a repository with %o is %s: %s", (state, label, step, next) => {
  const repo = repoOf(state);
  expect(repoDeliveryBadge(repo).label).toBe(label);
  // A repository without changes has no steps, so the missing first one is turned into null to
  // match the table.
  expect(repoNextSteps([repo])[0]?.title ?? null).toBe(step);
  // The next action keeps its label whether or not the agent is working.
  for (const isWorking of [false, true])
    expect(nextWay(repo, waysOut(repo, { busy: null, isWorking }))?.label ?? null).toBe(next);
});

test("several repositories are told in numbers, and what blocks one comes first", () => {
  const repos = [
    repoOf({ dir: "a" }),
    repoOf({ dir: "b", merge: behind, branch: "other" }),
    repoOf({ dir: "c", uncommitted: true }),
    repoOf({ dir: "d", ...unchanged, branch: null }),
    repoOf({ dir: "e", merge: blocked }),
  ];
  // Behind and blocked, b and e, come before a and c although a is first in the list. The
  // unchanged d has no step at all.
  expect(repoNextSteps(repos).map(({ repoId }) => repoId)).toEqual(["b", "e", "a", "c"]);
  expect(nextStepsSummary(countSteps(repos))).toBe(
    "1 behind the project · 1 to commit · 1 to merge · 1 can’t be merged yet",
  );
  expect(nextStepsSummary(countSteps([]))).toBe("Everything is up to date");
  // The branches are tarn/hats and other, which makes 2 and leaves no single label. The null
  // branch of d is not counted.
  expect(summarizeRepos(repos)).toMatchObject({ totalRepos: 5, changedRepos: 4, branchLabel: null, branchCount: 2 });
});

test("each place tells how much of the work it has, and what stops the rest", () => {
  // Each place becomes one line of text, action and reason, with the missing parts dropped. The
  // order is fixed: 0 is the commit, 1 the base branch, 2 the remote.
  const placesOf = (state: Partial<RepoDeliveryState>, refusedVerb?: string, isWorking = false) =>
    workPlaces({
      repo: repoOf({ remote, ...state }),
      busy: null,
      isWorking,
      // Only the verb under test is refused, so a refusal must show at its own place.
      refused: (verb): Refused | undefined => (verb === refusedVerb ? { message: "It said no." } : undefined),
    }).map(({ action, reason, text }) => [text, action?.label, reason].filter(Boolean).join(" | "));
  const refusal = {
    status: "hook-failed",
    dir: "",
    blockedBy: "pre-commit hook",
    fixable: true,
    output: "ugly",
    followUpRunId: "00000000-0000-4000-8000-000000000001",
  } as const;

  expect(placesOf({})).toEqual([
    "Everything committed",
    "main has none of it yet | Merge…",
    "Not pushed | Open pull request",
  ]);
  expect(placesOf({ merge: { ...ready, newCommits: 1 } })[1]).toBe("main lacks 1 commit | Merge…");
  // A remote that is not on GitHub has no pull request to offer, so "Pushed" stands without an
  // action.
  expect(placesOf({ merge: merged, remote: { ...remote, ahead: false, github: null } })).toEqual([
    "Everything committed",
    "main has all of it",
    "Pushed",
  ]);
  expect(placesOf({ uncommitted: true, refusal })[0]).toMatch(
    /^Refused by the pre-commit hook \| Commit again \| Your changes are safe/,
  );
  // The same refusal while the agent works promises another try in place of the button.
  expect(placesOf({ uncommitted: true, refusal }, undefined, true)[0]).toMatch(/^Commits again once/);
  // What was refused before does not outlive its changes.
  expect(placesOf({ refusal })[0]).toBe("Everything committed");
  expect(placesOf({ uncommitted: true, isCommitting: true })[0]).toBe("Committing…");
  // Nothing is uncommitted here, but a file that was left out still keeps the place from claiming
  // that everything is committed.
  expect(placesOf({ leftOut: [{ path: "current", reason: "symlink" }] })[0]).toBe(
    "Not everything can be committed | 1 file not committed: current (A link)",
  );
  expect(placesOf({ merge: blocked })[1]).toBe("Your own work is in the way | Merge again | Commit them first.");
  expect(placesOf({}, "push")[2]).toBe("Not delivered | Push again | It said no.");
  // A refusal that comes with the remote's state reads the same as one from a push that was just
  // tried.
  expect(placesOf({ remote: { ...remote, refusal: "Push yourself." } })[2]).toBe(
    "Not delivered | Push again | Push yourself.",
  );
});

test("the palette opens pull requests where the work waits for them, and only while nothing is at work", () => {
  // Each state gets its index as dir, so the repositories stay distinct. openPr does nothing
  // because only the labels are looked at.
  const labels = (states: Partial<RepoDeliveryState>[], isWorking = false) =>
    pullRequestCommands({
      repos: computed(() => states.map((state, index) => repoOf({ dir: `${index}`, remote, ...state }))),
      busy: shallowRef(null),
      isWorking: ref(isWorking),
      openPr: async () => {},
    }).map(({ label }) => label);
  expect(labels([{}, {}])).toEqual(["Open PRs", "Open draft PRs"]);
  // The unchanged repository does not count, so one is left and the label is singular.
  expect(labels([{}, unchanged])).toEqual(["Open PR", "Open draft PR"]);
  expect(labels([{ pullRequests: [pull({ headSha: shaOf(1) })] }])).toEqual(["Update PR"]);
  // A pull request at the tip needs nothing, and work under way hides the commands even where
  // commits wait.
  expect([labels([{ pullRequests: [pull()] }]), labels([{}], true)]).toEqual([[], []]);
});

test("a push is told for all repositories, with a command that no branch name can bend", () => {
  const pushed = { repo: "ada/shop", branch: "fix-login", remote: "origin", onGithub: true };
  expect(summarizePush([pushed], [{ repo: "lib", reason: "Sign in first." }])).toEqual({
    tone: "warning",
    title: "Pushed fix-login · 1 failed",
    description: "ada/shop → fix-login\nlib: Sign in first.",
    checkoutCommand: "git fetch origin fix-login && git switch fix-login",
  });
  // In single quotes a shell runs nothing, so ; and $(b) stay plain text. The quote in the name
  // closes the string, follows escaped and opens it again: 'a;$(b)'\''c'. A plain name such as
  // fix-login stays bare.
  const odd = summarizePush([pushed, { ...pushed, repo: "lib", branch: "a;$(b)'c" }], []);
  // With two repositories each command stands below a comment line with its name, since each has
  // to run in its own checkout.
  expect(odd.checkoutCommand).toBe(
    "# ada/shop\ngit fetch origin fix-login && git switch fix-login\n# lib\ngit fetch origin 'a;$(b)'\\''c' && git switch 'a;$(b)'\\''c'",
  );
  expect(summarizePush([], [])).toMatchObject({
    title: "Nothing was pushed",
    description: "This thread has no committed work to push.",
  });
});
