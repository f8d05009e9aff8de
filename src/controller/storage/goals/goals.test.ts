/*
 * Exercises goals end to end against a real SQLite store: creating, pausing, judging, editing and
 * resuming them, and the refusals in between. Each test calls `open` for stores of its own, drives
 * `LocalGoals` through small helpers and reads the result back through `live`, `panel` or
 * `criteria`. Most verdicts are written only while a goal is pursued, whereas edits and a person's
 * acceptance need a stopped one, so the order of `judge`, `pause` and `resume` in a test matters.
 */
import { randomUUID } from "node:crypto";
import { afterEach, expect, test, vi } from "vitest";
import type { GoalCheckKind } from "#shared/goals/criteria.ts";
import { temporaryRuns } from "#test/runs.ts";
import type { Run } from "../runs/run.ts";
import type { WholeGoal } from "./goal.ts";
import { ActiveGoalExists } from "./goal.ts";
import { LocalGoals } from "./goals.ts";

// The last test fakes the date. Restoring it here, not at that test's end, also covers a test that
// fails halfway.
afterEach(() => void vi.useRealTimers());

const criterion = (text: string, checkKind: GoalCheckKind = "human") => ({ text, checkKind });
const criteria = [criterion("It works"), criterion("Tests pass", "test")];

async function open() {
  const stores = await temporaryRuns();
  const { sqlite, threadId } = stores;
  const goals = new LocalGoals(stores.database);
  return {
    ...stores,
    goals,
    // `change` is spread last, so a test can override any field, even the thread. With no required
    // argument, `create` can itself be handed to `expect(...).toThrow`.
    create: (change: object = {}) => goals.create({ threadId, objective: "Ship it", criteria, ...change }),
    // Pairs come in ordinal order. Once the goal has ended, `live` finds nothing and this gives
    // undefined.
    marks: () => goals.live(threadId)?.criteria.map(({ status, agentDone }) => [status, agentDone]),
    /** Writes a check's verdict on each criterion, in order. */
    judge({ id: goalId, criteria: judged }: WholeGoal, ...statuses: WholeGoal["criteria"][number]["status"][]) {
      // Fewer statuses than criteria leave the rest unjudged. Each entry of the result tells
      // whether that verdict was written, which is false when the goal is not being pursued.
      return statuses.map((status, index) =>
        goals.recordVerification({
          goalId,
          criterionId: judged[index]!.id,
          status,
          evidence: { text: "Seen." },
          checkedByRunId: "check",
        }),
      );
    },
    /** Has a run of the thread cost something. */
    spend({ id }: Run, dollars: number) {
      // Only `billable_cost` gets the amount, because `spendUsd` totals that column. The other
      // costs stay 0, so summing a wrong one would show.
      sqlite
        .prepare(
          `INSERT INTO run_cost_snapshots
             (run_id, usage_json, cost, billable_cost, provider_cost, cost_basis, cost_breakdown_json, frozen_at, updated_at)
           VALUES (?, '{}', 0, ?, 0, '', '{}', '', '')`,
        )
        .run(id, dollars);
    },
  };
}

test("a thread has one live goal, and shows the newest that was not dismissed", async () => {
  const { create, goals, threadId } = await open();
  const first = create();
  expect(first).toMatchObject({ threadId, objective: "Ship it", state: "pursuing", maxTurns: 25, budgetUsd: null });
  expect(first.criteria).toMatchObject([
    { ordinal: 1, text: "It works", checkKind: "human", status: "unknown", agentDone: false, evidence: null },
    { ordinal: 2, text: "Tests pass", checkKind: "test" },
  ]);
  expect(create).toThrow(ActiveGoalExists);
  expect(create).toThrow(expect.objectContaining({ goal: first }));
  // The new id has no live goal in its way, but the insert selects from `threads` and so adds no
  // row, which `create` turns into this error.
  expect(() => create({ threadId: randomUUID() })).toThrow("Thread not found.");

  expect(goals.clear(threadId)).toMatchObject({
    state: "unmet",
    stopReason: "user_cleared",
    endedAt: expect.any(String),
  });
  expect([goals.live(threadId), goals.clear(threadId)]).toEqual([null, null]);
  const second = create({ objective: "Polish it" });
  // Both goals may be created within the same millisecond. `panel` then falls back on the higher
  // rowid, so the second still wins.
  expect(goals.panel(threadId)).toEqual(second);
  expect([goals.dismiss(second.id), goals.dismiss(second.id)]).toEqual([true, false]);
  // Dismissal only affects `panel`, which goes back to the older, ended goal. `live` ignores it
  // and still finds the second.
  expect(goals.panel(threadId)).toMatchObject({ id: first.id, criteria: first.criteria });
  expect(goals.live(threadId)?.id).toBe(second.id);
});

// Infinity passes the test for more than 0 and is caught only by `Number.isFinite`.
test.each([0, -1, Number.POSITIVE_INFINITY])("a budget of %d is refused with a sentence", async (budgetUsd) => {
  const { create, goals, threadId } = await open();
  expect(() => create({ budgetUsd })).toThrow("The budget of a goal must be more than $0.");
  expect(goals.panel(threadId)).toBe(null);
});

test("whoever acts on an older state changes nothing", async () => {
  const { create, goals, judge, threadId } = await open();
  const goal = create();
  expect(goals.pause(threadId)).toMatchObject({ state: "paused", stopReason: "user_paused" });
  // The copy includes `updatedAt`, so comparing with it below also shows that no refused call
  // touched the row's time.
  const stored = goals.live(threadId);

  expect(goals.pause(threadId)).toBe(null);
  expect(goals.markState(goal.id, "achieved", "all criteria proven", "pursuing")).toBe(null);
  expect(goals.summarize(goal.id, threadId, "Other")).toBe(null);
  expect(judge(goal, "proven")).toEqual([false]);
  expect(goals.resetForCheck(goal.id, [goal.criteria[0]!.id])).toBe(false);
  // The state is looked at before the reports, so an empty list is enough to get the refusal.
  expect(() => goals.reportProgress(threadId, [])).toThrow("No pursuing goal on this thread.");
  // A paused goal is still live and may have its criteria replaced, so only the wrong goal id
  // prevents this empty list from wiping them.
  expect(goals.replaceCriteriaById(randomUUID(), threadId, [])).toBe(null);
  expect(goals.live(threadId)).toEqual(stored);

  expect(goals.resume(threadId)).toMatchObject({ state: "pursuing", stopReason: null });
  // Without an expected state the move is made from any state. `endedAt` is set only for
  // `achieved` and `unmet`, hence null here and a time on the next line.
  expect(goals.markState(goal.id, "budget_limited", "turn cap reached (25/25)")).toMatchObject({ endedAt: null });
  expect(goals.markState(goal.id, "achieved", null)).toMatchObject({ endedAt: expect.any(String) });
});

test("the agent's marks reset what they take back, and count as progress before a check has looked", async () => {
  const { create, goals, judge, marks, threadId } = await open();
  const goal = create();
  const standstill = () => goals.recordLoopProgress({ goalId: goal.id, noProgressTurns: 1, diffFingerprint: "a" });
  const progress = () => {
    const { noProgressTurns, lastDiffFingerprint } = goals.live(threadId)!;
    return [noProgressTurns, lastDiffFingerprint];
  };
  standstill();
  // Ids are trimmed and lowercased before the comparison, so a sloppy copy still matches. This
  // first mark on an unchecked criterion also clears the standstill: 1 and "a" become 0 and null.
  goals.reportProgress(threadId, [{ id: ` ${goal.criteria[0]!.id.toUpperCase()}`, done: true }]);
  judge(goal, "proven", "proven");
  expect([marks(), progress()]).toEqual([
    [
      ["proven", true],
      ["proven", false],
    ],
    [0, null],
  ]);
  standstill();
  // A null fingerprint keeps "a" while the count goes from 1 to 2.
  goals.recordLoopProgress({ goalId: goal.id, noProgressTurns: 2, diffFingerprint: null });
  // The first pass newly marks criterion 2, but a check has already looked at it, so the count
  // stays 2. The second pass takes the mark back, which drops its proof and leaves criterion 1
  // proven.
  for (const done of [true, false]) {
    goals.reportProgress(threadId, [
      { ordinal: 1, done: true },
      { ordinal: 2, done },
    ]);
  }
  expect([marks(), progress()]).toEqual([
    [
      ["proven", true],
      ["unknown", false],
    ],
    [2, "a"],
  ]);

  const [first, second] = goal.criteria.map(({ id }) => id);
  const list = `1. (id ${first}) It works; 2. (id ${second}) Tests pass`;
  // A valid report that would undo criterion 1 stands ahead of each faulty one. All names are
  // resolved before anything is written, so its proof must survive the three refusals.
  const once = { ordinal: 1, done: false };
  expect(() => goals.reportProgress(threadId, [once, { ordinal: 3, done: true }])).toThrow(
    `Unknown criterion ordinal 3 — it may be mistyped. Current criteria: ${list}. Report by ordinal or by exact id.`,
  );
  expect(() => goals.reportProgress(threadId, [once, { id: "X", done: true }])).toThrow("Unknown criterion id X —");
  // Ordinal 1 and the first id resolve to the same criterion, so duplicates are found even when
  // named in different ways.
  expect(() => goals.reportProgress(threadId, [once, { id: first, done: true }])).toThrow(
    "Each criterion may be reported only once.",
  );
  expect(marks()).toEqual([
    ["proven", true],
    ["unknown", false],
  ]);
});

test("a check starts from no verdicts, and may leave one as it was", async () => {
  const { create, goals, judge, marks, threadId } = await open();
  const goal = create();
  const ids = goal.criteria.map(({ id }) => id);
  judge(goal, "proven", "not_proven");
  // A null status keeps the earlier "proven", while the evidence and the run id are overwritten.
  const verification = { goalId: goal.id, criterionId: ids[0]!, status: null, checkedByRunId: "later" };
  expect(goals.recordVerification({ ...verification, evidence: { error: "Timed out." } })).toBe(true);
  expect(goals.criteria(goal.id)).toMatchObject([
    { status: "proven", evidence: { error: "Timed out." }, lastCheckedRunId: "later" },
    { status: "not_proven", evidence: { text: "Seen." }, lastCheckedRunId: "check" },
  ]);
  // Marked so that the reset can be seen to clear verdicts but not the agent's marks. Those are
  // cleared by `reopen`.
  goals.reportProgress(threadId, [{ ordinal: 1, done: true }]);
  expect(goals.resetForCheck(goal.id, ids)).toBe(true);
  expect(marks()).toEqual([
    ["unknown", true],
    ["unknown", false],
  ]);
  goals.reopen(ids);
  expect(marks()).toEqual([
    ["unknown", false],
    ["unknown", false],
  ]);
});

test("the person accepts what no check could judge, and ends the goal with the last of it", async () => {
  const { create, goals, judge, threadId } = await open();
  const goal = create({ criteria: [...criteria, criterion("It is pretty")] });
  judge(goal, "not_checkable", "not_proven", "not_checkable");
  const accept = (index: number) =>
    goals.acceptCriterion({ threadId, goalId: goal.id, criterionId: goal.criteria[index]!.id });
  // The goal is still pursued here, and acceptance needs a paused one.
  expect(() => accept(0)).toThrow("This goal is no longer awaiting review.");
  goals.pause(threadId, "awaiting human acceptance");
  expect(() => accept(1)).toThrow("This criterion no longer needs human review.");
  accept(0);
  expect(() => accept(0)).toThrow("This criterion no longer needs human review.");
  expect(goals.live(threadId)?.criteria[0]).toMatchObject({
    status: "proven",
    agentDone: true,
    evidence: { text: "Accepted by a person after reviewing the evidence.", acceptedBy: "local" },
  });

  // Verdicts are written only to a pursued goal, so it is resumed for `judge` and paused again for
  // `accept`. The third criterion stays `not_checkable` until its acceptance makes all three
  // proven and ends the goal.
  goals.resume(threadId);
  judge(goal, "proven", "proven");
  goals.pause(threadId);
  accept(2);
  expect(goals.panel(threadId)).toMatchObject({ state: "achieved", stopReason: "all criteria accepted" });
});

test("a run is one turn however often it is counted", async () => {
  const { create, goals } = await open();
  const { id } = create();
  expect(["a", "a", "b"].map((runId) => goals.incrementTurns(id, runId))).toEqual([1, 1, 2]);
  // An unknown goal yields no row to insert and none to read, so the count is 0.
  expect(goals.incrementTurns(randomUUID(), "a")).toBe(0);
});

test("a stopped goal is edited while nothing works on its thread", async () => {
  const { bring, create, goals, judge, marks, runs, submit, threadId } = await open();
  const goal = create({ budgetUsd: 5 });
  // Proven before the pause, so that the edits below show which of them keep a proof and which
  // drop it.
  judge(goal, "proven", "proven");
  const edit = (change: object = {}) =>
    goals.update({
      threadId,
      goalId: goal.id,
      objective: "Ship it",
      criteria,
      maxTurns: 30,
      budgetUsd: null,
      busy: false,
      ...change,
    });
  expect(edit).toThrow("Pause this goal before editing it.");
  goals.pause(threadId);
  expect(() => edit({ threadId: randomUUID() })).toThrow("Pause this goal before editing it.");
  const wait = "Wait for the current work to stop before changing the goal.";
  expect(() => edit({ busy: true })).toThrow(wait);
  // A submitted run blocks the edit by itself, though `busy` is false. It has to reach "done"
  // first.
  const run = submit();
  expect(edit).toThrow(wait);
  runs.transition(bring(run, "running").id, "done");

  // Same objective and criteria, so only the limits change and the proofs stay. A new objective,
  // as in the next edit, resets them.
  edit();
  expect(goals.live(threadId)).toMatchObject({ state: "paused", maxTurns: 30, budgetUsd: null });
  expect(marks()).toEqual([
    ["proven", false],
    ["proven", false],
  ]);
  edit({ objective: "Ship it all" });
  expect(marks()).toEqual([
    ["unknown", false],
    ["unknown", false],
  ]);
  // `toReversed` copies, so the shared `criteria` keep their order for other tests.
  edit({ objective: "Ship it all", criteria: criteria.toReversed() });
  expect(goals.live(threadId)).toMatchObject({
    objective: "Ship it all",
    criteria: [{ ordinal: 1, text: "Tests pass" }, { ordinal: 2 }],
  });
});

test("a stopped goal goes on with a run, within its limits", async () => {
  const { bring, create, goals, spend, submit, threadId } = await open();
  // Only `Date` is faked, so timers that awaited work may need keep running.
  vi.useFakeTimers({ toFake: ["Date"], now: 1_000 });
  // This run costs 7, above the coming budget of 5, but begins before the goal does. It must not
  // count, or the first resume would be refused.
  spend(bring(submit(), "done"), 7);
  vi.setSystemTime(2_000);
  const goal = create({ budgetUsd: 5, maxTurns: 2 });
  const resume = (busy = false, runId = "") => goals.resumeWithRun(threadId, runId, busy);
  expect(() => resume(true)).toThrow("No paused goal to resume.");
  expect(resume()).toMatchObject({ state: "pursuing" });
  goals.pause(threadId);
  expect(() => resume(true)).toThrow("Wait for the current work to stop before resuming the goal.");
  const run = submit();
  expect(resume).toThrow("Wait for the current work to stop before resuming the goal.");
  // The waiting run no longer blocks when it is the very one named to resume with.
  expect(resume(false, run.id)).toMatchObject({ state: "pursuing" });

  const limits = "Adjust the goal limits before resuming.";
  // The run starts at the same faked time as the goal, and `spendUsd` includes that moment. The
  // sum is 5 rather than 12, which exactly reaches the budget and is enough to refuse.
  spend(bring(run, "done"), 5);
  expect(goals.spendUsd(threadId, goal.startedAt)).toBe(5);
  goals.markState(goal.id, "budget_limited", "budget reached ($5.00 of $5)");
  expect(resume).toThrow(limits);
  const settings = { threadId, goalId: goal.id, objective: "Ship it", criteria, busy: false };
  // Lifting the budget suffices, as no turns have been counted yet. Two turns then fill the cap of
  // 2, so the last refusal comes from the turns alone.
  goals.update({ ...settings, maxTurns: 2, budgetUsd: null });
  expect(resume()).toMatchObject({ state: "pursuing", stopReason: null });

  goals.incrementTurns(goal.id, "a");
  goals.incrementTurns(goal.id, "b");
  goals.pause(threadId);
  expect(resume).toThrow(limits);
});
