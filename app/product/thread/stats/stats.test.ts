/*
 * Checks the figures shown for a thread: tokens, cost, time, context, the tree of runs and the
 * changed files. Cases about the whole thread go through statsOf, which hands runs and optional
 * live states to useThreadStats under a clock that stands still. The other cases call the
 * functions for a single figure directly. Expected numbers are small sums over the fixtures, so a
 * changed fixture shifts the totals that rest on it.
 */
import { expect, test } from "vitest";
import { effectScope, shallowRef } from "vue";
import { INITIAL_STATE, type TranscriptState } from "#shared/events/transcript-state.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { conversationRun } from "#test/conversation-snapshot.ts";
import { contextPercent, runTotalCost, runTreeOrder } from "./run-figures.ts";
import { useThreadStats } from "./thread-stats.ts";
import { workspaceChanges } from "./workspace-changes.ts";

/**
 * Adds up to 115 tokens, cache reads included; the totals below are multiples of this or replace
 * the input part.
 */
const usage = { inputTokens: 100, outputTokens: 10, cacheRead: 5, cacheCreate: 0 };
const at = (minute: number) => new Date(minute * 60_000);

/**
 * The effect scope stands in for a component, as the composable sets up a watcher and computed
 * values. Pass the runs newest first: the first one also serves as the latest run, so the list
 * must not be empty.
 */
function statsOf(runs: ConversationRun[], states: Record<string, Partial<TranscriptState>> = {}) {
  return effectScope().run(() =>
    useThreadStats({
      runs: shallowRef(runs),
      // A run without an entry yields undefined, so its stored figures have to do. An entry names
      // just the fields that matter and takes the rest from INITIAL_STATE.
      stateFor: (id) => (states[id] ? { ...INITIAL_STATE, ...states[id] } : undefined),
      latestRun: shallowRef(runs[0]!),
      commits: shallowRef([]),
      repos: shallowRef([]),
      // Fixed at minute 10, so the time of a streaming run is an exact number.
      now: () => at(10).getTime(),
    }),
  )!;
}

// Five runs of 115 tokens make 575, and four children at 0.5 make a cost of 2, to which the prompt
// without a known cost adds nothing. Time is different: the children's 9,000 ms each are left out,
// which leaves the prompt's own 60,000.
test("one prompt with a review of three counts all tokens, but only the prompt's time", () => {
  const child = (id: string, botSlug: string, parentRunId = "1") =>
    conversationRun({ id, botSlug, parentRunId, usage, cost: 0.5, wallDurationMs: 9_000, submittedAt: at(Number(id)) });
  const { threadStats, threadStatsData } = statsOf([
    child("5", "review_security", "2"),
    child("4", "review_correctness", "2"),
    child("3", "org_review:x", "2"),
    child("2", "code_reviewer"),
    conversationRun({ id: "1", prompt: "Fix **it**", usage, wallDurationMs: 60_000, submittedAt: at(1) }),
  ]);
  expect(threadStats.value).toEqual({
    promptCount: 1,
    totalTokens: 575,
    totalCost: 2,
    isCostAtLeast: false,
    totalDurationMs: 60_000,
    ctxPct: null,
  });
  // The children go in as 5, 4, 3 and come out as 3, 4, 5: below a parent the order is that of
  // time, although the thread lists its newest run first.
  expect(threadStatsData.value.rows.map(({ depth, label }) => `${depth} ${label}`)).toEqual([
    "0 Prompt 1",
    "1 Code review",
    "2 Custom code review",
    "2 Correctness review",
    "2 Security review",
  ]);
  expect(threadStatsData.value.overall).toMatchObject({ supportingRunCount: 4, totalTokens: 575 });
  expect(threadStatsData.value.rows[0]!.prompt).toBe("Fix it");
});

// The streaming run began at minute 8 and the clock stands at 10, hence 120,000 ms. The queued one
// has no time yet and is skipped in the sum, but it still counts as a prompt. With no cost known
// for either, the total is null and not 0.
test("a prompt at work counts the time since it began, and one that waits is a prompt too", () => {
  const { threadStats, threadStatsData } = statsOf([
    conversationRun({ id: "2", status: "queued", submittedAt: at(9) }),
    conversationRun({ id: "1", status: "streaming", submittedAt: at(8) }),
  ]);
  expect(threadStats.value).toMatchObject({ promptCount: 2, totalDurationMs: 120_000, totalCost: null });
  expect(threadStatsData.value.overall.promptCount).toBe(2);
});

// Having a parent does not by itself make a run a supporting one. The merged run sits at depth 1
// below the run that took it in, yet keeps its number and its text, and supportingRunCount stays
// 0.
test("a prompt that the run at work took in stays a prompt, with its words", () => {
  const { threadStats, threadStatsData } = statsOf([
    conversationRun({ id: "2", status: "merged", parentRunId: "1", prompt: "In blue", submittedAt: at(9) }),
    conversationRun({ id: "1", status: "streaming", submittedAt: at(8) }),
  ]);
  expect(threadStats.value).toMatchObject({ promptCount: 2, totalDurationMs: 120_000 });
  expect(threadStatsData.value.overall).toMatchObject({ promptCount: 2, supportingRunCount: 0 });
  expect(threadStatsData.value.rows[1]).toMatchObject({ depth: 1, label: "Prompt 2", prompt: "In blue" });
});

// For each run the larger of the stored and the live sum is expected. Run 1 tells 1 + 10 + 5 = 16
// live, less than its stored 115, so 115 stands; run 2 tells 200 + 10 + 5 = 215, which wins.
// Together that is 330.
test("a run that went on after a pause counts what it used before, and one at work what it tells", () => {
  const runs = ["2", "1"].map((id) => conversationRun({ id, usage, submittedAt: at(Number(id)) }));
  const { threadStats, threadStatsData } = statsOf(runs, {
    1: { usage: { ...usage, inputTokens: 1 } },
    2: { usage: { ...usage, inputTokens: 200 } },
  });
  expect(threadStats.value.totalTokens).toBe(330);
  expect(threadStatsData.value.rows.map(({ tokens }) => tokens)).toEqual([215, 115]);
});

// 5,000 live tokens cannot fit a window of 1,000, so the stored 300 is used and gives 30 percent.
// With neither figure at hand the answer is null.
test("what is left of the context ignores figures that cannot be", () => {
  const run = conversationRun({ id: "1", contextWindow: 1_000, contextTokens: 300 });
  expect(contextPercent(run, { ...INITIAL_STATE, contextTokens: 5_000 })).toBe(30);
  expect(contextPercent({ ...run, contextTokens: null }, null)).toBeNull();
});

// The run's billable 2 takes precedence over its cost of 1, and the implementer adds 3, which
// makes 5. The commit run's 9 stays out although it has the same parent.
test("a run costs what its implementers cost as well", () => {
  const runs = [
    conversationRun({ id: "1", cost: 1, billableCost: 2 }),
    conversationRun({ id: "2", parentRunId: "1", botSlug: "implementer", cost: 3 }),
    conversationRun({ id: "3", parentRunId: "1", botSlug: "commit", cost: 9 }),
  ];
  expect(runTotalCost(runs[0]!, runs, () => undefined)).toBe(5);
});

// Run 1 is covered by a subscription, so its 0 holds against the 1.49 that the live result names.
// Run 2 has a call that did not complete, so 0.3 is a lower bound. Run 3 has no known cost: the
// live 0 is not taken for a price. Run 4 is at work, and its live 2 replaces the stored 1. The
// total is 0 + 0.3 + 2, with the unknown one marking it as a minimum.
test("a run costs what the person pays for it, which may be more than is known", () => {
  const result = { cost: 1.49 } as NonNullable<TranscriptState["result"]>;
  const partial = { status: "partial", startedCalls: 1, completedCalls: 0 } as const;
  const paid = { status: "done", costBasis: "api-key" } as const;
  const { threadStats, threadStatsData } = statsOf(
    [
      conversationRun({ id: "1", status: "done", cost: 1.49, billableCost: 0, costBasis: "subscription" }),
      conversationRun({ id: "2", ...paid, billableCost: 0.3, usageAccounting: partial }),
      conversationRun({ id: "3", ...paid }),
      conversationRun({ id: "4", status: "streaming", billableCost: 1, costBasis: "api-key" }),
    ],
    { 1: { result }, 3: { result: { ...result, cost: 0 } }, 4: { billableCost: 2 } },
  );
  const costs = threadStatsData.value.rows.map(({ id, cost, isCostAtLeast }) => [id, cost, isCostAtLeast]);
  // Sorting by id first keeps this check independent of the order of the rows.
  expect(costs.sort()).toEqual([
    ["1", 0, false],
    ["2", 0.3, true],
    ["3", null, true],
    ["4", 2, false],
  ]);
  expect(threadStats.value).toMatchObject({ totalCost: 2.3, isCostAtLeast: true });
});

// A child follows its parent directly, so c comes before b. The parent of b is not in the list,
// which puts b at depth 0. Neither x nor y has a root above it; the one that comes first is taken
// as the root and the other goes below it, so no run is lost and the walk ends.
test("runs without a parent here stand by themselves, also when they name each other", () => {
  const run = (id: string, parentRunId: string | null) => ({ id, parentRunId });
  const order = runTreeOrder([run("a", null), run("b", "gone"), run("c", "a"), run("x", "y"), run("y", "x")]);
  expect(order.map(({ run, depth }) => `${run.id}${depth}`)).toEqual(["a0", "c1", "b0", "x0", "y1"]);
});

// Commits are told apart by id, so the repeated one counts once. The paths a, b and c make three
// files, while lines add up per commit to 20 and 2. The 99 lines that the run reports do not count
// beside commits.
test("a commit and a file count once, and lines come from the workspace where it tells", () => {
  const commit = { id: "app:1", paths: ["a", "b"], filesChanged: 2, additions: 10, deletions: 1 };
  const change = { path: "a", kind: "modify", additions: 99, deletions: 99 } as const;
  const later = { ...commit, id: "app:2", paths: ["b", "c"] };
  expect(workspaceChanges({ commits: [commit, commit, later], repos: [], fileChanges: [change] })).toEqual({
    commits: 2,
    filesChanged: 3,
    additions: 20,
    deletions: 2,
  });
  expect(workspaceChanges({ commits: [], repos: [], fileChanges: [change, change] }).filesChanged).toBe(1);
});

// The runs tell of two files with 8 added and 4 deleted lines. More differing files win even
// without lines; at an equal number they win if they have lines; with fewer, what the runs tell
// stands.
test("without a word from the workspace, files and lines come from whoever knows of more files", () => {
  const told = ["a", "b"].map((path) => ({ path, kind: "modify", additions: 4, deletions: 2 }) as const);
  // Object.values gives files, additions and deletions in that order, because both sources list
  // their fields so.
  const totals = (filesChanged: number, additions: number) => {
    const differing = { filesChanged, additions, deletions: 0 };
    const { commits, ...lines } = workspaceChanges({ commits: [], repos: [], fileChanges: told, differing });
    return Object.values(lines);
  };
  expect(totals(15, 30)).toEqual([15, 30, 0]);
  expect(totals(2, 30)).toEqual([2, 30, 0]);
  // Nobody has read the files yet.
  expect(totals(15, 0)).toEqual([15, 0, 0]);
  expect(totals(2, 0)).toEqual([2, 8, 4]);
  // Some were committed since.
  expect(totals(1, 30)).toEqual([2, 8, 4]);
});
