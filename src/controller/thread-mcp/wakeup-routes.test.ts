/*
 * Follows one thread through its wake-ups and schedules by way of the routes an agent calls. The
 * steps build on each other: what is set early is counted, listed and cancelled later, and the
 * number of wakeupsChanged calls sums up the first half. After that a person's prompts end a
 * waiting wake-up, and at last the run itself ends and loses its access.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import { servedThread } from "#test/served-thread.ts";

test("a thread's agent sets, sees and cancels what its thread does later, and no other run does", async () => {
  const wakeupsChanged = vi.fn();
  const { agentOf, call, controller, run, startRun } = await servedThread({ wakeupsChanged });
  const wake = (delaySeconds: number, reason: string) => call("thread-wakeup", { delaySeconds, reason });
  expect(await call("thread-wakeup", { delaySeconds: 60 })).toEqual([
    400,
    expect.stringContaining("reason: Say what you are waiting for"),
  ]);
  expect(await wake(600, "the build")).toMatchObject({ wakeup: { inSeconds: 600, state: "pending" } });
  // A thread has one wake-up at a time, so the second takes the place of the first and the answer
  // names the reason it replaced.
  expect(await wake(60, "the tests")).toMatchObject({ replaced: "the build", wakeup: { reason: "the tests" } });
  // This expression has four fields where cron needs five.
  expect(await call("thread-schedule", { action: "create", reason: "Sales", cron: "0 9 * *" })).toEqual([
    400,
    expect.stringContaining("Not a cron expression"),
  ]);
  const every = (minutes: number) =>
    call("thread-schedule", { action: "create", reason: "Sales", everyMinutes: minutes });
  const told = { status: "ok", note: expect.stringMatching(/ends by itself at .*Z or after 10 runs: tell the person/) };
  // Five schedules are the limit of a thread, so the sixth below is refused with 409.
  for (const minutes of [10, 20, 30, 40, 50]) expect(await every(minutes)).toMatchObject(told);
  expect(await every(60)).toEqual([409, expect.stringContaining("This thread already has 5 schedules")]);

  const { pending } = (await call("thread-schedule", { action: "list" })) as { pending: { id: string }[] };
  // Five schedules and the one wake-up that is left.
  expect(pending).toHaveLength(6);
  const cancel = { action: "cancel", id: pending[1]!.id };
  // The other run uses a real id and gets none. That its attempt changed nothing shows in the next
  // line, where the thread's own agent can still cancel it.
  const other = await agentOf(startRun());
  expect(await other.call("thread-schedule", cancel)).toMatchObject({ status: "none" });
  expect(await call("thread-schedule", cancel)).toMatchObject({ cancelled: { state: "cancelled", nextRunAt: null } });
  expect(await call("thread-wakeup", { action: "cancel" })).toMatchObject({ cancelled: { reason: "the tests" } });
  expect(await call("thread-wakeup", { action: "cancel" })).toMatchObject({ status: "none" });
  // Two wake-ups, five schedules and two cancellations make nine. Refused requests, lists and
  // cancellations that found nothing don't count.
  expect(wakeupsChanged).toHaveBeenCalledTimes(9);

  // The wake-up was cancelled above, so another is needed for the prompts to end.
  await wake(600, "the build");
  const { threadId } = run;
  const submit = () =>
    controller.database.transaction(() => controller.runs.insert(randomUUID(), threadId, { prompt: "And gloves" })).run;
  // Both would come within the same millisecond.
  controller.database.sqlite.prepare("UPDATE thread_wakeups SET created_at = ?").run(run.submittedAt);
  // The first prompt ends the wait, and the second finds none to end.
  const [first, second] = [submit(), submit()];
  const { pending: left } = (await call("thread-schedule", { action: "list" })) as { pending: { kind: string }[] };
  expect(left.map(({ kind }) => kind)).not.toContain("wakeup");
  // The run of the prompt that ended the wait is told so, and no other.
  const endedBy = (prompt: typeof run) => controller.wakeups.endedBy(prompt)?.reason;
  expect([endedBy(first), endedBy(second)]).toEqual(["the build", undefined]);

  // Once the run is done even a list is refused, as the check stands before every action.
  controller.runs.transition(run.id, "done");
  expect(await call("thread-schedule", { action: "list" })).toEqual([
    403,
    "Only the thread's own running turn may set or cancel its wake-ups and schedules.",
  ]);
});
