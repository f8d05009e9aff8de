/*
 * Drives commissioned workers through their life against a temporary store: commission within
 * budget and caps, stop, read, review, and the reports that reach the conversation. All tests but
 * the first start from a fixture that sends a direction, begins a turn on it and commissions one
 * worker. They then move runs through their statuses, write some states directly by SQL, and check
 * refusals by their message. Where the order in time matters, `pass` moves the clock on between
 * steps.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { temporaryTarn } from "#test/tarn.ts";
import type { Run } from "../runs/run.ts";

/** Tarn in the middle of a turn, with a worker that the turn commissioned. */
async function withWorker(title = "Job") {
  const stores = await temporaryTarn();
  const { begin, commission, goals, send, set, sqlite, tarnWorkers } = stores;
  await send("Build it");
  const caller = begin()!;
  const worker = commission(caller);
  stores.threads.rename(worker.threadId, title);
  const person = { scope: stores.scope };
  return {
    ...stores,
    caller,
    worker,
    person,
    /** Ends a run of the worker whose check proves all that was asked for. */
    prove(run: Run) {
      set(run, "done");
      // Looked up before `markState`, while the goal still counts as live. The criteria are set to
      // proven by SQL in place of a real check, so that `review` finds an achieved goal with its
      // criteria proven.
      const goal = goals.live(run.threadId)!;
      sqlite
        .prepare("UPDATE thread_goal_criteria SET status = 'proven', last_checked_run_id = ? WHERE goal_id = ?")
        .run(run.id, goal.id);
      goals.markState(goal.id, "achieved", null);
    },
    // Reviews as the person, so a `read` by `person` has to come first; one by the caller's turn
    // would not count.
    review: (run: Run, action: "resolve" | "dismiss" = "resolve") =>
      tarnWorkers.review(person, {
        threadId: run.threadId,
        expectedLatestRunId: run.id,
        action,
        reason: "Looked at it",
      }),
  };
}

test.each([
  [25, undefined, 10],
  [4, undefined, 4],
  [0.4, undefined, "Work budget unavailable: $0.40 remains after existing reservations."],
  [11, 12, "Work budget unavailable: $11.00 remains after existing reservations."],
])("with $%d left and $%s wanted a worker gets %s", async (totalDailySpendCapUsd, budgetUsd, expected) => {
  const { allow, begin, commission, everything, goals, send, tarnWorkers } = await temporaryTarn();
  // With no wish the budget is 10, or what is left if that is less: 25 gives 10 and 4 gives 4. A
  // stated wish is not cut down: 12 with 11 left is refused, not lowered to 11.
  allow({ totalDailySpendCapUsd });
  await send("Build it");
  const caller = begin();
  // A review needs some money itself, a commission more.
  const before = everything();
  if (typeof expected === "string") {
    expect(() => commission(caller!, { budgetUsd })).toThrow(expected);
    expect(everything()).toEqual(before);
  } else {
    const { threadId } = commission(caller!, { budgetUsd });
    const contract = goals.live(threadId);
    expect(contract).toMatchObject({ budgetUsd: expected, maxTurns: 4, objective: "Job" });
    expect(contract?.criteria).toMatchObject([{ text: "Build it", checkKind: "artifact" }]);
    expect(tarnWorkers.ofThread(threadId)).toMatchObject({ reviewState: "open", stopped: false });
  }
});

test("a turn commissions two workers by a direction, and as many as have a place by itself", async () => {
  const { allow, begin, caller, commission, end, send, threads } = await withWorker();
  commission(caller);
  // The fixture's worker was the first of this turn and the one above the second, so the third is
  // over the cap of two.
  expect(() => commission(caller)).toThrow("Per-cycle workstream cap reached (2).");
  // A turn that is under way cannot commission under settings changed since it began; it takes a
  // new turn, as below.
  allow({ autonomy: "autonomous", maxInFlight: 3 });
  expect(() => commission(caller)).toThrow(/changed during this review/);
  end(caller, { reply: "Two are at work." });
  await send("Go on");
  const next = begin()!;
  const { threadId } = commission(next);
  expect(threads.get(threadId).deliverySettings.prAutoCreate).toBe(false);
  expect(() => commission(next)).toThrow(/^In-flight workstream cap reached \(3\)/);
});

test("after the person's stop it takes a newer word of theirs to commission work", async () => {
  const { begin, caller, commission, end, send, tarn, worker } = await withWorker();
  // The stop also bars a different, new worker for the turn that is already running. A message
  // sent after it lifts the bar.
  tarn.markUserStopped(worker.threadId);
  expect(() => commission(caller)).toThrow(/^The person stopped commissioned work after this direction\./);
  end(caller, { reply: "Stopped." });
  await send("Now build the other one");
  expect(() => commission(begin()!)).not.toThrow();
});

test("only the run of a live turn acts, and only in its own project", async () => {
  const { caller, end, projects, scope, tarn, tarnAutonomy } = await withWorker();
  const other = projects.upsert({ root: "/other", source: "folder", remoteHost: null }, { dev: 1n, ino: 2n });
  const turn = tarn.forRun(caller);
  expect(() => tarn.authorizedProject(turn, other.id)).toThrow("That project is outside this conversation.");
  tarnAutonomy.setState(scope, "paused");
  expect(() => tarn.assertMayCommission(turn)).toThrow(/^Tarn is paused or disabled\./);
  end(caller, { reply: "Bye" });
  expect(() => tarn.forRun(caller)).toThrow("Only a running Tarn coordinator turn may use this tool.");
});

test("a result is read before it is accepted, and accepted once it is proven", async () => {
  const { person, prove, review, set, submit, tarn, tarnWorkers, topicId, worker } = await withWorker();
  // This read comes while the worker still has live work, so it leaves no receipt, and the review
  // below is refused although the person has looked.
  tarnWorkers.read(person, worker.threadId);
  set(worker, "done");
  expect(() => review(worker)).toThrow("Read the latest worker result before resolving or dismissing it.");
  expect(tarnWorkers.read(person, worker.threadId)).toMatchObject({
    latestRunId: worker.id,
    truncated: false,
    contract: { state: "pursuing", budgetUsd: 10 },
  });
  expect(() => review(worker)).toThrow(/^The work contract is not verified\./);
  prove(worker);
  const result = { threadId: worker.threadId, state: "resolved", latestRunId: worker.id };
  expect(review(worker)).toEqual(result);
  expect(review(worker)).toEqual(result);
  expect(() => review(worker, "dismiss")).toThrow("This workstream has already been reviewed.");
  expect(tarn.workState(topicId()).workstreams).toMatchObject([{ status: "accepted", itemStatus: "resolved" }]);
  // While a further prompt is at work the thread shows as running, and once it is done the earlier
  // acceptance shows again without a new review.
  const more = submit(worker.threadId);
  expect(() => review(worker)).toThrow("This thread has newer direction. Read it again before reviewing it.");
  expect(tarn.workState(topicId()).workstreams).toMatchObject([{ status: "running" }]);
  set(more, "done");
  expect(tarn.workState(topicId()).workstreams).toMatchObject([{ status: "accepted" }]);
});

test("what the person asks in a worker's thread by themselves is no part of its work", async () => {
  const { costs, pass, person, prove, review, runs, set, submit, tarn, tarnAutonomy, tarnWorkers, topicId, worker } =
    await withWorker();
  const { threadId } = worker;
  const ask = () => {
    // `IS_AFTER_WORK` compares with a strict greater-than, so the clock has to move on for the
    // prompt to fall after the end of the goal.
    pass(1);
    const run = submit(threadId);
    expect(() => tarnAutonomy.assertCanStart(run)).not.toThrow();
    return run;
  };
  set(worker, "running");
  // Costs of 11 are above the allowance of 10, so `assertCanStart` in `ask` would refuse these
  // prompts if they counted as contract work.
  costs.set(worker.id, 11);
  prove(worker);
  tarn.runStopped(ask().id);
  runs.transition(runs.listPrompts(threadId).at(-1)!.id, "cancelled");
  const question = ask();
  set(question, "done");
  expect(tarnWorkers.unreportedRunIds()).toEqual([question.id]);
  tarnWorkers.report(question.id, "It is red.");
  tarnWorkers.read(person, threadId);
  // The goal was achieved by the first run; the question is merely the newest prompt, which the
  // review has to name. The earlier proof still holds.
  review(question);
  const later = ask();
  tarn.runStopped(later.id);
  set(later, "done");
  expect(tarnWorkers.unreportedRunIds()).toEqual([]);
  expect(tarn.workState(topicId()).workstreams).toMatchObject([{ status: "accepted" }]);
});

test("the person stops a worker with the run that works, and with none that waits behind it or checks it", async () => {
  const { runs, set, submit, tarn, tarnAutonomy, tarnWorkers, wakeups, worker } = await withWorker();
  // Gives false while the worker is not marked as stopped, otherwise the ids of the other runs
  // that stop with it.
  const isStopped = (runId: string) => {
    const others = tarn.runStopped(runId);
    return tarnWorkers.ofThread(worker.threadId)!.stopped && others;
  };
  set(worker, "running");
  const { threadId } = worker;
  const waiting = submit(threadId);
  const next = runs.insertAutomation(randomUUID(), threadId, { prompt: "Go on" }, { kind: "goal-turn" }).run;
  const check = { id: randomUUID(), prompt: "Is it done?", engineId: "codex:gpt", model: "gpt" };
  runs.insertStage({ ...check, threadId, parentRunId: worker.id, botSlug: "goal_verifier", status: "running" });
  const plan = { reason: "Look again", prompt: null, recurrence: null, maxOccurrences: 1, expiresAt: null };
  const nextFireAt = new Date().toISOString();
  wakeups.createSchedule(threadId, worker.id, { kind: "schedule", nextFireAt, ...plan });
  // In order: a queued prompt of the person, an automatic goal turn and a verifier stage. Stopping
  // any of these three leaves the worker and its schedule alone.
  expect([waiting.id, next.id, check.id].map(isStopped)).toEqual([false, false, false]);
  expect(wakeups.pending(threadId)).toHaveLength(1);
  // What the person asked there still waits for its turn.
  expect(isStopped(worker.id)).toEqual([next.id]);
  // The application may end before the caller has cancelled it.
  expect(() => tarnAutonomy.assertCanStart(next)).toThrow("This work was stopped.");
  expect(() => tarnAutonomy.assertCanStart(waiting)).not.toThrow();
  expect(wakeups.pending(threadId)).toEqual([]);
});

test("a result counts for the prompt that the run took in, too", async () => {
  const { person, prove, review, runs, set, submit, tarn, tarnWorkers, topicId, worker } = await withWorker();
  set(worker, "running");
  const steering = submit(worker.threadId, { queueIntent: "current_work" });
  // From here the steering prompt belongs to the worker's run. It is still the newest prompt, so
  // the review names it, while `#assertAchieved` takes the status from the parent run.
  runs.claimCurrentWork(worker.id, steering.id, false);
  prove(worker);
  tarnWorkers.read(person, worker.threadId);
  expect(review(steering)).toMatchObject({ latestRunId: steering.id });
  expect(tarn.workState(topicId()).workstreams).toMatchObject([{ status: "accepted" }]);
});

test("each end and each question of a worker is told once, under a link that no title can break", async () => {
  const { posts, runs, scopeKey, set, sqlite, tarnTurns, tarnWorkers, worker } =
    await withWorker("a](https://evil) [b");
  // Both brackets of the title are escaped, so the link text cannot close early and the target
  // stays the thread's own path.
  const link = `[a\\](https://evil) \\[b](/app/thread/${worker.threadId})`;
  // Stores a question as an event and as the run's pending attention, tied by the token.
  // `recordQuestions` tells it first, so the single `recordQuestion` after it must return false.
  const ask = (token: string, question: object) => {
    const event = { kind: "question.ask", data: { token, prompt: "Which colour?", ...question } };
    sqlite
      .prepare("INSERT INTO run_events (run_id, seq, event_json, ts) SELECT ?1, count(*) + 1, ?2, 0 FROM run_events")
      .run(worker.id, JSON.stringify(event));
    sqlite
      .prepare("UPDATE runs SET pending_attention = 'question', pending_attention_token = ? WHERE id = ?")
      .run(token, worker.id);
    tarnWorkers.recordQuestions();
    return tarnWorkers.recordQuestion(worker.id);
  };
  set(worker, "running");
  expect(ask("one", {})).toBe(false);
  expect(ask("two", { sandboxSecret: { app: "shop", name: "API_KEY" } })).toBe(false);
  runs.transition(worker.id, "error", "The disk is full.");
  expect(tarnWorkers.unreportedRunIds()).toEqual([worker.id]);
  // For this failed run the posted update carries the run's error and not the text given here. The
  // second report returns false and posts nothing.
  expect(tarnWorkers.report(worker.id, "I am looking into it.")).toBe(true);
  expect(tarnWorkers.report(worker.id, null)).toBe(false);
  expect(tarnWorkers.unreportedRunIds()).toEqual([]);
  expect(posts()).toEqual([
    "Build it",
    expect.stringContaining(`Worker question: ${link} is waiting for an answer.\n\nWhich colour?\n\n`),
    expect.stringContaining("A secure value is required."),
    `Worker update: ${link} ended with status error.\n\nThe disk is full.`,
  ]);
  expect(tarnTurns.countPending(scopeKey)).toBe(3);
});

test("a result that was reviewed before it could be told is told, and asks for no further look", async () => {
  const { person, posts, prove, review, scopeKey, set, tarnTurns, tarnWorkers, worker } = await withWorker();
  set(worker, "running");
  prove(worker);
  tarnWorkers.read(person, worker.threadId);
  review(worker);
  expect(tarnWorkers.report(worker.id, "Done.")).toBe(true);
  expect(posts().at(-1)).toContain("ended with status done.");
  expect(tarnTurns.countPending(scopeKey)).toBe(0);
});

test("a worker's words summon no specialist", async () => {
  const { mentions, posts, set, tarnWorkers, topicId, worker } = await withWorker();
  set(worker, "running");
  set(worker, "done");
  tarnWorkers.report(worker.id, "I added @types/node. @Researcher, read it all.");
  // An invisible word joiner after the at sign keeps the name from reading as a mention; the
  // package name is left as it was.
  expect(posts().at(-1)).toMatch(/ @types\/node\. @\u2060Researcher, read it all\.$/);
  expect(mentions.turnsToday(topicId())).toBe(0);
});

test("what a worker may spend binds nobody who goes on in its thread once it is reviewed", async () => {
  const { costs, pass, prove, review, runs, set, submit, tarnAutonomy, tarnWorkers, person, wakeups, worker } =
    await withWorker();
  set(worker, "running");
  set(worker, "done");
  costs.set(worker.id, 11);
  // Submitted before the goal has ended, so it counts as contract work and meets the allowance: 11
  // spent of 10.
  const next = submit(worker.threadId);
  expect(() => tarnAutonomy.assertCanStart(next)).toThrow("This worker contract has reached its work allowance.");
  prove(next);
  tarnWorkers.read(person, worker.threadId);
  const once = { reason: "Look again", prompt: null, recurrence: null, maxOccurrences: 1, expiresAt: null };
  const plan = { kind: "wakeup", nextFireAt: new Date().toISOString(), ...once } as const;
  const { wakeup } = wakeups.setWakeup(worker.threadId, worker.id, plan);
  pass(1);
  review(next);
  pass(1);
  const own = submit(worker.threadId);
  expect(() => tarnAutonomy.assertCanStart(own)).not.toThrow();
  // Imitates a due wake-up: the automatic run is inserted and then claimed, which writes its id
  // into `last_run_id` and, with no next time, ends the wake-up. Together with `created_by_run_id`
  // this links a woken run to the run that set the wake-up.
  const fire = (due: typeof wakeup) => {
    const { run } = runs.insertAutomation(randomUUID(), worker.threadId, { prompt: "Look" }, { kind: "wakeup" });
    wakeups.claimFire(due, { runId: run.id, firedAt: new Date(), nextFireAt: null, endedReason: "" });
    return run;
  };
  const woken = fire(wakeup);
  pass(1);
  // Set by the woken run, so the chain leads back to the worker in two steps, and the allowance
  // binds this run as well.
  const again = fire(wakeups.setWakeup(worker.threadId, woken.id, plan).wakeup);

  for (const run of [woken, again])
    expect(() => tarnAutonomy.assertCanStart(run)).toThrow("This worker contract has reached its work allowance.");
  // Here the chain starts at the person's own prompt, so neither the woken run nor the one that
  // replaces it is bound.
  const ofPerson = fire(wakeups.setWakeup(worker.threadId, own.id, plan).wakeup);
  const repeated = { kind: "wakeup", replaces: ofPerson.id } as const;
  const { run } = runs.insertAutomation(randomUUID(), worker.threadId, { prompt: "Look" }, repeated);
  for (const own of [ofPerson, run]) expect(() => tarnAutonomy.assertCanStart(own)).not.toThrow();
});

test.each(["threads SET archived_at", "projects SET removed_at"])(
  "a worker that the person has put away (%s) holds no place and no money, and is no news",
  async (put) => {
    const { scopeKey, set, sqlite, tarnAutonomy, tarnWorkers, worker } = await withWorker();
    set(worker, "done");
    const standing = () => [
      tarnAutonomy.inFlight(scopeKey),
      tarnAutonomy.budget(scopeKey).reservedUsd,
      tarnWorkers.unreportedRunIds().length,
    ];
    expect(standing()).toEqual([1, 10, 1]);
    // There is no WHERE clause, so every row of the table is put away. `isKept` wants both columns
    // null, so setting either one is enough.
    sqlite.exec(`UPDATE ${put} = '2026-01-01'`);
    expect(standing()).toEqual([0, 0, 0]);
  },
);

test("the team and the overview show what a worker waits for", async () => {
  const { scope, set, sqlite, tarn, worker } = await withWorker();
  set(worker, "running");
  expect(tarn.team({})).toMatchObject({ workers: [{ id: worker.threadId, boardState: "working", attention: null }] });
  // The run stays in status running; the pending attention alone moves it on the board, and in the
  // overview it outweighs a lead that is working.
  sqlite.prepare("UPDATE runs SET pending_attention = 'permission' WHERE id = ?").run(worker.id);
  expect(tarn.team(scope)).toMatchObject({
    workers: [{ boardState: "waiting-on-you", attention: { kind: "permission" } }],
  });
  expect(tarn.overview(scope)).toMatchObject({
    truncated: false,
    topics: [{ title: "Tarn · app", work: { status: "needs_you", leadWorking: true, needsYou: true } }],
  });
});
