/*
 * Drives `LocalReviewStage` through whole reviews, on a temporary controller and repository with
 * scripted engines. `reviewedThread` sets the scene: a finished run, a change in the thread's
 * files, and a stage whose payloads are replaced by steps picked by reviewer slug. A test starts a
 * review, waits until the thread's hold is released, and then reads the outcome from the stored
 * runs and the `code_review.*` artifacts. Further stages can be built on the same database, which
 * is how the tests play a new start of the application.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { addProject } from "#test/projects.ts";
import { createRepository } from "#test/repository.ts";
import type { EngineStep } from "#test/scripted-engine.ts";
import { scriptedEngines } from "#test/scripted-engine.ts";
import { stageEngineFor } from "#test/stage-engine.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { reviewFixRunId } from "../storage/runs/derived-run-ids.ts";
import { ActivityHub } from "../streams/activity-hub.ts";
import { createSqliteRunBus } from "../streams/run-bus.ts";
import { LocalWorkQueue } from "./coordinator/work-queue.ts";
import { ReviewRefused } from "./review/review-refused.ts";
import { LocalReviewStage } from "./review-stage.ts";
import type { StageWork } from "./stage-engine.ts";

const says = (text: string): EngineStep[] => [
  { write: { kind: "message.part", data: { partId: "a", type: "text", text } } },
  { done: text },
];
/**
 * The findings go into a fenced JSON block, one object for each title: `finds("No wool")` puts
 * `[{"title":"No wool"}]` there.
 */
const finds = (...titles: string[]) =>
  says(`STATUS: findings\n\n\`\`\`tarn-findings\n${JSON.stringify(titles.map((title) => ({ title })))}\n\`\`\``);
const clean = says("STATUS: clean\n\n```tarn-findings\n[]\n```");

/** A thread whose agent added hats to a shop, and reviewers that do what the steps for their dimension say. */
async function reviewedThread(
  steps: Record<string, EngineStep[]> = {},
  { place = "sandbox" }: { place?: "sandbox" | "directory" } = {},
) {
  const root = await temporaryFolder();
  await createRepository(root, { "shop.txt": "shoes\n" });
  const controller = await temporaryController();
  const { artifacts, database, runs, threads } = controller;
  const { id: projectId } = await addProject(database, root);
  const intent = { prompt: "Sell hats", engineId: "codex:gpt" };
  const { thread, firstRun } = threads.start({ threadId: crypto.randomUUID(), projectId, intent, place });
  const threadId = thread.id;
  // In a sandbox the changes go to a copy made for the thread, in a directory to the repository
  // itself, which has no workspace id.
  const copy = place === "sandbox" ? await controller.prepareWorkspace(threadId) : { id: "", hostPath: root };
  // Moves the run through its statuses without an engine, so that the thread has finished work for
  // a review to follow.
  for (const status of ["preparing", "running", "done"] as const) runs.transition(firstRun.id, status);
  // Has to follow the preparation of the copy, so that the hats are a change against the committed
  // shoes and not part of them.
  await writeFile(join(copy.hostPath, "shop.txt"), "shoes\nhats\n");

  const { host: engine } = await scriptedEngines();
  const bus = createSqliteRunBus(database);
  const log = vi.fn();
  const released = vi.fn();
  // The release of the hold is the sign that a review is over. It is listened to before a review
  // can begin, so none is missed.
  controller.holds.onReleased(released);
  const workQueue = new LocalWorkQueue();
  const asked: StageWork[] = [];
  // Each call gives a new stage over the same database, bus and queue. Whoever calls it has to
  // close what it returns.
  const build = () => {
    const stages = stageEngineFor({ database, runs, bus, engine, log, workQueue });
    // Notes the work as the stage asked for it, then swaps in scripted steps. A reviewer without
    // steps of its own answers `clean`, so a test names just those it is about.
    vi.spyOn(stages, "payload").mockImplementation(({ botSlug }, work) => {
      asked.push(work);
      return { engineId: work.engineId, steps: steps[botSlug!] ?? clean } as never;
    });
    return new LocalReviewStage({
      controller,
      database,
      runs,
      bus,
      engine,
      log,
      kick() {},
      stages,
      workQueue,
      activity: new ActivityHub(),
      installationId: database.installationId,
      beforeStart() {},
      pricedEvent: (_, event) => event,
      externalizeMedia: async (event) => event,
      removeSessions: async () => {},
      appsOf: async () => null,
      recordUsage: () => "stored",
      recordCredential() {},
      engineEnvironment: () => ({}),
      gate: async (engineId) =>
        engineId === "codex:gone"
          ? { ok: false, message: "Gone." }
          : { ok: true, provider: "codex", option: { modelId: "gpt" }, runtime: {} },
      apiRun: vi.fn(),
      places: {
        current: async () =>
          place === "sandbox"
            ? { place, workspace: copy }
            : { place, path: root, cwd: root, shellAccess: "workspace" as const },
        directory: async () =>
          place === "sandbox" ? null : { place, path: root, cwd: root, shellAccess: "workspace" as const },
        target: async () => ({ target: { place: "sandbox", container: "c" } }),
      },
      assertEngine() {},
      pace: { headStartMs: 0, staggerMs: 0 },
    });
  };
  const reviews = build();
  onTestFinished(() => reviews.close());
  return {
    controller,
    threadId,
    firstRun,
    copy,
    reviews,
    build,
    released,
    asked,
    log,
    // The last one in the list, as a thread may have had several reviews. Despite the `!` it is
    // undefined when there is none, which some tests rely on.
    run: (botSlug: string) => runs.listAllForThread(threadId).findLast((run) => run.botSlug === botSlug)!,
    // The id of a fix follows from that of its review, so a review can have one fix run at most.
    fix: (reviewId: string) => runs.find(reviewFixRunId(reviewId)),
    artifact: (runId: string, kind: string) =>
      artifacts.forRuns([runId], [`code_review.${kind}`]).get(runId)?.[0]?.payload,
    // Resolves once the review has begun, not when it has ended; `ended` waits for that.
    async review(...reviewerKeys: string[]) {
      const { stageRunId } = await reviews.start(threadId, { reviewerKeys });
      return stageRunId;
    },
    // Counts all releases since the thread was set up, so the end of a second review is
    // `ended(2)`.
    ended: (count = 1) => vi.waitFor(() => expect(released).toHaveBeenCalledTimes(count)),
  };
}

test("reviewers read the thread's changes side by side, and its agent gets what they found", async () => {
  const { artifact, asked, ended, firstRun, fix, review, reviews, run, threadId } = await reviewedThread({
    review_correctness: finds("No felt", "No wool"),
    review_security: [{ fail: "No credit." }],
    review_performance: finds("No felt"),
  });
  expect(await reviews.nextStep(threadId)).toMatchObject({ busy: false, running: null, unavailable: null });
  const id = await review("review_performance", "review_security", "review_correctness");
  expect(await reviews.nextStep(threadId)).toMatchObject({ busy: true, running: id });
  await expect(review("review_security")).rejects.toThrow("Wait for current work to finish before reviewing.");
  await ended();

  // The reviewers are stored in another order than the one they were asked in.
  expect(artifact(id, "request")).toMatchObject({
    reviewerKeys: ["review_correctness", "review_security", "review_performance"],
  });
  expect(asked[0]!.input.prompt).toContain("\n@@ -1,1 +1,2 @@\n shoes\n+hats\n");
  expect(new Set(asked.map(({ input }) => input.systemPrompt)).size).toBe(1);
  // One reviewer that fails does not fail the review; the summary's reason tells what is lacking.
  expect(run("code_reviewer")).toMatchObject({ id, status: "done", parentRunId: firstRun.id });
  expect(run("review_security")).toMatchObject({ status: "error", errorMessage: "No credit." });
  expect(artifact(run("review_correctness").id, "summary")).toMatchObject({ status: "findings", findingCount: 2 });
  const reason = "Only 2 of 3 reviewers answered. Nothing came from Security.";
  // Three findings came in, but "No felt" came from two reviewers and counts once: 2 + 1 - 1 = 2.
  expect(artifact(id, "summary")).toMatchObject({ status: "findings", findingCount: 2, reason });
  expect(artifact(id, "fix")).toMatchObject({ runId: fix(id)!.id });
  const { intent } = fix(id)!;
  expect(intent).toMatchObject({ engineId: "codex:gpt", mode: "implementing" });
  expect(intent.prompt).toMatch(/F1: No felt .+agreed by Correctness, Performance[\s\S]+F2: No wool/);
});

// Each row has the reviewer's behaviour, its steps, the error to expect or null, and the status of
// the summary. A status line without a list is enough to count as clean, while "No findings." is
// not, since loose words could mean anything.
test.each<[string, Record<string, EngineStep[]>, string | null, string]>([
  ["finds nothing", {}, null, "clean"],
  ["finds nothing, in words alone", { review_security: says("**STATUS: clean**\n\nAll is safe.") }, null, "clean"],
  ["cannot work", { review_security: [{ fail: "No credit." }] }, "No credit.", "error"],
  ["gives up", { review_security: [{ giveUp: "No credit." }] }, "No credit.", "error"],
  ["says nothing", { review_security: says(" ") }, "This reviewer finished without a response.", "error"],
  [
    "answers in words that may say anything",
    { review_security: says("No findings.") },
    "This reviewer's answer could not be read: it has no list of findings, and does not say that there are none.",
    "error",
  ],
  ["ends without a word", { review_security: [] }, "The engine stopped without finishing this review.", "error"],
])("a reviewer that %s leaves nothing to repair", async (_, steps, errorMessage, status) => {
  const { artifact, ended, fix, review, reviews, run, threadId } = await reviewedThread(steps);
  const id = await review("review_security");
  await ended();
  // With a single reviewer, its error becomes that of the whole review.
  expect(run("code_reviewer")).toMatchObject({ status: errorMessage ? "error" : "done", errorMessage });
  expect(artifact(id, "summary")).toMatchObject({ status, findingCount: 0 });
  expect(fix(id)).toBeNull();
  expect((await reviews.nextStep(threadId)).reviewed).toBe(errorMessage === null);
});

/**
 * Does not end by itself, so a test can stop it while it is at work.
 */
const hangs: EngineStep[] = [{ write: { kind: "status", data: { label: "Reading" } } }, { hang: true }];

test("the person stops one reviewer, or the whole review", async () => {
  const { artifact, ended, released, review, reviews, run, threadId } = await reviewedThread({
    review_security: hangs,
    review_reliability: hangs,
  });
  // The run may not be stored yet when this first looks, hence the `?.`.
  const reads = (slug: string) => vi.waitFor(() => expect(run(slug)?.status).toBe("running"));
  await review("review_security", "review_correctness");
  await reads("review_security");
  await reviews.cancel(run("review_security").id);
  await ended();
  expect(run("review_security")).toMatchObject({ status: "cancelled", errorMessage: "Stopped." });
  expect(run("code_reviewer").status).toBe("done");
  // Nobody has looked at security.
  expect(artifact(run("code_reviewer").id, "summary")).toMatchObject({ status: "partial", findingCount: 0 });
  // A partial review does not count as one, so the thread still waits to be reviewed.
  expect((await reviews.nextStep(threadId)).reviewed).toBe(false);

  const id = await review("review_security", "review_reliability");
  await reads("review_reliability");
  // Still the release of the first review: the second holds the thread until it is cancelled.
  expect(released).toHaveBeenCalledOnce();
  // The id of the review itself stops all its reviewers, where that of one reviewer above left the
  // others to finish.
  await reviews.cancel(id);
  await ended(2);
  for (const slug of ["code_reviewer", "review_security", "review_reliability"])
    expect(run(slug)).toMatchObject({ status: "cancelled", errorMessage: "Stopped." });
  // Null says that nothing was left to stop.
  expect(reviews.cancel(id)).toBeNull();
});

test("a review ends with the application, and what a crash left ends with the next start", async () => {
  const { build, controller, firstRun, review, reviews, run, threadId } = await reviewedThread({
    review_security: hangs,
  });
  await review("review_security");
  await vi.waitFor(() => expect(run("review_security")?.status).toBe("running"));
  await reviews.close();
  // Read without waiting: the close resolves after the runs have been ended in the database.
  for (const slug of ["code_reviewer", "review_security"])
    expect(run(slug)).toMatchObject({ status: "error", errorMessage: "Tarnwick quit before this review finished." });
  await expect(review("review_security")).rejects.toThrow("Tarnwick is closing.");

  const task = { threadId, parentRunId: firstRun.id, prompt: "Review", engineId: "codex:gpt", model: "gpt" };
  // Stored as "preparing" with no stage at work on them, as a crash would leave them.
  for (const botSlug of ["code_reviewer", "review_security"])
    controller.runs.insertStage({ ...task, id: crypto.randomUUID(), botSlug, status: "preparing" });
  // A closed stage refuses work, so the next start needs one of its own.
  const next = build();
  onTestFinished(() => next.close());
  await next.recover();
  for (const slug of ["code_reviewer", "review_security"])
    expect(run(slug)).toMatchObject({
      status: "error",
      errorMessage: expect.stringContaining("Run the review again."),
    });
});

// The flag at the end tells whether the fix is queued. A row without `hoursAgo` gets 1, so that
// its age is not what holds the fix back; 23 and 25 lie on either side of the one day limit.
test.each<[string, { mode?: "asking"; place?: "directory"; archived?: true; hoursAgo?: number }, boolean]>([
  ["is queued by the next start", { hoursAgo: 23 }, true],
  ["is forgotten after a day", { hoursAgo: 25 }, false],
  ["is not begun in a thread that only answers", { mode: "asking" }, false],
  ["is not begun in the person's own folder", { place: "directory" }, false],
  ["is not begun in an archived thread", { archived: true }, false],
])("a fix that a review had no time to queue %s", async (_, { mode, place, archived, hoursAgo = 1 }, isQueued) => {
  const thread = await reviewedThread({ review_security: finds("No wool") }, place && { place });
  const { controller, ended, fix, review, reviews, threadId } = thread;
  // Refuses the fix as the review ends, which leaves a finished review with findings and no fix
  // run.
  const submit = vi.spyOn(controller, "submitReviewFix").mockImplementation(() => {
    throw new ReviewRefused("Not now.");
  });
  const id = await review("review_security");
  await ended();
  expect(fix(id)).toBeNull();
  // In the person's own folder no fix is tried, so there is no skip to record either.
  const offered = place === "directory" ? undefined : { reason: "could_not_start" };
  expect(thread.artifact(id, "fix_skipped")).toEqual(offered);
  // The true method has to be back before `recover`, or no row could queue a fix.
  submit.mockRestore();
  const endedAt = new Date(Date.now() - hoursAgo * 3_600_000).toISOString();
  // The age is written straight to the row, since the review has ended just now.
  controller.database.sqlite.prepare("UPDATE runs SET ended_at = ? WHERE id = ?").run(endedAt, id);
  if (mode) controller.threads.setMode(threadId, mode);
  if (archived) await controller.setThreadArchived(threadId, true);
  // A second start must change nothing: neither another fix nor another reason.
  for (let start = 0; start < 2; start++) await reviews.recover();
  expect(fix(id) !== null).toBe(isQueued);
  // A thread set to asking gets a new reason in place of the first; the other rows keep what they
  // had, even when the fix was queued.
  expect(thread.artifact(id, "fix_skipped")).toEqual(mode ? { reason: "thread_pinned_asking" } : offered);
});

test("where no fix begins by itself, the agent repairs the findings that the person chose, once", async () => {
  const { artifact, controller, ended, fix, review, reviews, threadId } = await reviewedThread({
    review_security: finds("No felt", "No silk", "No wool"),
  });
  // Keeps a fix from beginning by itself, while the person can still ask for one.
  controller.threads.setMode(threadId, "asking");
  const id = await review("review_security");
  expect(() => reviews.fix(threadId, id, [0])).toThrow("This review has no findings to fix.");
  await ended();
  expect(() => reviews.fix(crypto.randomUUID(), id, [0])).toThrow("This review is not on this thread.");
  // The numbers are positions from 0: 0 and 2 pick "No felt" and "No wool" and leave out "No
  // silk".
  const { runId } = reviews.fix(threadId, id, [0, 2]);
  // Asking again gives back the run that exists. The new choice is dropped, as the artifact still
  // has 0 and 2.
  expect(reviews.fix(threadId, id, [1])).toEqual({ runId });
  expect(artifact(id, "fix")).toMatchObject({ runId, findings: [0, 2] });
  const { intent, promptOrigin } = fix(id)!;
  const { mode, prompt } = intent;
  // The person's own words are others.
  expect([mode, promptOrigin]).toEqual(["implementing", "automation"]);
  expect(prompt.match(/No \w+/g)).toEqual(["No felt", "No wool"]);
});

test("a review is refused before anything has begun", async () => {
  const { controller, copy, review, reviews, run, threadId } = await reviewedThread();
  await expect(review("review_runtime", "review_taste")).rejects.toThrow(
    "Unknown reviewers: review_runtime, review_taste.",
  );
  // Back to the committed text, so there is no difference left to read.
  await writeFile(join(copy.hostPath, "shop.txt"), "shoes\n");
  await expect(review("review_security")).rejects.toThrow("There are no changes to review.");
  await controller.setThreadArchived(threadId, true);
  // The files are still unchanged here, so this message shows that the archive is checked before
  // the changes.
  await expect(review("review_security")).rejects.toThrow("This thread is archived.");
  expect((await reviews.nextStep(threadId)).unavailable).toContain("This thread is archived.");
  // None of the refusals left a run behind.
  expect(run("code_reviewer")).toBeUndefined();
});

// Each row has the model that the person wants and the one that does the work. "codex:gone" is
// turned down by the gate; "unknown:model" would pass it, so something else sends that back to the
// thread's own engine.
test.each([
  ["codex:other", "codex:other"],
  ["codex:gone", "codex:gpt"],
  ["unknown:model", "codex:gpt"],
])("a review for which the person wants %s is done by %s", async (wanted, engineId) => {
  const { ended, reviews, run, threadId } = await reviewedThread();
  reviews.setModel({ engineId: wanted });
  const { engine, reviewerModel, unavailable } = await reviews.nextStep(threadId);
  // The thread's engine and the person's wish are told apart, and a wish that can't be met does
  // not make the review unavailable.
  expect([engine?.engineId, reviewerModel, unavailable]).toEqual(["codex:gpt", { engineId: wanted }, null]);
  await reviews.start(threadId, { reviewerKeys: ["review_security"], reviewerModel: { engineId: wanted } });
  await ended();
  expect(run("review_security").intent.engineId).toBe(engineId);
});
