/*
 * Runs the wake-up timer with a real controller on a temporary folder, under a clock that the
 * tests move by hand. pass() lets time go by together with its timers, while sleep() moves the
 * clock alone, as on a machine that sleeps. A test sets wake-ups or schedules, moves the time, and
 * reads fired(), the log or the stored states. The thread's first run stays unfinished until
 * finishRuns(), so what fires before that waits in the queue.
 */
import { randomUUID } from "node:crypto";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { planSchedule, planWakeup } from "#lib/thread-wakeups/plan.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { Controller } from "../facade/controller.ts";
import { AWAITS_FOLDER } from "../workspace/folders/folder-grants.ts";
import { ThreadWakeupTimer } from "./wakeup-timer.ts";

const SECOND = 1_000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;

// Promises and setImmediate stay real, so the controller's own work can go on. The clock starts at
// noon UTC on the day before Europe leaves summer time, which the test of the daily schedule
// depends on.
beforeEach(
  () =>
    void vi.useFakeTimers({ now: new Date("2026-10-24T12:00:00Z"), toFake: ["Date", "setTimeout", "clearTimeout"] }),
);
afterEach(() => void vi.useRealTimers());

/** A thread whose agent can set wake-ups, in a controller that can be started anew. */
async function threadWithTimer(place: "directory" | "sandbox" = "directory") {
  const dataDir = await temporaryFolder();
  const log: string[] = [];
  const docker = { runs: true };
  const open = async () => {
    const controller = await Controller.open(dataDir);
    const timer = new ThreadWakeupTimer({
      controller,
      whyNotNow: async () => (place === "sandbox" && !docker.runs ? "Waits for Docker" : null),
      changed: () => {},
      log: (line) => log.push(line),
    });
    const close = async () => {
      // The timer goes first, so that no sweep comes upon a closed controller.
      timer.close();
      await controller.close();
    };
    // Each open() registers its own close, so after a restart the earlier pair is closed a second
    // time at the end of the test.
    onTestFinished(close);
    timer.start(10 * SECOND);
    return { controller, timer, close };
  };
  let now = await open();
  const { projects, threads } = now.controller;
  const project = projects.upsert({ root: "/shop", source: "folder", remoteHost: null }, { dev: 1n, ino: 1n });
  const intent = { prompt: "Build the shop", mode: "implementing" } as const;
  const { thread, firstRun } = threads.start({
    threadId: randomUUID(),
    projectId: project.id,
    place,
    intent,
  });
  const threadId = thread.id;
  return {
    threadId,
    docker,
    log,
    // A getter, because restart() puts another controller in its place. A test that takes it out
    // of this object before a restart would keep the closed one; the functions here look it up at
    // each call.
    get controller() {
      return now.controller;
    },
    async restart() {
      await now.close();
      now = await open();
    },
    wake: (delayMs: number) => {
      // The plan counts in seconds, and new Date() is the fake time.
      const plan = planWakeup({ action: "set", delaySeconds: delayMs / SECOND, reason: "the build" }, new Date());
      return now.controller.wakeups.setWakeup(threadId, firstRun.id, plan).wakeup.id;
    },
    schedule: (request: Partial<Parameters<typeof planSchedule>[0]>) => {
      const plan = planSchedule({ action: "create", reason: "Sales", ...request }, new Date());
      return now.controller.wakeups.createSchedule(threadId, firstRun.id, plan).id;
    },
    /** The thread's work is done, and nothing waits. */
    finishRuns: () => now.controller.database.sqlite.exec("UPDATE runs SET status = 'done'"),
    /** The prompts that were not the person's, each with its time. */
    fired: () =>
      now.controller.runs
        .listForThread(threadId)
        .filter(({ promptOrigin }) => promptOrigin === "automation")
        .map(({ intent, mode, submittedAt }) => ({ at: submittedAt.slice(0, 16), mode, prompt: intent.prompt })),
  };
}

/** The time goes on, and no timer with it. */
const sleep = (ms: number) => void vi.setSystemTime(Date.now() + ms);
/**
 * The async form lets promises settle between the timers. The timer needs that, as it awaits
 * whyNotNow before the sweep that starts a run.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test("a wake-up comes at its minute, and once", async () => {
  const { controller, fired, wake } = await threadWithTimer();
  const id = wake(HOUR);
  // Sweeps come at 12:00:10 and then each minute. The one at 12:59:10 sees 50 seconds left and
  // sleeps just that long, so the run starts at 13:00:00.
  await pass(HOUR - SECOND);
  expect(fired()).toEqual([]);
  await pass(2 * SECOND);
  expect(fired()).toEqual([
    { at: "2026-10-24T13:00", mode: "implementing", prompt: expect.not.stringContaining("late") },
  ]);
  await pass(2 * HOUR);
  expect(fired()).toHaveLength(1);
  expect(controller.wakeups.get(id)).toMatchObject({ state: "done", endedReason: "woke the thread", occurrences: 1 });
});

test("one of a restored project waits until the project has its folder again", async () => {
  const { controller, fired, wake } = await threadWithTimer();
  wake(HOUR);
  const { sqlite } = controller.database;
  // whyNotNow gives null for this thread, so the timer has no reason to wait. The wake-up must be
  // left out of what is due: once handed out and refused, it would end as failed.
  sqlite.exec(`UPDATE folder_grants SET device = '${AWAITS_FOLDER}'`);
  await pass(2 * HOUR);
  expect(fired()).toEqual([]);
  sqlite.exec("UPDATE folder_grants SET device = '1'");
  // The timer sleeps for a minute at most, so it notices the folder within this time.
  await pass(MINUTE);
  expect(fired()).toHaveLength(1);
});

test("one that came due while the machine slept or nothing ran comes soon after, says so, and comes once", async () => {
  const thread = await threadWithTimer();
  thread.wake(HOUR);
  // The clock jumps to noon of the next day, but the timer still has its 10 seconds to go. Its
  // sweep then finds a wake-up that was due at 13:00 the day before, 23 hours ago.
  sleep(24 * HOUR);
  await pass(MINUTE);
  expect(thread.fired()).toEqual([
    { at: "2026-10-25T12:00", mode: "implementing", prompt: expect.stringContaining("This is late by 23h") },
  ]);

  thread.wake(HOUR);
  await thread.restart();
  sleep(3 * HOUR);
  await thread.restart();
  // A new timer makes its first sweep after 10 seconds, so what is overdue has not come at 9
  // seconds and has at 10.
  await pass(9 * SECOND);
  expect(thread.fired()).toHaveLength(1);
  await pass(SECOND);
  expect(thread.fired()).toHaveLength(2);
  thread.finishRuns();
  // That the wake-up was used is stored, so another start does not bring it again.
  await thread.restart();
  await pass(HOUR);
  expect(thread.fired()).toHaveLength(2);
});

test("what needs Docker comes once Docker runs, also after a restart, and once; the person's own folder needs none", async () => {
  const thread = await threadWithTimer("sandbox");
  const { docker, fired, schedule, wake } = thread;
  docker.runs = false;
  wake(HOUR);
  schedule({ everyMinutes: 60, maxRuns: 3 });
  await pass(2 * HOUR);
  sleep(48 * HOUR);
  // The list of those that wait is lost with the old timer; the new one reads from the database
  // what is due.
  await thread.restart();
  await pass(HOUR);
  expect(fired()).toEqual([]);
  docker.runs = true;
  await pass(MINUTE);
  // Both were due at 13:00 on the first day and start about 50 hours later. The schedule makes up
  // for all its missed hours with one run, and its next hour lies beyond the 10 minutes that
  // follow.
  const late = { prompt: expect.stringContaining("This is late by 2d") };
  expect(fired()).toMatchObject([late, late]);
  await pass(10 * MINUTE);
  expect(fired()).toHaveLength(2);

  const inFolder = await threadWithTimer();
  inFolder.docker.runs = false;
  inFolder.wake(HOUR);
  await pass(HOUR);
  expect(inFolder.fired()).toHaveLength(1);
});

test("a Docker that stays away all day is told by the run", async () => {
  const { docker, fired, wake } = await threadWithTimer("sandbox");
  docker.runs = false;
  wake(MINUTE);
  // Each sweep uses up one of the 720 waits, about one a minute. After 11 hours some 60 are left;
  // after about 12 hours the run starts although Docker is still away.
  await pass(11 * HOUR);
  expect(fired()).toEqual([]);
  await pass(2 * HOUR);
  expect(fired()).toHaveLength(1);
});

test("a schedule keeps its time of the day when the clocks change, and ends with its last run", async () => {
  const { controller, finishRuns, fired, schedule } = await threadWithTimer();
  const id = schedule({ cron: "30 2 * * *", timezone: "Europe/Berlin", maxRuns: 3 });
  for (let day = 0; day < 5; day++) {
    await pass(24 * HOUR);
    // If its last run were still queued, the schedule would skip the next time.
    finishRuns();
  }
  // 02:30 in Berlin is 00:30 UTC in summer time and 01:30 UTC after it. On the 25th that time
  // comes twice, and the first is taken. The last two days bring nothing, as the limit is three.
  expect(fired().map(({ at }) => at)).toEqual(["2026-10-25T00:30", "2026-10-26T01:30", "2026-10-27T01:30"]);
  expect(controller.wakeups.get(id)).toMatchObject({ state: "done", endedReason: "reached its limit of 3 runs" });
});

test("a schedule waits with one run at most while the thread is busy", async () => {
  const { controller, finishRuns, fired, schedule } = await threadWithTimer();
  const id = schedule({ everyMinutes: 10, maxRuns: 3 });
  await pass(HOUR);
  // The run of 12:10 stays queued, so the five times from 12:20 to 13:00 are skipped.
  expect(fired()).toHaveLength(1);
  // Also one that was cut off and begins anew.
  const { lastRunId } = controller.wakeups.get(id)!;
  controller.runs.transition(lastRunId!, "error");
  controller.repeat(lastRunId!);
  await pass(HOUR);
  // These two are the run that was cut off and its repeat. The repeat is queued, so the schedule
  // still skips its times.
  expect(fired()).toHaveLength(2);
  finishRuns();
  await pass(10 * MINUTE);
  expect(fired()).toHaveLength(3);
  // Neither a skipped time nor the repeat counts towards maxRuns: there are three runs but two
  // occurrences.
  expect(controller.wakeups.get(id)).toMatchObject({ state: "pending", occurrences: 2 });
});

test("a prompt of the person makes a wake-up needless but no schedule, and an archived thread is left alone", async () => {
  const { controller, fired, schedule, threadId, wake } = await threadWithTimer();
  const ids = [wake(10 * MINUTE), schedule({ everyMinutes: 20 })];
  const states = () => ids.map((id) => controller.wakeups.get(id)!.state);
  await pass(MINUTE);
  await controller.submitRun({ runId: randomUUID(), threadId, intent: { prompt: "Stop" } });
  // This passes 12:10, when the wake-up was due, and 12:20, when the schedule was. The one run
  // that fired is the schedule's.
  await pass(30 * MINUTE);
  expect(states()).toEqual(["superseded", "pending"]);
  expect(fired()).toHaveLength(1);
  controller.threads.setArchived(threadId, true);
  // The schedule's next time, 12:40, falls into this half hour, and an archived thread counts as
  // gone.
  await pass(30 * MINUTE);
  expect(states()).toEqual(["superseded", "cancelled"]);
  expect(fired()).toHaveLength(1);
});

test("a wake-up comes also after a prompt that the person took back before it began", async () => {
  const { controller, finishRuns, fired, threadId, wake } = await threadWithTimer();
  finishRuns();
  wake(10 * MINUTE);
  await pass(MINUTE);
  const runId = randomUUID();
  await controller.submitRun({ runId, threadId, intent: { prompt: "Stop" } });
  // The prompt hides the wake-up but does not end it before its time, so it is pending again as
  // soon as the prompt is cancelled.
  expect(controller.wakeups.pending(threadId)).toEqual([]);
  controller.runs.transition(runId, "cancelled");
  expect(controller.wakeups.pending(threadId)).toHaveLength(1);
  await pass(10 * MINUTE);
  expect(fired()).toHaveLength(1);
});

test("what cannot be started is told once, and a schedule goes on", async () => {
  const { controller, fired, log, schedule } = await threadWithTimer();
  const ids = [schedule({ everyMinutes: 10 }), schedule({ at: "2026-10-24T12:10:00Z" })];
  const submit = vi.spyOn(controller, "submitWakeupRun").mockImplementation(() => {
    throw new Error("Not now.");
  });
  // Both are due at 12:10 and fail with one line each. The repeating one moves on to 12:20; the
  // other has no next time and ends with the error's message as its reason.
  await pass(15 * MINUTE);
  expect(log).toHaveLength(2);
  submit.mockRestore();
  await pass(10 * MINUTE);
  expect(fired()).toHaveLength(1);
  expect(ids.map((id) => controller.wakeups.get(id))).toMatchObject([
    { state: "pending", occurrences: 1 },
    { state: "failed", endedReason: "Not now." },
  ]);
});

test("while nothing can be stored, what is due is tried each minute, and comes afterwards", async () => {
  const { controller, fired, log, wake } = await threadWithTimer();
  wake(MINUTE);
  // SQLite now refuses each write, so the timer can neither claim the wake-up nor mark it as
  // failed, and it stays due.
  controller.database.sqlite.exec("PRAGMA query_only = ON");
  await pass(10 * MINUTE + SECOND);
  // One failure for each minute from 12:01 to 12:10. The extra second keeps the last of them clear
  // of the edge.
  expect(log.filter((line) => line.startsWith("The wake-up sweep failed"))).toHaveLength(10);
  controller.database.sqlite.exec("PRAGMA query_only = OFF");
  await pass(MINUTE);
  expect(fired()).toHaveLength(1);
});
