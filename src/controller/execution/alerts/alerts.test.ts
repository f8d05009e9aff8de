/*
 * Brings runs of one thread into a state through the real stores, has the notifier look at them,
 * and compares the inbox with the notifications shown. `open` wires the stores, activity hub,
 * alert sender and notifier over one temporary database. Apart from the test that calls `start`,
 * nothing looks by itself, so the order of store changes and looks is what matters: a look before
 * a classification, a released hold or a newer prompt gives another result than one after it.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import type { OsNotification } from "#ipc/host-messages.ts";
import type { RunStatus } from "#ipc/runs.ts";
import { planWakeup } from "#lib/thread-wakeups/plan.ts";
import { threadSubject } from "#shared/notifications/subjects.ts";
import { budgetRefusal } from "#shared/product/api-budget.ts";
import { task, temporaryRuns } from "#test/runs.ts";
import { ThreadHolds } from "../../base/thread-holds.ts";
import { Delivery } from "../../storage/delivery/delivery.ts";
import { UncommittedThreads } from "../../storage/delivery/uncommitted-threads.ts";
import { Notifications } from "../../storage/notifications.ts";
import { Projects } from "../../storage/projects.ts";
import type { Run } from "../../storage/runs/run.ts";
import { CONTEXTUAL_ASK_BOT_SLUG } from "../../storage/runs/run-kinds.ts";
import { Settings } from "../../storage/settings.ts";
import { LocalThreadWakeups } from "../../storage/thread-wakeups.ts";
import { commitThreadFork, planThreadFork } from "../../storage/threads/thread-fork.ts";
import { Threads } from "../../storage/threads/threads.ts";
import { Workspaces } from "../../storage/workspaces.ts";
import { ActivityHub } from "../../streams/activity-hub.ts";
import { AlertSender } from "./alert-sender.ts";
import { RunNotifier } from "./run-notifier.ts";

async function open() {
  const thread = await temporaryRuns();
  const { database, runs, sqlite, threadId } = thread;
  // The notification texts quote this title, as in '"Cart" is done.'
  sqlite.prepare("UPDATE threads SET title = 'Cart' WHERE id = ?").run(threadId);
  const notifications = new Notifications(database);
  const settings = new Settings(database);
  const activity = new ActivityHub();
  const shown: OsNotification[] = [];
  const log = vi.fn();
  // What is delivered is collected in `shown`. An alert that is recorded without interrupting is
  // thus in `inbox()` but not here.
  const alerts = new AlertSender({ notifications, settings, deliver: (told) => shown.push(told), log });
  const holds = new ThreadHolds(log);
  const threads = new Threads({ database, holds, settings, projects: new Projects(database), runs });
  const notifier = new RunNotifier({
    database,
    runs,
    threads,
    notifications,
    activity,
    alerts,
    log,
    // A fixed answer, so that no run needs a recorded stream of events.
    finalMessage: () => "Done.",
  });
  return {
    ...thread,
    notifications,
    settings,
    activity,
    alerts,
    notifier,
    holds,
    log,
    shown,
    // Reads the store at each call, so it can be compared before and after a look. The newest row
    // comes first, which the checks of `inbox()[0]` rely on.
    inbox: () => notifications.list().items.map(({ title }) => title),
    /** Ends a run whose answer was classified. */
    end(run: Run, status: RunStatus = "done", classification: object = { disposition: "done" }): Run {
      // The run passes through "running" and gets its classification after its end, so a look at
      // the returned run finds both in place. Nothing is told yet: the caller does the looking.
      thread.bring(run, "running");
      const ended = runs.transition(run.id, status);
      runs.recordResponseClassification(run.id, classification);
      return ended;
    },
  };
}

test("a run that asks is told for each of its questions, and one row stands for all until it is read", async () => {
  const { bring, submit, sqlite, notifier, inbox, shown } = await open();
  const run = bring(submit(), "running");
  // Looks twice at each request. Two requests and four looks give two notifications, so the second
  // look at the same token tells nothing.
  const ask = (attention: string, token: string) => {
    sqlite.prepare("UPDATE runs SET pending_attention = ?, pending_attention_token = ?").run(attention, token);
    notifier.look(run.id);
    notifier.look(run.id);
  };
  ask("question", "1");
  ask("permission", "2");
  // Both requests were recorded, but the later one has taken over the unread row of the first.
  expect(inbox()).toEqual(["Tarn needs your approval"]);
  expect(shown.map(({ body }) => body)).toEqual([
    '"Cart" is waiting for your answer.',
    '"Cart" is waiting for a decision.',
  ]);
});

// Each row holds the classification, the final status, the expected title and, if it matters, the
// body. The summary "which orders" comes out as a sentence: "Which orders."
test.each<[object, RunStatus, string | undefined, string?]>([
  [{ disposition: "done" }, "done", "Tarn — run finished", '"Cart" is done.'],
  [{ disposition: "awaiting_user", summary: "which orders" }, "done", "Tarn has a question", '"Cart": Which orders.'],
  [{ disposition: "needs_review" }, "done", "Tarn — finished with a caveat"],
  [{}, "error", "Tarn — run failed"],
  [{}, "cancelled", undefined],
])("a run with the answer %j that is %s is told as %j", async (classification, status, title, body) => {
  const { submit, end, notifier, shown, notifications } = await open();
  const run = end(submit(), status, classification);
  notifier.look(run.id);
  // For a row without a body, `body && …` is undefined on both sides, so only the title is
  // compared. The cancelled run expects no title, which means that nothing was shown.
  expect([shown[0]?.title, body && shown[0]?.body]).toEqual([title, body]);
  // Holds for the cancelled run as well: silence is also a decision.
  expect(notifications.decided(`run:${run.id}`)).toBe(true);
});

test("a run that a budget held back names it", async () => {
  const { submit, runs, notifier, shown } = await open();
  const reason = "the daily API budget of $20.00 has been reached";
  // The run fails without ever running and gets no classification, yet it is told at the first
  // look. The body quotes the bare reason, without the words that `budgetRefusal` put around it.
  const run = runs.transition(submit().id, "error", budgetRefusal(reason, "to continue"));
  notifier.look(run.id);
  expect(shown).toMatchObject([{ title: "Tarn — API work is paused", body: `"Cart" could not go on: ${reason}.` }]);
});

test("the end waits for its classification and for what follows it, and gives way to a newer prompt", async () => {
  const { submit, bring, runs, end, notifier, holds, threadId, inbox, sqlite } = await open();
  const run = bring(submit(), "done");
  // The run is done but not classified, so it is too early to say how it ended.
  notifier.look(run.id);
  expect(inbox()).toEqual([]);
  runs.recordResponseClassification(run.id, { disposition: "done" });
  // The classification is there now, but the hold for delivery still keeps the end back until
  // `commit()` releases it.
  const commit = holds.take(threadId, "delivery");
  notifier.look(run.id);
  expect(inbox()).toEqual([]);
  commit();
  // That was a while ago, but the thread is done only now.
  sqlite.prepare("UPDATE runs SET ended_at = '2020-01-01T00:00:00.000Z'").run();
  // No run is named here: the notifier finds the one whose end is still to be told.
  notifier.lookThread(threadId);
  expect(inbox()).toEqual(["Tarn — run finished"]);

  // The second prompt is already submitted when the first run is looked at, so the inbox stays at
  // one row. The end of the second adds the other.
  const first = end(submit());
  const second = submit();
  notifier.look(first.id);
  expect(inbox()).toHaveLength(1);
  notifier.look(end(second).id);
  expect(inbox()).toHaveLength(2);
});

test("a prompt that a quit kept from starting does not hide the end of the one before", async () => {
  const { submit, runs, end, notifier, holds, threadId, inbox } = await open();
  const run = submit();
  // The last argument marks the end as caused by a quit. Without that mark this newer run would be
  // the one to tell of, and the finished run before it would go unmentioned.
  runs.transition(submit().id, "error", "Tarnwick closed before this run started. Retry to run it.", undefined, "quit");
  const commit = holds.take(threadId, "delivery");
  // The hold is still taken at this look, so the end is left for `lookThread` after the release.
  notifier.look(end(run).id);
  commit();
  notifier.lookThread(threadId);
  expect(inbox()).toEqual(["Tarn — run finished"]);
});

test("a question beside the work, and the work, are each told at once when they end", async () => {
  const { runs, submit, bring, end, threadId, notifier, shown } = await open();
  const work = bring(submit(), "running");
  // Inserts a run beside the thread's queue of work, so it can run and end while the work is
  // running.
  const ask = () => runs.insertAside({ id: randomUUID(), threadId, botSlug: CONTEXTUAL_ASK_BOT_SLUG, ...task });
  // The answer is told while the work still runs and without a classification of its own.
  notifier.look(bring(ask(), "done").id);
  expect(shown).toMatchObject([
    { title: "Tarn — answer ready", body: 'Your question in "Cart" (Project) has an answer.' },
  ]);
  // A second question is left running, to show that it does not hold back the end of the work.
  bring(ask(), "running");
  notifier.look(end(work).id);
  expect(shown.at(-1)!.title).toBe("Tarn — run finished");
});

test("an agent that waits for its wake-up has not finished, but may need the person", async () => {
  const { database, submit, end, threadId, notifier, inbox } = await open();
  const wakeups = new LocalThreadWakeups(database);
  // Sets the wake-up while the run is still open, then ends the run and looks. The 600 seconds
  // keep the wake-up pending for the whole test; it is returned so that it can be cancelled.
  const waits = (classification: object) => {
    const run = submit();
    const plan = planWakeup({ action: "set", reason: "The build", delaySeconds: 600 }, new Date());
    const { wakeup } = wakeups.setWakeup(threadId, run.id, plan);
    notifier.look(end(run, "done", classification).id);
    return wakeup;
  };
  const { id } = waits({ disposition: "needs_review" });
  expect(inbox()).toEqual([]);
  // With the wake-up gone nothing will continue the thread, so the end that was kept back is told
  // now.
  wakeups.cancel(id);
  notifier.lookThread(threadId);
  expect(inbox()).toEqual(["Tarn — finished with a caveat"]);
  // This wake-up stays pending, but a question to the person does not wait for it.
  waits({ disposition: "awaiting_user" });
  expect(inbox()[0]).toBe("Tarn has a question");
});

test("how a goal stands is told in place of the turn that led to it", async () => {
  const { submit, end, threadId, notifier, inbox } = await open();
  const run = end(submit());
  const goal = { threadId, goalId: "g", state: "paused", key: "1", title: "Tarn — goal needs your review", body: "" };
  // Has to come before the look: the goal's alert is what makes the end of the turn go untold. The
  // inbox then holds one row, not two.
  notifier.goalAlert(goal);
  notifier.look(run.id);
  expect(inbox()).toEqual(["Tarn — goal needs your review"]);
});

test("work that a repair could not get committed needs the person", async () => {
  const { database, runs, bring, threadId, notifier, shown } = await open();
  // A repair is a run that delivery starts, not a prompt of the person, hence `insertAutomation`
  // with the kind "delivery".
  const repair = database.transaction(() =>
    runs.insertAutomation(randomUUID(), threadId, { prompt: "Fix it", mode: "implementing" }, { kind: "delivery" }),
  ).run;
  bring(repair, "done");
  runs.recordResponseClassification(repair.id, { disposition: "done" });
  // The repair itself ended well, with the disposition "done". What makes the difference is that
  // the thread's changes are still uncommitted afterwards.
  new UncommittedThreads(database).set(threadId, "uncommitted");
  // The person commits themselves, and nobody else goes on.
  database.sqlite
    .prepare(
      `INSERT INTO thread_branches (thread_id, branch_name, base_sha, recommit_run_id, created_at, updated_at)
       VALUES (?, 'hats', 'a', ?, '', '')`,
    )
    .run(threadId, repair.id);
  // Recovery shows nothing for this thread; the look at the thread that follows does.
  notifier.recover();
  expect(shown).toEqual([]);
  notifier.lookThread(threadId);
  expect(shown).toMatchObject([
    { title: "Tarn needs you to act", body: '"Cart": Commit its changes, or see what refuses them.' },
  ]);
});

test("work whose commit was refused is not told as done, and a question about it is answered all the same", async () => {
  const { database, submit, end, runs, threadId, notifier, inbox } = await open();
  // The run below ends as "done", but the refused commit outweighs that and the title asks the
  // person to act.
  new UncommittedThreads(database).set(threadId, "refused");
  notifier.look(end(submit()).id);
  expect(inbox()).toEqual(["Tarn needs you to act"]);
  const questionId = randomUUID();
  // A run in the mode "asking" has no work to commit, so its answer is told although the refusal
  // still stands.
  database.transaction(() => runs.insert(questionId, threadId, { prompt: "Why?", mode: "asking" }));
  notifier.look(end(runs.find(questionId)!).id);
  expect(inbox()[0]).toBe("Tarn — answer ready");
});

test("a repair that failed is told, though its commit waits for the person to send it again", async () => {
  const { database, runs, end, threadId, notifier, inbox } = await open();
  const repair = database.transaction(() =>
    runs.insertAutomation(randomUUID(), threadId, { prompt: "Fix it", mode: "implementing" }, { kind: "delivery" }),
  ).run;
  const delivery = new Delivery({ database, workspaces: new Workspaces(database) });
  delivery.reserveBranch(threadId, "tarn/hats", "a".repeat(40));
  // The branch now names the repair as the run its commit waits for. The repair then fails, and
  // that failure is told at once.
  delivery.setRecommit(threadId, repair.id, 1);
  end(repair, "error");
  notifier.lookThread(threadId);
  expect(inbox()).toEqual(["Tarn — run failed"]);
});

test("a waiting prompt that the person takes back does not hide the end of the work", async () => {
  const { runs, submit, bring, end, notifier, inbox } = await open();
  const work = bring(submit(), "running");
  // Submitted after the work and cancelled before it ran. Were it still waiting, the end of the
  // work would give way to it.
  runs.transition(submit().id, "cancelled");
  notifier.look(end(work).id);
  expect(inbox()).toEqual(["Tarn — run finished"]);
});

test("looks at what changes, and after a start at the newest end of the last day", async () => {
  const { submit, end, notifier, activity, threadId, inbox, shown, sqlite } = await open();
  const old = end(submit());
  const last = end(submit());
  const earlier = new Date(Date.now() - 600_000).toISOString();
  // Ten minutes ago (600,000 ms), well inside the last day. For the two ended runs recovery adds
  // one row and shows no notification.
  sqlite.prepare("UPDATE runs SET ended_at = ? WHERE id = ?").run(earlier, last.id);
  notifier.recover();
  expect([inbox(), shown]).toEqual([["Tarn — run finished"], []]);

  // From here on the notifier listens to the activity hub, so a change is enough and no look is
  // called by hand.
  notifier.start();
  const next = end(submit());
  activity.change(threadId, next.id);
  // The look need not have happened when `change` returns, hence the wait.
  await vi.waitFor(() => expect(shown).toHaveLength(1));
  notifier.close();
  // `close` must take its listener off the hub, or the notifier would go on looking after it was
  // closed.
  expect(activity.listenerCount).toBe(0);
  expect(old.id).not.toBe(last.id);
});

test("a fork tells nothing of the turns that it took over", async () => {
  const { database, submit, end, notifier, threadId, inbox, sqlite } = await open();
  const folder = { root: "/code/app", source: "folder", remoteHost: null } as const;
  const project = new Projects(database).upsert(folder, { dev: 1n, ino: 1n });
  sqlite.prepare("UPDATE threads SET place = 'directory', project_id = ?").run(project.id);
  // The original's end is told before the fork is made, so a second row after recovery could only
  // come from the turn that the fork copied.
  notifier.look(end(submit()).id);
  commitThreadFork(database, planThreadFork(database, threadId), randomUUID(), "Fork");
  notifier.recover();
  expect(inbox()).toEqual(["Tarn — run finished"]);
});

test("an alert interrupts nobody who looks at its thread, or wants no notifications", async () => {
  const { alerts, notifications, settings, threadId, shown } = await open();
  const subject = threadSubject(threadId);
  // The event key is the only thing that differs between calls, so it alone decides whether an
  // alert is new.
  const send = (eventKey: string) => alerts.send({ eventKey, subject, title: "T", body: "", alert: "run_blocked" });
  notifications.setViewing(subject, true);
  // Recorded, but not shown, since the thread is in view. The array is filled from left to right,
  // so the count is read after the sending.
  expect([send("1"), shown.length]).toEqual([true, 0]);
  notifications.setViewing(subject, false);
  // Key "1" was recorded while the thread was in view and is not made up for later: sending it
  // again answers false. Key "2" is new and gives the one notification.
  expect([send("1"), send("2"), shown.length]).toEqual([false, true, 1]);
  expect(shown[0]).toMatchObject({ subject, requireInteraction: true });
  settings.set("notification-preferences", { osNotifications: false });
  // Turning notifications off stops the interruption only: the alert is still recorded, and the
  // count stays at 1.
  expect([send("3"), shown.length]).toEqual([true, 1]);
});
