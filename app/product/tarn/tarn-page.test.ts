/*
 * Drives the built page in a browser against a scripted bridge that takes the controller's part,
 * and checks both what the person sees and which requests were sent. The bridge, the view, the
 * work and the review state are made anew before each test. The answers read these variables when
 * they are asked, so a test changes what the page learns next by assigning to them or by replacing
 * an entry in bridge.answers. Autonomy commands fail unless a test puts another answer in place.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { TarnWorkstream } from "#ipc/tarn.ts";
import { DEFAULT_TARN_AUTONOMY, type TarnAutonomyView } from "#ipc/tarn-autonomy.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { listedThread, projectId, threadId } from "#test/listed-threads.ts";
import { describeWith } from "#test/machine.ts";
import { fail, type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";

const scope = { projectId: projectId(1) };
const runId = "3f2504e0-4f89-41d3-9a0c-300000000000";
/**
 * One commit with no pull request that has not reached the project, which the last test expects to
 * read as not merged.
 */
const COMMITTED = {
  commitCount: 1,
  filesChanged: 1,
  additions: 1,
  deletions: 0,
  mergedToProject: false,
  hasNewerCommits: false,
  pullRequest: null,
};
/**
 * A request that fails this way is still listed in bridge.requests, so the tests can compare the
 * ids of failed attempts.
 */
const stopped = () => fail("unavailable", "The local controller stopped.");

describeWith("Chromium", "Tarn's page", () => {
  const app = builtPage("index.html");
  let page: Page;
  let bridge: ScriptedBridge;
  let view: TarnAutonomyView;
  let work: TarnWorkstream;
  let reviewState: "open" | "resolved";

  beforeEach(async () => {
    view = {
      settings: { ...DEFAULT_TARN_AUTONOMY, state: "active" },
      status: {
        nextWakeAt: null,
        lastCycleAt: null,
        pendingEvents: 0,
        blockedReason: null,
        cycles24h: { automatic: 0, human: 0, automaticLimit: 20, humanLimit: 50 },
        spend24h: { ownUsd: 0, totalUsd: 0, reservedUsd: 0, remainingUsd: 50, unknownCosts: 0 },
        inFlight: 1,
        recentCycles: [],
        lastRunOutcome: null,
        lastRunReason: null,
      },
    };
    // The threadId is also the id of the worker in tarn.team, and the page joins the two by it.
    // The status then decides the stage: ready_for_review puts the thread under review.
    work = {
      threadId: threadId(1),
      latestRunId: runId,
      title: "Knit a hat",
      itemStatus: "open",
      createdAt: "2026-01-01T09:00:00.000Z",
      status: "ready_for_review",
      branchName: null,
      previewUrl: null,
      summary: null,
      goalState: "achieved",
      budgetUsd: 10,
      criteria: [],
    };
    // The stage does not depend on this while the worker has a workstream, but a done thread reads
    // as accepted only when it is "resolved".
    reviewState = "open";
    const worker = { id: threadId(1), title: "Knit a hat", projectName: "Shop", ownerProjectId: projectId(1) };
    const nothing = { attention: null, activity: null, model: null, reasoningLevel: null, topicId: null };
    const topic = { id: runId, ...scope, projectName: "Shop", title: "Tarn", updatedAt: work.createdAt };
    const asked = { status: "backlog", nextStep: "", leadWorking: false, needsYou: false } as const;
    bridge = scriptedBridge({
      "app.bootstrap": () => ({ installationId: "me", viewerName: "Ada", platform: "darwin", appVersion: "1" }),
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "threads.list": () => [],
      "threads.get": () => listedThread(1),
      "projects.list": () => [
        { id: projectId(1), name: "Shop", slug: "shop", path: "/shop", kind: "git", remoteHost: null, isDefault: true },
      ],
      "tarn.context": () => ({
        project: { id: projectId(1), name: "Shop", kind: "project" },
        topicId: null,
        enabled: true,
        replyFailed: false,
        working: false,
        lastError: null,
      }),
      "tarn.team": () => ({
        truncated: false,
        workers: [{ ...worker, ...nothing, reviewState, boardState: "conversation" }],
      }),
      "tarn.overview": () => ({
        truncated: false,
        topics: [{ ...topic, work: { ...asked, requests: [], goal: null, workstreams: [work] } }],
      }),
      "tarn.autonomy.get": () => view,
      "tarn.autonomy.set": ({ settings }) => {
        // Keeps what was saved, so that a later tarn.autonomy.get answers with it and a test can
        // read it from view.
        view = { ...view, settings };
        return view;
      },
      "tarn.autonomy.command": stopped,
    });
    page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
    // The function runs inside the page and cannot see the variables here, so the project's id is
    // handed over as an argument.
    await page.evaluate((id) => {
      location.hash = `/tarn?project=${id}`;
    }, scope.projectId);
  });
  const button = (name: string) => page.getByRole("main").getByRole("button", { name, exact: true });

  test("a message outlives the window and a lost answer, and is posted once", async () => {
    const message = page.getByRole("textbox", { name: "Message to Tarn" });
    await message.focus();
    await page.keyboard.type("Sell hats");
    await page.reload();
    await expect.poll(async () => (await message.innerText()).trim()).toBe("Sell hats");
    // The request gets out and only its answer fails, so the page cannot know whether the message
    // was posted.
    bridge.answers["tarn.send"] = stopped;
    await message.press("Control+Enter");
    await page.getByRole("alert").filter({ hasText: "The local controller stopped." }).waitFor();
    // After this reload both the text and its requestId have to come from what the page has kept.
    await page.reload();
    bridge.answers["tarn.send"] = () => ({ topicId: runId, postId: runId });
    await message.press("Control+Enter");
    await expect.poll(async () => (await message.innerText()).trim()).toBe("");
    // Two attempts with one requestId: this is how the receiver can tell that the second is the
    // first one again.
    const [first, again] = bridge.requests("tarn.send");
    expect(again).toEqual(first);
    expect(first).toEqual({ ...scope, body: "Sell hats", requestId: expect.any(String) });
  });

  test.each([
    ["the whole device", "This device", undefined],
    ["a project", "Shop", projectId(1)],
  ])("the notification of what Tarn says about %s leads here, wherever the person was last", async (_, place, told) => {
    const context = bridge.answers["tarn.context"]!;
    // Only the scope under test owns the topic, and the other one answers null. The topic itself
    // names Shop in both rows, so its projectId cannot tell them apart.
    bridge.answers["tarn.context"] = async (asked) => ({
      ...(await context(asked)),
      topicId: asked.projectId === told ? runId : null,
    });
    const author = { userId: null, botSlug: "project_lead", name: "Tarn", avatarUrl: null, title: null };
    const topic = {
      id: runId,
      ...scope,
      projectName: "Shop",
      title: "Tarn",
      topicType: "question",
      state: "open",
    } as const;
    const at = work.createdAt;
    bridge.answers["forum.mentionables"] = () => ({ targets: [] });
    bridge.answers["forum.get"] = () => ({
      ...topic,
      pinned: false,
      author,
      sourceThreadId: null,
      lastPostAt: at,
      createdAt: at,
      posts: [],
      waitingOn: [],
    });
    const go = (to: string) =>
      page.evaluate((hash) => {
        location.hash = hash;
      }, to);
    const acts = (where: string) =>
      page.getByRole("combobox", { name: "Where Tarn acts" }).filter({ hasText: where }).waitFor();
    await acts("Shop");
    // The page opens in Shop, so the row for the device starts elsewhere already. The row for Shop
    // has to move to the device first, or it would pass without any change of place.
    if (told) {
      await go("/tarn?project=");
      await acts("This device");
    }
    await go(`/forum/${runId}#post-${runId}`);
    await acts(place);
  });

  test("what is written and pressed here stays with its project, wherever another window goes", async () => {
    const place = page.getByRole("combobox", { name: "Where Tarn acts" }).filter({ hasText: "Shop" });
    await place.waitFor();
    // A browser sends the storage event to the other windows and not to the one that wrote, so the
    // test dispatches it by hand to look like a change from elsewhere.
    await page.evaluate(() => {
      const key = "tarn-local:tarn-project";
      localStorage.setItem(key, "");
      dispatchEvent(new StorageEvent("storage", { key, newValue: "", storageArea: localStorage }));
    });
    await button("Pause").click();
    // The match checks the length as well: exactly one command, sent for Shop although the kept
    // choice is now empty.
    await expect.poll(() => bridge.requests("tarn.autonomy.command")).toMatchObject([scope]);
    expect(await place.isVisible()).toBe(true);
  });

  test("settings that fail to be saved stay as the person typed them, also across a reload", async () => {
    const tab = page.getByRole("tab", { name: "Autonomy" });
    const threads = page.getByRole("textbox", { name: "Threads at a time" });
    const reviews = page.getByRole("textbox", { name: "Allowance for reviews in dollars" });
    await tab.click();
    // Both fields are wrong at once, 2.5 because it is not whole and the blank because it is no
    // amount, and one alert has to name both.
    await threads.fill("2.5");
    await reviews.fill(" ");
    await reviews.press("Enter");
    const fault =
      "The allowance for reviews is an amount from $0 to $10,000. Threads at a time are a whole number from 1 to 16.";
    await page.getByRole("alert").filter({ hasText: fault }).waitFor();
    expect(bridge.requests("tarn.autonomy.set")).toEqual([]);

    // The answer that saves is set aside, because the same input is to be saved after the failure
    // and the reload.
    const set = bridge.answers["tarn.autonomy.set"]!;
    bridge.answers["tarn.autonomy.set"] = stopped;
    await threads.fill("3");
    // Zero is a valid allowance and must not be mistaken for an empty field.
    await reviews.fill("0");
    await button("Save").click();
    await page.getByRole("alert").filter({ hasText: "The local controller stopped." }).waitFor();
    await page.reload();
    await tab.click();
    expect([await threads.inputValue(), await reviews.inputValue()]).toEqual(["3", "0"]);
    bridge.answers["tarn.autonomy.set"] = set;
    // Another window has paused Tarn meanwhile, and told it something.
    view = { ...view, settings: { ...view.settings, state: "paused", direction: "Hats first" } };
    // The form still holds 3 and 0, while state and direction have changed elsewhere. The person's
    // edits have to go on top of the newest settings, or saving would resume Tarn and lose the
    // direction.
    await page.keyboard.press("Control+S");
    // The vanishing of the button is taken as the sign that the save is through.
    await button("Save").waitFor({ state: "detached" });
    const kept = { state: "paused", direction: "Hats first" };
    expect(view.settings).toMatchObject({ ...kept, maxInFlight: 3, dailySpendCapUsd: 0 });
  });

  test("a command that is tried again is the same request, until another one was given", async () => {
    const failed = page.getByRole("alert").filter({ hasText: "The local controller stopped." });
    // While the commands fail, the ids have to run A, A, B, C: the repeat keeps its id, Pause gets
    // its own, and a review asked for after it is a new request.
    for (const name of ["Review now", "Review now", "Pause", "Review now"]) {
      // Counted before the click, so that the poll waits for this very press. The alert alone may
      // still be the one from the press before.
      const sent = bridge.requests("tarn.autonomy.command").length;
      await button(name).click();
      await expect.poll(() => bridge.requests("tarn.autonomy.command").length).toBe(sent + 1);
      await failed.waitFor();
    }
    const [first, again, pause, last] = bridge.requests("tarn.autonomy.command").map(({ requestId }) => requestId);
    expect(again).toBe(first);
    expect(new Set([first, pause, last]).size).toBe(3);
    bridge.answers["tarn.autonomy.command"] = () => view;
    // The fifth press repeats the fourth with nothing else asked in between, so it has to carry
    // the same id when it succeeds.
    await button("Review now").click();
    await page.getByText("Review requested.").waitFor();
    expect(bridge.requests("tarn.autonomy.command").at(-1)).toEqual({
      ...scope,
      action: "run_now",
      requestId: last,
    });
  });

  test("unproven work can be dismissed, but not accepted", async () => {
    // A single criterion without proof leaves the contract unmet, and Resolve has to be locked for
    // it.
    const criterion = { text: "It is warm", status: "not_proven", evidence: null };
    const latestRun = { id: runId, status: "done", mode: null, finalMessage: "A hat.", error: null, prompt: "Knit" };
    bridge.answers["tarn.worker.read"] = () => ({
      latestRunId: runId,
      text: "",
      truncated: false,
      link: "",
      latestRun,
      contract: { state: "unmet", budgetUsd: null, criteria: [criterion] },
    });
    bridge.answers["tarn.worker.review"] = () => {
      // Only the workstream changes, and reviewState stays open. The thread moves to Done all the
      // same, because the stage comes from the workstream where there is one.
      work = { ...work, status: "dismissed" };
      return { threadId: threadId(1), state: "dismissed", latestRunId: runId };
    };
    await page.getByRole("tab", { name: "Threads" }).click();
    await button("Review").click();
    const dialog = page.getByRole("dialog", { name: "Knit a hat" });
    await dialog.getByText("It is warm").waitFor();
    expect(await dialog.getByRole("radio", { name: "Resolve" }).isDisabled()).toBe(true);
    // The spaces around the reason must be gone in the request. No radio is pressed either, so the
    // dialog has to choose the dismissal by itself.
    await dialog.getByRole("textbox", { name: "Reason" }).fill(" Too cold ");
    await page.keyboard.press("Enter");
    await dialog.waitFor({ state: "detached" });
    await page.getByRole("region", { name: "Done" }).getByRole("link", { name: "Knit a hat" }).waitFor();
    const review = { threadId: threadId(1), expectedLatestRunId: runId, action: "dismiss", reason: "Too cold" };
    expect(bridge.requests("tarn.worker.review")).toEqual([{ ...scope, ...review }]);
  });

  test("accepted work that is not merged yet is no more than accepted", async () => {
    bridge.answers["threads.get"] = () => listedThread(1, { delivered: [COMMITTED] });
    bridge.answers["tarn.worker.read"] = () => ({
      latestRunId: runId,
      text: "",
      truncated: false,
      link: "",
      latestRun: { id: runId, status: "done", mode: null, finalMessage: "A hat.", error: null, prompt: "Knit" },
      contract: null,
    });
    bridge.answers["tarn.worker.review"] = () => {
      // Both values have to change: "accepted" brings the thread to Done, and "resolved" makes it
      // read as accepted and has it checked for work still to be merged.
      work = { ...work, status: "accepted" };
      reviewState = "resolved";
      return { threadId: threadId(1), state: "resolved", latestRunId: runId };
    };
    await page.getByRole("tab", { name: "Threads" }).click();
    await button("Review").click();
    const dialog = page.getByRole("dialog", { name: "Knit a hat" });
    // The person has to learn this before accepting, since accepting does not merge anything.
    await dialog.getByText("This work is not in your project yet. Merge the changes into your folder").waitFor();
    await dialog.getByRole("textbox", { name: "Reason" }).fill("Warm");
    await page.keyboard.press("Enter");
    // The first half comes from the review and the second from the state of the thread, so both
    // have to have arrived.
    await page.getByRole("region", { name: "Done" }).getByText("Accepted · not merged").waitFor();
  });
});
