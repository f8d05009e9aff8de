/*
 * Exercises reviews, messages, schedules and allowances through temporaryTarn, which gives each
 * test its own setup and a clock that moves only by pass. Messages arrive with send, begin hands
 * out the id of the next run or null when none may start, and end closes that run with a reply or
 * an error. Scheduled reviews need three steps in order: due notes what the schedule asks for,
 * materialize makes turns of the noted events, and begin starts one. Costs are set by hand for
 * each run, so the sums in the budget tests can be followed exactly.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { DEFAULT_TARN_AUTONOMY } from "#ipc/tarn-autonomy.ts";
import { TARN_ALLOWANCE_SPENT } from "#shared/product/tarn-allowance.ts";
import { temporaryTarn } from "#test/tarn.ts";

/**
 * In minutes, the unit that pass takes.
 */
const DAY = 24 * 60;

test("one run answers all messages that its prompt has seen, and later ones wait", async () => {
  const { begin, end, scopeKey, send, tarnTurns } = await temporaryTarn();
  for (const body of ["One", "Two", "Three"]) await send(body);
  const run = begin()!;
  await send("Four");
  expect(begin()).toBeNull();
  // The first three belong to the run that has begun, so only "Four" is left waiting.
  expect(tarnTurns.countPending(scopeKey)).toBe(1);
  end(run, { reply: "Yes" });
  end(begin()!, { reply: "Yes" });
  // The second run took "Four", and nothing remains after its reply.
  expect(begin()).toBeNull();
});

test("a run that ends without a word answers nobody: the messages beside its own come again", async () => {
  const { begin, end, scope, send, tarn, tarnTurns } = await temporaryTarn();
  const { postId } = await send("One");
  await send("Two");
  // Ending without a reply leaves both messages open, though the run itself did not fail.
  end(begin()!);
  const again = begin()!;
  // The retry carries the post of the first message and counts as attempt 1.
  expect(tarnTurns.ofRun(again)).toMatchObject({ postId, retryAttempt: 1 });
  end(again, { reply: "One is done." });
  // The one reply settled "Two" as well, although it speaks only of "One".
  expect(begin()).toBeNull();
  expect(tarn.context(scope).replyFailed).toBe(false);
});

test("a review that was not let in leaves no trace, and comes again with its messages", async () => {
  const { allow, begin, end, pass, runs, scope, scopeKey, send, tarnAutonomy, tarnTurns } = await temporaryTarn();
  await send("Go");
  end(begin()!, { reply: "Yes" });
  // Taken before the manual review, to show later that the refused one moved neither the last
  // cycle time nor the 24-hour counts.
  const before = tarnAutonomy.view(scope).status;

  tarnAutonomy.enqueue(scopeKey, "manual", "Manual review", randomUUID(), true);
  tarnAutonomy.materialize();
  const runId = begin()!;
  await send("More");
  // Any stored change raises the revision, so the run that has already begun now belongs to an
  // older one.
  allow({ maxInFlight: 3 });
  const { threadId } = runs.get(runId);
  // The revision is compared before the exemption for manual reviews, so even this one is refused.
  // The refusal also puts the cycle on hold, which the status below depends on.
  expect(() => tarnAutonomy.assertCanStart({ id: runId, threadId })).toThrow(/changed while this review was queued/);
  // The text is the run's own and may say anything.
  end(runId, { error: "Cancelled" });
  const { status } = tarnAutonomy.view(scope);
  // The cycle stays skipped with the reason of the refusal, although its run ended with an error
  // afterwards.
  expect(status).toMatchObject({
    lastCycleAt: before.lastCycleAt,
    cycles24h: before.cycles24h,
    blockedReason: expect.stringMatching(/changed while this review was queued/),
    recentCycles: [{ origin: "manual", status: "skipped" }, { origin: "human" }],
  });

  pass(1);
  tarnAutonomy.materialize();
  // The new run was begun under the current revision, so the same check now lets it pass.
  const again = begin()!;
  expect(tarnTurns.ofRun(again)?.origin).toBe("manual");
  expect(() => tarnAutonomy.assertCanStart({ id: again, threadId })).not.toThrow();
});

test("a failure counts as one, whatever its words", async () => {
  const { begin, end, scope, send, tarnAutonomy } = await temporaryTarn();
  await send("Go");
  // The text reads like a spent budget, but the status must come from how the run ended and not
  // from its wording.
  end(begin()!, { error: "New API work is paused: the daily API budget of $1.00 has been reached." });
  expect(tarnAutonomy.view(scope).status.recentCycles).toMatchObject([{ status: "failed" }]);
  // The message is retried at once, without the clock moving.
  expect(begin()).not.toBeNull();
});

test("missed reviews come once, and only while there is something new to see", async () => {
  const { allow, begin, end, pass, scope, send, tarnAutonomy } = await temporaryTarn();
  allow({ cadenceCron: "0 * * * *" });
  // One round of the scheduled path, returning the run it leads to or null.
  const sweep = () => {
    tarnAutonomy.due();
    tarnAutonomy.materialize();
    return begin();
  };
  tarnAutonomy.setState(scope, "paused");
  // An hourly schedule misses 72 reviews in these three days.
  pass(3 * DAY);
  expect(sweep()).toBeNull();
  // Resuming keeps the cadence, and with it the overdue wake time, so the next sweep finds one
  // review due.
  tarnAutonomy.setState(scope, "active");
  end(sweep()!, { reply: "All is well." });
  expect(sweep()).toBeNull();
  // The next time is counted from now and not from the missed one, which would otherwise bring up
  // the other missed hours one by one.
  expect(tarnAutonomy.view(scope).status.nextWakeAt).toBe("2026-01-04T09:00:00.000Z");

  pass(60);
  // An hour later a review is due again, but nothing has happened since the last, so it is
  // recorded as skipped and leaves no event behind.
  expect(sweep()).toBeNull();
  expect(tarnAutonomy.view(scope).status).toMatchObject({
    lastRunOutcome: "skipped",
    lastRunReason: "Project state is unchanged since the last review.",
    pendingEvents: 0,
  });
  await send("News");
  expect(begin()).not.toBeNull();
});

test("a clock that was ahead holds up neither reviews nor messages for long", async () => {
  const { allow, begin, end, pass, scope, send, tarn, tarnAutonomy } = await temporaryTarn();
  // Everything up to the jump back is stored with times a year ahead, the next review and the
  // retry of the message included.
  pass(365 * DAY);
  allow({ cadenceCron: "0 9 * * *", autonomy: "autonomous" });
  await send("Go");
  for (let attempt = 0; attempt < 3; attempt++) end(begin()!, { error: "No network" });
  // After three failures the message waits before it is tried again.
  expect(begin()).toBeNull();
  pass(-365 * DAY);
  // A wake time that lies too far ahead for the schedule is worked out anew, here as 09:00 of the
  // present day.
  tarnAutonomy.due();
  expect(tarnAutonomy.view(scope).status.nextWakeAt).toBe("2026-01-01T09:00:00.000Z");
  // The wait set by the fast clock no longer holds the message back.
  end(begin()!, { reply: "Here I am." });
  expect(tarn.context(scope).lastError).toBeNull();
  // Two hours carry the clock past 09:00, so the daily review is due.
  pass(2 * 60);
  tarnAutonomy.due();
  tarnAutonomy.materialize();
  expect(begin()).not.toBeNull();
});

// The first schedule can be read but never fires, the next two cannot be read (the last of them
// has six fields instead of five), and the fourth case fails on its time zone.
test.each([
  [{ cadenceCron: "0 0 30 2 *" }, /no day that ever comes/],
  [{ cadenceCron: "every day" }, /cannot read the schedule every day/],
  [{ cadenceCron: "0 0 0 1 1 *" }, /cannot read the schedule/],
  [{ cadenceTimezone: "Mars/Base" }, /Unknown time zone Mars\/Base/],
])("a schedule of %j is refused", async (settings, message) => {
  const { allow, scopeKey, tarnAutonomy } = await temporaryTarn();
  expect(() => allow(settings)).toThrow(message);
  // The refusal comes before the write, so the settings still read as the defaults of an enabled
  // scope.
  expect(tarnAutonomy.settings(scopeKey)).toEqual({ ...DEFAULT_TARN_AUTONOMY, state: "active" });
});

test("a new direction is told to Tarn, and whoever lets it act by itself gets a review every hour", async () => {
  const { allow, begin, end, forum, mentions, posts, scope, tarnAutonomy, topicId } = await temporaryTarn();
  allow({ autonomy: "autonomous", direction: "Make it faster" });
  expect(posts()).toEqual(["Standing direction updated. Mode: autonomous.\n\nMake it faster"]);
  // No schedule was given, so the hourly one was filled in and its next full hour is 09:00.
  expect(tarnAutonomy.view(scope).status.nextWakeAt).toBe("2026-01-01T09:00:00.000Z");
  end(begin()!, { reply: "Yes." });
  // A closed topic must not keep a new direction from reaching Tarn.
  forum.setState({ topicId: topicId(), state: "closed" });
  allow({ autonomy: "autonomous", direction: "Ask @researcher first" });
  expect(begin()).not.toBeNull();
  // The name in the direction is posted without its power to summon, so no agent gets a turn from
  // it.
  expect(mentions.turnsToday(topicId())).toBe(0);
});

test("within 24 hours Tarn reviews 20 times by itself, and goes on to answer", async () => {
  const { allow, begin, end, pass, scope, scopeKey, send, tarnAutonomy } = await temporaryTarn();
  // A review every minute lets the test reach the limit of 20 within the window.
  allow({ autonomy: "autonomous", cadenceCron: "* * * * *" });
  await send("Go");
  // This turn answers the person, so it does not use up one of the 20 automatic reviews.
  end(begin()!, { reply: "Yes" });
  const review = () => {
    pass(1);
    tarnAutonomy.due();
    tarnAutonomy.materialize();
    return begin();
  };
  for (let count = 0; count < 20; count++) end(review()!, { reply: "Yes" });
  // The 21st is held back, and the reason is noted in the scope's row.
  expect(review()).toBeNull();
  expect(tarnAutonomy.view(scope).status.blockedReason).toMatch(/allowance of 20 automatic reviews/);
  // Turns caused by the person are counted against their own limit of 50.
  expect(tarnAutonomy.assertCycleAllowed(scopeKey, "human")).toBeNull();
  // The window is a rolling one, so a day later the 20 reviews have all left it.
  pass(DAY);
  expect(review()).not.toBeNull();
});

test("money that is spent, reserved or unknown holds reviews up, but not the person's own", async () => {
  const tarn = await temporaryTarn();
  const { allow, begin, commission, costs, end, pass, scopeKey, send, set, tarnAutonomy, threads } = tarn;
  const why = () => tarnAutonomy.assertCycleAllowed(scopeKey, "human");
  allow({ dailySpendCapUsd: 2, totalDailySpendCapUsd: 10 });
  await send("Go");
  const run = begin()!;
  // The contract reserves its whole budget at once: 10 less 9.95 leaves 0.05, which is below the
  // 0.10 that a review needs.
  const worker = commission(run, { budgetUsd: 9.95 });
  expect(tarnAutonomy.budget(scopeKey)).toMatchObject({ reservedUsd: 9.95, remainingUsd: expect.closeTo(0.05) });
  expect(why()).toBe("The total work allowance of $10.00 is spent or reserved.");
  // What the worker spends comes out of its own reservation: 9.95 less 4 leaves 5.95 reserved, and
  // the remainder is still 0.05.
  costs.set(worker.id, 4);
  expect(tarnAutonomy.budget(scopeKey)).toMatchObject({ totalUsd: 4, reservedUsd: expect.closeTo(5.95) });

  // Put away and at rest, it holds neither money nor a place.
  threads.setArchived(worker.threadId, true);
  expect(tarnAutonomy.inFlight(scopeKey)).toBe(1);
  set(worker, "done");
  expect(tarnAutonomy.inFlight(scopeKey)).toBe(0);
  // Only the 4 already spent still counts, so 6 of the 10 are free.
  const free = { totalUsd: 4, reservedUsd: 0, remainingUsd: 6 };
  expect(tarnAutonomy.budget(scopeKey)).toMatchObject(free);
  // So too when the person stops it.
  threads.setArchived(worker.threadId, false);
  expect(tarnAutonomy.budget(scopeKey)).not.toMatchObject(free);
  tarn.tarn.markUserStopped(worker.threadId);
  expect(tarnAutonomy.budget(scopeKey)).toMatchObject(free);

  // The turn's own cost of 2 reaches the review cap of 2, a limit apart from the total one.
  costs.set(run, 2);
  expect(why()).toBe("The review allowance of $2.00 for the rolling 24 hours has been reached.");
  // A null cost stands for usage whose price is unknown, and that is checked before either cap.
  costs.set(run, null);
  expect(why()).toMatch(/^Recorded usage has unknown prices\./);
  // What the person starts by hand returns before any allowance is looked at.
  expect(tarnAutonomy.assertCycleAllowed(scopeKey, "manual")).toBeNull();
  end(run, { reply: "Yes" });
  // One minute more than a day puts the unpriced run outside the window.
  pass(DAY + 1);
  expect(why()).toBeNull();
});

test("a turn that was stopped before its model was asked anything holds nothing up", async () => {
  const { allow, begin, scopeKey, send, sqlite, tarnAutonomy } = await temporaryTarn();
  allow({});
  await send("Go");
  const run = begin();
  const why = (status: string) => {
    // The dispatch key is set in all three cases, so the status alone makes the difference.
    sqlite.prepare("UPDATE runs SET status = ?, engine_dispatch_key = 'sent' WHERE id = ?").run(status, run);
    return tarnAutonomy.assertCycleAllowed(scopeKey, "human");
  };
  // Without a recorded cost, a cancelled or failed run counts for nothing, while a finished one
  // counts as usage with unknown prices.
  expect([why("cancelled"), why("error"), why("done")]).toEqual([null, null, expect.stringMatching("unknown prices")]);
});

test("what waits in a removed project goes on when its folder is opened again", async () => {
  const { allow, begin, pass, projectId, scopeKey, send, sqlite, tarnAutonomy } = await temporaryTarn();
  // Takes a time to mark the project as removed, or null to bring it back.
  const remove = (at: string | null) => sqlite.prepare("UPDATE projects SET removed_at = ?").run(at);
  allow({ cadenceCron: "0 * * * *" });
  await send("Go");
  tarnAutonomy.enqueue(scopeKey, "manual", "Manual review");
  remove("2026-01-01T08:00:00.000Z");
  pass(60);
  tarnAutonomy.due();
  tarnAutonomy.materialize();
  expect(begin()).toBeNull();
  remove(null);
  tarnAutonomy.materialize();
  // The message and the manual review both outlasted the removal, and the hour that fell due in
  // between added no third.
  expect(tarnAutonomy.view({ projectId }).status.pendingEvents).toBe(2);
  expect(begin()).not.toBeNull();
});

test("a clock that is set back while Tarn works makes no money forgotten", async () => {
  const { allow, begin, costs, end, pass, scopeKey, send, tarnAutonomy } = await temporaryTarn();
  allow({ dailySpendCapUsd: 1 });
  await send("Go");
  const run = begin()!;
  costs.set(run, 1);
  // The run starts at some time T and ends, by the clock, five hours before it.
  pass(-5 * 60);
  end(run, { reply: "Yes" });
  // It is now T plus 20 hours. Counted from its end the run would be 25 hours old and forgotten,
  // but counted from its start it still falls within the window.
  pass(DAY + 60);
  expect(tarnAutonomy.budget(scopeKey).ownUsd).toBe(1);
  // One minute past T plus 24 hours the cost drops out.
  pass(4 * 60 + 1);
  expect(tarnAutonomy.budget(scopeKey).ownUsd).toBe(0);
});

test("a turn that comes to no end is called off after an hour of work, whatever nobody knows of its cost", async () => {
  const { begin, costs, pass, send, tarnAutonomy } = await temporaryTarn();
  await send("Go");
  const runId = begin()!;
  costs.set(runId, null);
  // The first call gives the time from which the next one measures.
  expect(tarnAutonomy.callOff()).toEqual([]);
  // The lid was closed.
  pass(8 * 60);
  // The calls come a minute apart, as on a machine that is awake. Each such minute counts as work,
  // while the gap of eight hours before them adds nothing.
  for (let minute = 1; minute < 60; minute++) {
    expect(tarnAutonomy.callOff()).toEqual([]);
    pass(1);
  }
  expect(tarnAutonomy.callOff()).toEqual([]);
  pass(1);
  // The sixtieth single minute completes the hour, and the unknown cost of the run does not stand
  // in the way.
  expect(tarnAutonomy.callOff()).toEqual([{ runId }]);
});

test("workers end when all that Tarn may spend is spent, but not one that waits for the person", async () => {
  const { allow, begin, commission, costs, database, runs, send, tarnAutonomy } = await temporaryTarn();
  allow({ totalDailySpendCapUsd: 20 });
  await send("Go");
  const turn = begin()!;
  const [worker, asking] = [commission(turn).id, commission(turn).id];
  for (const id of [worker, asking]) runs.transition(id, "running");
  // A pending question marks this worker as waiting for the person.
  database.sqlite.prepare("UPDATE runs SET pending_attention = 'question' WHERE id = ?").run(asking);
  costs.set(worker, 19);
  // 19 of the 20 are spent, so both may go on.
  expect(tarnAutonomy.callOff()).toEqual([]);
  costs.set(asking, 1);
  // The last dollar reaches the cap. The waiting worker is spared although it spent that dollar,
  // and the other is called off with the reason.
  expect(tarnAutonomy.callOff()).toEqual([{ runId: worker, reason: TARN_ALLOWANCE_SPENT }]);
});
