/*
 * Runs scripted prompts through a real coordinator and checks which run of a thread goes next and
 * what keeps it back. A paused work queue or a hold freezes the thread in between, so that its
 * state can be looked at before it moves on. Kicks may be repeated at will, since a thread that is
 * taken ignores them, and a released hold kicks its thread by itself.
 */
import { setImmediate as otherWork } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { atWork, endOf, temporaryRunSide, working, yes } from "#test/temporary-run-side.ts";
import { ThreadHolds } from "../../base/thread-holds.ts";
import { ActivityHub } from "../../streams/activity-hub.ts";
import { LocalWorkQueue } from "./work-queue.ts";

test("guidance for the work at hand overtakes a prompt that already waits for its place", async () => {
  const workQueue = new LocalWorkQueue();
  workQueue.pause();
  const side = await temporaryRunSide({ workQueue });
  const first = side.startThread([{ done: "1" }]);
  const { threadId } = first;
  const [plain, guidance] = [side.submit(threadId, [{ done: "2" }]), side.submit(threadId, [{ done: "3" }])];
  const waiting = () => workQueue.status().waiting.map(({ id }) => id);
  side.coordinator.kick(threadId);
  // The first kick has taken the thread before anything waits, so this one adds no second entry to
  // the queue.
  side.coordinator.kick(threadId);
  expect(waiting()).toEqual([first.id]);

  await side.coordinator.cancel(first.id);
  await vi.waitFor(() => expect(waiting()).toEqual([plain.id]));
  // The plain prompt already waits for its place. Once admitted, it finds that it is no longer
  // next and gives the place back, still queued.
  side.runs.moveQueuedPrompt(guidance.id, "current_work");
  workQueue.resume();
  await vi.waitFor(() => expect(endOf(side, plain)).toEqual(["done", null, "2"]));
  expect(side.runs.get(guidance.id).endedAt! <= side.runs.get(plain.id).startedAt!).toBe(true);
});

test("a thread waits while the person edits a waiting prompt, and goes on by itself", async () => {
  const holds = new ThreadHolds(() => {});
  const released = vi.fn();
  holds.onReleased(released);
  const activity = new ActivityHub();
  const told = vi.spyOn(activity, "publish");
  const side = await temporaryRunSide({ activity, holds });
  const first = side.startThread([working, { ask: "q" }, { done: "1" }]);
  const next = side.submit(first.threadId, [{ done: "2" }]);
  side.coordinator.kick(first.threadId);
  await atWork(side, first);
  side.runs.holdQueuedPrompt(next.id);
  await side.coordinator.answer(first.id, yes);
  // Just one release for the whole run: its question does not free the thread.
  await vi.waitFor(() => expect(released.mock.calls).toEqual([[first.threadId, "run"]]));
  expect([first, next].map(({ id }) => side.runs.get(id).status)).toEqual(["done", "queued"]);
  const label = "Waits while a queued prompt is open for editing";
  expect(told).toHaveBeenLastCalledWith(expect.objectContaining({ runId: next.id, label, holds: true }));
  told.mockClear();

  const soon = new Date(Date.now() + 20).toISOString();
  side.database.sqlite.prepare("UPDATE runs SET queue_hold_until = ? WHERE id = ?").run(soon, next.id);
  // The earlier timer goes by the old hold. This kick reads the new end and sets the timer again,
  // to about 70 ms from now: 20 for the hold and 50 on top.
  side.coordinator.kick(first.threadId);
  await vi.waitFor(() => expect(endOf(side, next)).toEqual(["done", null, "2"]));
  expect(told.mock.calls[0]).toMatchObject([{ runId: next.id, label: null }]);
});

test("a thread waits for its stages, and for what finishes its work", async () => {
  const holds = new ThreadHolds(() => {});
  const side = await temporaryRunSide({ holds });
  const first = side.startThread([{ done: "1" }]);
  const { threadId } = first;
  const stage = side.runs.insertStage({
    id: side.runs.newId(),
    threadId,
    parentRunId: first.id,
    botSlug: "code_reviewer",
    prompt: "Review",
    engineId: "api:scripted",
    model: "scripted",
    status: "running",
  });
  // A kick that schedules a run takes the thread's hold before it returns, so the answer is there
  // at once.
  const hasBegun = () => {
    side.coordinator.kick(threadId);
    return holds.isHeld(threadId, "run");
  };
  expect(hasBegun()).toBe(false);
  side.runs.transition(stage.id, "done");
  const deliver = holds.take(threadId, "delivery");
  // Never released, so the run's end below also shows that publishing does not keep a thread
  // waiting.
  holds.take(threadId, "publishing");
  expect(hasBegun()).toBe(false);
  deliver();
  await vi.waitFor(() => expect(side.runs.get(first.id).status).toBe("done"));
});

test("a run that finds the queue closed is left for the next start", async () => {
  const workQueue = new LocalWorkQueue();
  workQueue.pause();
  const side = await temporaryRunSide({ workQueue });
  const run = side.startThread([{ done: "1" }]);
  side.coordinator.kick(run.threadId);
  workQueue.close();
  // Lets the refused wait settle and free the thread before the next kick.
  await otherWork();
  side.coordinator.kick(run.threadId);
  await otherWork();
  expect(side.runs.get(run.id).status).toBe("preparing");
});
