/*
 * Checks when the work of a thread's runs is committed, or proposed as a pull request, without the
 * person asking. `followedThread` gives a thread with delivery in place, and its `run` writes a
 * run straight into the records and changes a file unless the run is a question. Delivery is then
 * set off by hand with `afterRun`, or with `recover` as after a restart, and the tests count what
 * came of it.
 */
import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test, vi } from "vitest";
import type { RunStatus } from "#ipc/runs.ts";
import { writeLimit } from "#lib/agent-engines/engine/place-limit.ts";
import { change, deliveredThread } from "#test/delivered-thread.ts";
import { runGit } from "#test/repository.ts";
import { Delivery } from "../storage/delivery/delivery.ts";
import { AutomaticDelivery } from "./automatic.ts";
import type { LocalDeliveryOptions } from "./local-delivery.ts";

/** A thread whose first run is over, with the delivery that follows each run. */
async function followedThread(options: Partial<LocalDeliveryOptions> = {}) {
  const thread = await deliveredThread({ "": { a: "1\n" }, lib: { a: "1\n" } }, options);
  const { controller, copy, delivery, log, threadId } = thread;
  // Each call makes a new follower over the same records, which is how the tests play a restart.
  const begin = () => new AutomaticDelivery({ controller, delivery, log: (message) => log.push(message) });
  const automatic = begin();
  // From here on it is known when delivery began.
  await automatic.recover();
  // The run is recorded but not started; tests move it on themselves, or leave it waiting.
  const submit = (mode: "implementing" | "asking" = "implementing") => {
    const id = randomUUID();
    controller.database.transaction(() => controller.runs.insert(id, threadId, { prompt: "More", mode }));
    return id;
  };
  /** Lets a run of the thread change a file, if it may, and end. */
  const run = async (status: RunStatus, mode?: "implementing" | "asking") => {
    const id = submit(mode);
    controller.runs.transition(id, "running");
    // The run's id is new each time, so writing it always leaves something to commit.
    if (mode !== "asking") await change(copy, { a: id });
    controller.runs.transition(id, status);
  };
  const commits = () => controller.delivery.commits(threadId).length;
  return { ...thread, automatic, begin, commits, run, submit };
}

test("the work of each run that ended well is committed once, also after a restart", async () => {
  const { automatic, begin, commits, controller, run, threadId } = await followedThread();
  // A failed run changes `a` as well, yet neither it nor the question after it may lead to a
  // commit.
  await run("error");
  await automatic.afterRun(threadId);
  await run("done", "asking");
  await automatic.afterRun(threadId);
  expect(commits()).toBe(0);

  await run("done");
  // The second call comes while the first is at work and must get the same promise, or the work
  // could be delivered twice. The thread is held until that promise settles.
  const both = [automatic.afterRun(threadId), automatic.afterRun(threadId)];
  expect([both[0] === both[1], controller.holds.isHeld(threadId)]).toEqual([true, true]);
  await Promise.all(both);
  expect([commits(), controller.holds.isHeld(threadId)]).toEqual([1, false]);

  await run("done");
  // A closed follower leaves the run's work uncommitted. The first `recover` of a new one makes up
  // for it, from 1 commit to 2, and the second finds nothing left to do.
  automatic.close();
  await automatic.afterRun(threadId);
  expect(commits()).toBe(1);
  await begin().recover();
  await begin().recover();
  expect(commits()).toBe(2);

  // With the setting off, a run that ended well adds no commit, so the count stays at 2.
  controller.updateThreadSettings(threadId, { autoCommit: false });
  await run("done");
  await begin().afterRun(threadId);
  expect(commits()).toBe(2);
});

test("work is committed also when a question or a withdrawn prompt followed it", async () => {
  const { automatic, commits, controller, run, submit, threadId } = await followedThread();
  await run("done");
  await run("done", "asking");
  await automatic.afterRun(threadId);
  expect(commits()).toBe(1);

  await run("done");
  // This prompt never ran, so its being cancelled says nothing against the work before it.
  controller.runs.transition(submit(), "cancelled");
  await automatic.afterRun(threadId);
  expect(commits()).toBe(2);

  // Unlike a question, the failed run wrote to `a` too, so a commit now would take its work along.
  // The question that follows does not lift this.
  await run("done");
  await run("error");
  await automatic.afterRun(threadId);
  await run("done", "asking");
  await automatic.afterRun(threadId);
  expect(commits()).toBe(2);
});

test("work whose commit was refused needs the person until it is committed", async () => {
  const { automatic, controller, delivery, run, threadId } = await followedThread();
  // Replaced on the prototype, so it reaches an instance made elsewhere, and for one call only:
  // the commit asked for by hand below goes through. Without restoring it, the spy would last into
  // later tests.
  const record = vi.spyOn(Delivery.prototype, "recordCommit").mockImplementationOnce(() => {
    throw new Error("The disk is full.");
  });
  onTestFinished(() => void record.mockRestore());
  // Reads the thread's row afresh on each call, so the same check works before and after the
  // commit.
  const standing = () => {
    const { isUncommitted, latestRun } = controller.threads.row(threadId);
    return [isUncommitted, latestRun?.attention];
  };
  await run("done");
  await automatic.afterRun(threadId);
  expect(standing()).toEqual([true, "action"]);
  await delivery.commit(threadId);
  expect(standing()).toEqual([false, null]);
});

test("what a question kept from being committed is committed after its answer", async () => {
  const writeMessage = vi.fn(async () => null);
  const { automatic, controller, copy, run, submit, threadId } = await followedThread({ writeMessage });
  // Work in a second repository, next to the `a` that the run changes in the first.
  await change(copy, { "lib/a": "2\n" });
  await run("done");
  let question = "";
  // Lets a question come in while the first commit message is being written, with the work in
  // `lib` not yet committed. Delivery must notice the waiting run and leave `lib` alone until it
  // is over.
  writeMessage.mockImplementationOnce(async () => {
    question = submit("asking");
    return null;
  });
  await automatic.afterRun(threadId);
  const inLib = () => controller.delivery.forRepo("lib").commits(threadId).length;
  expect(inLib()).toBe(0);
  controller.runs.transition(question, "running");
  controller.runs.transition(question, "done");
  await automatic.afterRun(threadId);
  expect(inLib()).toBe(1);
});

test("work from before there was delivery is not committed by surprise", async () => {
  const { begin, commits, controller, run } = await followedThread();
  await run("done");
  // Forgets when delivery began, as if this work were older than it. The first `recover` sets that
  // moment anew, and the second must still not take the work for something it missed.
  controller.database.sqlite.exec("DELETE FROM settings WHERE key = 'delivery.since'");
  await begin().recover();
  await begin().recover();
  expect(commits()).toBe(0);
});

test("a pull request opens by itself where the person wants that, and only for what is on GitHub", async ({ skip }) => {
  skip(!(await writeLimit()), "Without a limit nothing of an agent's runs on this machine.");
  const { automatic, controller, github, log, root, run, submit, threadId } = await followedThread();
  const remote = `${root}/../remote.git`;
  // A bare clone next to the repository receives the pushes. The remote keeps its GitHub address,
  // by which the pull request finds its repository, while `insteadOf` makes git use the clone.
  runGit(root, "clone", "--quiet", "--bare", ".", remote);
  runGit(root, "remote", "add", "origin", "https://github.com/ada/shop.git");
  runGit(root, "config", `url.${remote}.insteadOf`, "https://github.com/ada/shop.git");
  controller.updateThreadSettings(threadId, { prAutoCreate: true });
  await run("done");
  await automatic.afterRun(threadId);
  expect(github.pulls).toMatchObject([{ repo: "ada/shop", baseRefName: "main" }]);
  expect(log).toEqual([]);

  // What the person turned down is not proposed again, only newer work.
  github.pulls[0]!["state"] = "CLOSED";
  // Ends well without changing a file, so there is nothing newer than the closed pull request and
  // the count stays at 1. The run after it does change one and brings the second.
  const again = submit();
  controller.runs.transition(again, "running");
  controller.runs.transition(again, "done");
  await automatic.afterRun(threadId);
  expect(github.pulls).toHaveLength(1);
  await run("done");
  await automatic.afterRun(threadId);
  expect(github.pulls).toHaveLength(2);
});
