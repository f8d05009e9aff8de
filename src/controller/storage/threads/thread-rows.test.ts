/*
 * Checks what a thread's row says while its runs wait, work, ask, fail and end, and in what order
 * rows are listed. Each test opens its own temporary store, moves runs, wakeups, goals or holds
 * along, and reads the outcome back with `row` or `list`. Where a rule compares times, the tests
 * write them by SQL: years such as 2999 lie after whatever the clock gives and 2000 before it, so
 * the outcome does not hang on how fast a test runs.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { planWakeup } from "#lib/thread-wakeups/plan.ts";
import { temporaryThreads } from "#test/threads.ts";
import { LocalGoals } from "../goals/goals.ts";
import { LocalThreadWakeups } from "../thread-wakeups.ts";

test("a list row tells where the thread's work stands", async () => {
  const { threads, runs, sqlite, start, submit, set } = await temporaryThreads();
  const { thread, firstRun } = start();
  set(firstRun, "running");
  // An ask is read only from a run whose status is `running`, so this one leaves the row once the
  // run is done.
  sqlite.prepare("UPDATE runs SET pending_attention = 'question' WHERE id = ?").run(firstRun.id);
  const task = { threadId: thread.id, prompt: "Look", engineId: "codex:gpt", model: "gpt" };
  const stage = { ...task, parentRunId: firstRun.id, botSlug: "code_reviewer", status: "running" as const };
  const stageId = runs.insertStage({ ...stage, id: randomUUID() }).id;
  sqlite.prepare("UPDATE runs SET pending_attention = 'permission' WHERE id = ?").run(stageId);
  const latest = submit(thread.id, { prompt: "And then" });
  runs.insertAside({ ...task, id: randomUUID(), botSlug: "changes-walkthrough" });

  // Four runs are live: the first, its stage, the queued prompt and the aside. Two of them ask,
  // and live runs are read in order of submission, so the first run's question wins over the
  // stage's permission, although `latestRun` is the queued prompt.
  const row = {
    ...threads.get(thread.id),
    latestRun: {
      id: latest.id,
      status: "queued",
      submittedAt: latest.submittedAt,
      prompt: "And then",
      error: null,
      isMergedSince: false,
      pendingAsk: "question",
      pendingAskRunId: firstRun.id,
      attention: null,
      attentionSummary: null,
    },
    hasRecap: false,
    liveRunCount: 4,
    goesOn: "working",
    isUncommitted: false,
    isUnapplied: false,
    delivered: [],
  };
  expect(threads.row(thread.id)).toEqual(row);
  expect(threads.list()).toEqual([row]);

  // Three runs stay live after this, and two once the first run is done: the stage and the aside.
  runs.transition(latest.id, "error", "No model.");
  sqlite.prepare("INSERT INTO run_artifacts VALUES (?, 'thread.recap', '{}', '')").run(firstRun.id);
  // The recap is stored, but it counts only from a run that is done, and the first one still
  // works.
  expect(threads.row(thread.id).hasRecap).toBe(false);
  set(firstRun, "done");
  // The stage now has the oldest ask. It is live but no main run, so the failed prompt remains the
  // latest.
  expect(threads.row(thread.id)).toMatchObject({
    latestRun: { status: "error", error: "No model.", pendingAsk: "permission", pendingAskRunId: stageId },
    hasRecap: true,
    liveRunCount: 2,
  });
});

test("a prompt that is cancelled while another one works leaves the thread as it stands", async () => {
  const { threads, runs, sqlite, start, submit, set } = await temporaryThreads();
  const { thread, firstRun } = start();
  set(firstRun, "running");
  const waiting = submit(thread.id, { prompt: "Not needed" });
  runs.transition(waiting.id, "cancelled", "Cancelled before it started.");
  // This end lies before the first run's, set below to 2999-01-02. The prompt was thus withdrawn
  // while an earlier run worked, and is passed over when the latest ended run is sought.
  sqlite.prepare("UPDATE runs SET ended_at = '2999-01-01' WHERE id = ?").run(waiting.id);
  expect(threads.row(thread.id).latestRun).toMatchObject({ id: firstRun.id, status: "running" });
  const next = submit(thread.id, { prompt: "Stopped later" });
  set(firstRun, "done");
  sqlite.prepare("UPDATE runs SET ended_at = '2999-01-02' WHERE id = ?").run(firstRun.id);
  // A queued main run is live and goes before the ended ones, however late they ended.
  expect(threads.row(thread.id).latestRun!.id).toBe(next.id);
  runs.transition(next.id, "cancelled", "Cancelled before it started.");
  // The earlier runs ended on 2999-01-01 and 2999-01-02, so nothing worked when this prompt was
  // cancelled. It is not passed over and tells how the thread stands.
  sqlite.prepare("UPDATE runs SET ended_at = '2999-01-03' WHERE id = ?").run(next.id);
  expect(threads.row(thread.id).latestRun).toMatchObject({ id: next.id, status: "cancelled" });
});

test("a thread works as long as a run does, also when a prompt behind it is lost", async () => {
  const { threads, runs, start, submit, set } = await temporaryThreads();
  const { thread, firstRun } = start();
  set(firstRun, "running");
  const waiting = submit(thread.id, { prompt: "Then this" });
  runs.transition(waiting.id, "error", "Tarnwick closed.");
  expect(threads.row(thread.id).latestRun).toMatchObject({ id: firstRun.id, status: "running" });
  set(firstRun, "done");
  // Only a cancelled prompt can be passed over as withdrawn. A failed one becomes the latest as
  // soon as no main run is live.
  expect(threads.row(thread.id).latestRun).toMatchObject({ id: waiting.id, status: "error" });
});

test("what steers the work at hand runs before what was sent earlier, which is then the latest", async () => {
  const { threads, runs, sqlite, start, submit, set } = await temporaryThreads();
  const { thread, firstRun } = start();
  // `next` is submitted before `guidance`, but the start times given below let `guidance` run
  // first.
  const [next, guidance] = [submit(thread.id), submit(thread.id)];
  const end = (run: typeof next, startedAt: string) => {
    set(run, "done");
    sqlite.prepare("UPDATE runs SET started_at = ? WHERE id = ?").run(startedAt, run.id);
  };
  end(firstRun, "2999-01-01");
  end(guidance, "2999-01-02");
  // The row and the thread's list of runs each find the latest run in their own way, and both have
  // to name the same one.
  const latest = () => [threads.row(thread.id).latestRun!.id, runs.listForThread(thread.id).at(-1)!.id];
  expect(latest()).toEqual([next.id, next.id]);
  end(next, "2999-01-03");
  // All three have ended, so the start decides: `next` began on 2999-01-03 and `guidance` on
  // 2999-01-02. By submission `guidance` would be the latest.
  expect(latest()).toEqual([next.id, next.id]);
});

test("a thread is at rest when nothing in it goes on by itself", async () => {
  const { database, threads, runs, holds, sqlite, start, submit, set } = await temporaryThreads();
  const { thread, firstRun } = start();
  const wakeups = new LocalThreadWakeups(database);
  const goesOn = () => threads.row(thread.id).goesOn;
  expect(goesOn()).toBe("working");
  // A run fresh from `start` already counts as work; put back, it is queued again.
  runs.putBack(firstRun.id);
  expect(goesOn()).toBe("queued");
  const plan = planWakeup({ action: "set", reason: "The build", delaySeconds: 600 }, new Date());
  wakeups.setWakeup(thread.id, firstRun.id, plan);
  set(firstRun, "done");
  runs.recordResponseClassification(firstRun.id, { disposition: "needs_review" });
  // No run is live here, so the hold alone makes the thread count as working.
  const release = holds.take(thread.id, "delivery");
  expect(goesOn()).toBe("working");
  release();
  // Only the wakeup is left, which gives `later`. That still counts as going on, so the review
  // that the response asks for is held back.
  expect(threads.row(thread.id)).toMatchObject({ goesOn: "later", latestRun: { attention: null } });

  // A question beside the work is no work, and a prompt of the person ends the wait.
  const aside = { threadId: thread.id, prompt: "Why?", engineId: "codex:gpt", model: "gpt" };
  runs.insertAside({ ...aside, id: randomUUID(), botSlug: "contextual-ask" });
  // Dates the wakeup before the person's first prompt, as if that had been sent during the wait.
  sqlite.exec("UPDATE thread_wakeups SET created_at = '2000-01-01'");
  expect([wakeups.awaited(thread.id), wakeups.pending(), goesOn()]).toEqual([null, [], null]);
  // With nothing going on any more, the review that was held back shows.
  expect(threads.row(thread.id).latestRun!.attention).toBe("review");
  set(submit(thread.id), "done");
  expect(goesOn()).toBe(null);
});

test("lists show what the person asked last, and a goal that waits for their judgement", async () => {
  const { database, threads, runs, sqlite, start, set } = await temporaryThreads();
  const { thread, firstRun } = start({ intent: { prompt: "Sell hats" } });
  set(firstRun, "done");
  const fix = { prompt: "Repair what was found", mode: "implementing" } as const;
  const { run } = database.transaction(() =>
    runs.insertAutomation(randomUUID(), thread.id, fix, { kind: "review-fix" }),
  );
  sqlite.prepare("UPDATE runs SET status = 'done' WHERE id = ?").run(run.id);
  // The run's own prompt is the repair text, which is not the person's, so the row takes the
  // prompt of the newest main run that has their words.
  expect(threads.row(thread.id).latestRun).toMatchObject({ id: run.id, prompt: "Sell hats", attention: null });
  const goals = new LocalGoals(database);
  goals.create({ threadId: thread.id, objective: "Sell hats", criteria: [] });
  // The row looks for exactly this stop reason on a paused goal. The need shows only while nothing
  // goes on and the answer itself asks for nothing.
  goals.pause(thread.id, "awaiting human acceptance");
  expect(threads.row(thread.id).latestRun).toMatchObject({
    attention: "review",
    attentionSummary: "judge what is left of the goal",
  });
});

test("lists hold the threads of one project or of all, last changed first", async () => {
  const { threads, projects, project, sqlite, start } = await temporaryThreads();
  const other = projects.upsert({ root: "/code/b", source: "folder", remoteHost: null }, { dev: 1n, ino: 2n });
  const [first, second, third] = [start(), start({ projectId: other.id }), start()].map(({ thread }) => thread.id);
  // Levels the times, so that only the rename below and the ids decide the order.
  sqlite.exec("UPDATE threads SET updated_at = '2026-01-01T00:00:00.000Z'");
  threads.rename(second!, "Newest");
  const listed = (projectId?: string) => threads.list(projectId).map(({ id }) => id);
  // Threads changed at the same time are ordered by id, and ids are not made in rising order.
  const tied = [first, third].sort();
  expect(listed()).toEqual([second, ...tied]);
  expect(listed(project.id)).toEqual(tied);
  expect(listed(other.id)).toEqual([second]);
});

test("a response asks for attention until the thread's work is merged", async () => {
  const { threads, runs, sqlite, start, submit, set } = await temporaryThreads();
  const { thread, firstRun } = start();
  set(firstRun, "done");
  runs.recordResponseClassification(firstRun.id, { disposition: "awaiting_user", summary: "Pick one." });
  const attention = () => threads.row(thread.id).latestRun?.attention;
  expect(threads.row(thread.id).latestRun).toMatchObject({ attention: "reply", attentionSummary: "Pick one." });

  const merge = sqlite.prepare(
    `INSERT INTO thread_prs (thread_id, repo_full_name, head_repo_full_name, head_branch, base_branch, pr_number, pr_url,
       title, status, merged_at, decided_at_from_github, created_at, updated_at)
     VALUES (?, 'a/b', 'a/b', ?, 'main', 1, 'url', 'Fix', 'merged', ?, ?, '', '')`,
  );
  // Merged late enough, but with 0 in `decided_at_from_github` it does not settle the response.
  merge.run(thread.id, "noticed", "2999-01-01T00:00:00.000Z", 0);
  // This one has the 1, but was merged before the prompt was sent.
  merge.run(thread.id, "before", "2000-01-01T00:00:00.000Z", 1);
  expect(attention()).toBe("reply");
  // Merged at the very time of the prompt: equal times count as since.
  merge.run(thread.id, "since", firstRun.submittedAt, 1);
  expect(threads.row(thread.id).latestRun).toMatchObject({ attention: null, attentionSummary: null });

  // What failed before the merge matters no more.
  const failed = submit(thread.id);
  runs.transition(failed.id, "error", "No credit.");
  // A failure is compared by its end. The merge named `since` is older than that, and `noticed`
  // does not count here either, though it is dated 2999.
  expect(threads.row(thread.id).latestRun!.isMergedSince).toBe(false);
  merge.run(thread.id, "after it", "2999-01-01T00:00:00.000Z", 1);
  expect(threads.row(thread.id).latestRun!.isMergedSince).toBe(true);
});
