/*
 * Checks who may name a thread and when: the classifier once over a provisional title, the working
 * agent over a title it knows, and the person at any time. `titleSource` records who named it last
 * and decides which later change is let through.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { temporaryThreads } from "#test/threads.ts";

test("the classifier names a thread once, the person at any time, and a blank name gives it back", async () => {
  const { threads, start, submit } = await temporaryThreads();
  const { id } = start({ intent: { prompt: "Fix it\nnow" }, title: "Provisional" }).thread;
  submit(id);
  expect(threads.seedClassifiedTitle(id, "Login")).toBe(true);
  expect(threads.seedClassifiedTitle(id, "Again")).toBe(false);
  expect(threads.get(id)).toMatchObject({ title: "Login", titleSource: "classifier" });
  expect(threads.rename(id, "  My \n login ")).toMatchObject({ title: "My login", titleSource: "user" });
  // A blank name does not bring back "Login". The title is made anew from the thread's earliest
  // prompt, whose first line is "Fix it", and counts as the classifier's, so the classifier cannot
  // seed it again.
  expect(threads.rename(id, " ")).toMatchObject({ title: "Fix it", titleSource: "classifier" });
  expect(() => threads.rename(randomUUID(), "Any")).toThrow("Thread not found.");
});

test("a thread without a run has its own names", async () => {
  const { threads, project, submit } = await temporaryThreads();
  const ids = () => ({ threadId: randomUUID(), projectId: project.id });
  const template = threads.createStarter({ ...ids(), title: "Hello", kind: "template" }).thread.id;
  // A template's title has no source either, but its starter kind keeps it from counting as
  // provisional. With no prompt to go by, a blank name then gives "New thread".
  expect(threads.seedClassifiedTitle(template, "Classified")).toBe(false);
  expect(threads.rename(template, "")).toMatchObject({ title: "New thread", titleSource: "classifier" });

  const choices = { modelSelection: { kind: "auto" }, modeSetting: "auto" } as const;
  const untitled = threads.createSandboxStarter({ ...ids(), ...choices }).thread.id;
  threads.rename(untitled, "Mine");
  // A thread made ahead has kept choices and no run yet, so it goes back to being untitled. That
  // lets `nameUntitled` fill it from the first prompt; the second call finds a title and changes
  // nothing.
  expect(threads.rename(untitled, " ")).toMatchObject({ title: "", titleSource: null });
  submit(untitled, { prompt: "Fix it" });
  threads.nameUntitled(untitled, "Fix it");
  threads.nameUntitled(untitled, "And then");
  expect(threads.get(untitled)).toMatchObject({ title: "Fix it", titleSource: null });
});

test("only the run at work in a thread refines its title, and only over the one that it knows", async () => {
  const { threads, runs, start, submit, set } = await temporaryThreads();
  const { thread, firstRun } = start();
  const refine = (change: object = {}) =>
    threads.refineTitle({ runId: firstRun.id, threadId: thread.id, title: "Better", expectedTitle: "Good", ...change });
  set(firstRun, "running");
  // The expected title is right here, but it is still provisional, and the agent may only replace
  // a title of the classifier's.
  expect(refine({ expectedTitle: thread.title })).toBe(false);
  threads.seedClassifiedTitle(thread.id, "Good");

  // The other thread is also called "Good", so a refusal under its id can only come from the run,
  // which belongs elsewhere. The worker is refused because it is not a main run.
  const other = start();
  threads.seedClassifiedTitle(other.thread.id, "Good");
  const worker = { id: randomUUID(), parentRunId: firstRun.id, prompt: "Help", engineId: "codex:gpt", model: "gpt" };
  runs.insertWorker(worker);
  for (const change of [
    { title: "Good" },
    { expectedTitle: "Bad" },
    { threadId: other.thread.id },
    { runId: worker.id },
  ]) {
    expect(refine(change)).toBe(false);
  }
  expect(refine()).toBe(true);
  expect(threads.get(thread.id)).toMatchObject({ title: "Better", titleSource: "classifier" });

  const better = { title: "Best", expectedTitle: "Better" };
  // A newer prompt takes the right to refine from the first run, yet its own run has that right
  // only once it is running.
  const newer = submit(thread.id);
  expect(refine(better)).toBe(false);
  expect(refine({ ...better, runId: newer.id })).toBe(false);
  set(newer, "running");
  // The person picks the very title that the agent expects, so the text matches and only the
  // source "user" stops the change.
  threads.rename(thread.id, "Better");
  expect(refine({ ...better, runId: newer.id })).toBe(false);
});
