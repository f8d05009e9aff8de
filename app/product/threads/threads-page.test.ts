/*
 * Drives the built threads page in Chromium, with a scripted bridge that answers its requests. The
 * bridge reads the `threads` variable at the moment it is asked, so a test can fill it before it
 * opens the page through the location hash, or alter it later and send a directory change that has
 * the page read again. Both the variable and the bridge are made anew before each test, so answers
 * that a test adds don't reach the next one.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { LocalThreadSummary } from "#ipc/threads.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { listedRun, listedThread, projectId, threadId } from "#test/listed-threads.ts";
import { describeWith } from "#test/machine.ts";
import { type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";

describeWith("Chromium", "the threads page", () => {
  const app = builtPage("index.html");
  let page: Page;
  let bridge: ScriptedBridge;
  let threads: LocalThreadSummary[];

  beforeEach(async () => {
    threads = [
      listedThread(1, { title: "Export orders" }),
      listedThread(2, { title: "Fix the map", projectId: projectId(2), projectName: "Blog" }),
    ];
    bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "projects.list": () => [],
      "threads.list": () => threads,
      "threads.rename": ({ title }) => ({ title }),
    });
    page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
  });
  // The main region is also the element that scrolls: the test of the way back reads scrollTop
  // from it.
  const list = () => page.getByRole("main");
  const change = () => bridge.stream("directory").item({ at: 1, kind: "change" });

  test("a title that the person writes stays, also when its thread leaves the list meanwhile", async () => {
    await page.evaluate(() => (location.hash = "/threads"));
    const row = list().getByRole("listitem").filter({ hasText: "Export orders" });
    await row.hover();
    await row.getByRole("button", { name: "More" }).click();
    await page.getByRole("menuitem", { name: "Rename" }).click();
    const field = list().getByRole("textbox", { name: "Edit thread title" });
    // Keys go to whatever has the focus, so typing has to wait until the field has it.
    await expect.poll(() => field.evaluate((input) => input === document.activeElement)).toBe(true);
    await page.keyboard.type("Export ");
    threads = [];
    change();
    // The old count has to be gone before the typing goes on. Otherwise the second half could be
    // written while the row is still listed, and the test would show nothing.
    await list().getByText("2 in the last 2 weeks").waitFor({ state: "detached" });
    await page.keyboard.type("invoices");
    await page.keyboard.press("Enter");
    await list().getByText("No threads in the last 2 weeks.").waitFor();
    // One request with both halves shows that the field outlived its row, and that the first key
    // replaced the old title.
    expect(bridge.requests("threads.rename")).toEqual([{ threadId: threadId(1), title: "Export invoices" }]);
  });

  test("what can be done with chosen threads stays in view, and a row's actions cover no text", async () => {
    // A full first page of 25 puts the last row far below the top, where a bar that scrolled along
    // with the list would be out of sight.
    threads = Array.from({ length: 25 }, (_, index) => listedThread(index + 1, { projectName: "Shop" }));
    await page.evaluate(() => (location.hash = "/threads"));
    const row = list().getByRole("listitem").last();
    await row.getByRole("checkbox").press("Space");
    const chosen = list().getByText("1 selected");
    await chosen.waitFor();
    await row.getByRole("button", { name: "More" }).focus();
    // The box is measured from the top of the window, so a y of 0 or less would mean that the bar
    // had scrolled away upwards.
    await expect.poll(async () => (await chosen.boundingBox())!.y).toBeGreaterThan(0);
    expect(await row.getByText("Shop").isVisible()).toBe(false);
    await page.keyboard.press("Enter");
    // The focus is in the menu now and no longer on the row's button, yet the actions must go on
    // hiding the project's name.
    await page.locator("[role=menu]:focus-within").waitFor();
    expect(await row.getByText("Shop").isVisible()).toBe(false);
  });

  test("a search also finds what was said in other threads, however old, and leads there", async () => {
    // Far older than the usual two weeks, so thread 3 can be found only if the search widens the
    // range.
    const old = "2020-01-01T00:00:00.000Z";
    threads = [
      listedThread(1, { title: "Customs forms" }),
      listedThread(2, { title: "Fix the map", updatedAt: old }),
      listedThread(3, { title: "Ship it", updatedAt: old }),
    ];
    const passage = [
      { text: "Ghent has ", isFound: false },
      { text: "customs", isFound: true },
    ];
    // Thread 1 is found by its title and by a passage, thread 3 by a passage alone. The two links
    // expected below show that thread 1 is not listed twice and that thread 2, which matches
    // neither way, is left out.
    bridge.answers["threads.findPassages"] = () =>
      [1, 3].map((number) => ({ threadId: threadId(number), runId: threadId(9), isPrompt: false, passage }));
    await page.evaluate(() => (location.hash = "/threads"));
    await list().getByRole("searchbox", { name: "Search threads" }).fill("customs");
    await list().getByText("Ghent has customs").waitFor();
    await expect.poll(() => list().getByRole("link").allTextContents()).toEqual(["Customs forms", "Ship it"]);
    expect(bridge.requests("threads.findPassages").at(-1)).toEqual({ search: "customs", showArchived: false });
    const link = list().getByRole("link", { name: "Ship it" });
    // The link carries the search text on as `find`, and its fragment names the run in which the
    // passage stands.
    expect(await link.getAttribute("href")).toBe(`#/thread/${threadId(3)}?find=customs#response-${threadId(9)}`);
  });

  test("the way back from a thread leads to where the person was in the list", async () => {
    threads = Array.from({ length: 60 }, (_, index) => listedThread(index + 1));
    await page.evaluate(() => (location.hash = "/threads"));
    // Thread 45 is on the second page. On the way back 25 threads are listed at first and 50 were
    // listed before, so one more page must be loaded before the old offset can be reached.
    await list().getByRole("button", { name: "Show more" }).click();
    await list().getByText("50+ in the last 2 weeks").waitFor();
    const thread = list().getByRole("link", { name: "Thread 45", exact: true });
    await thread.scrollIntoViewIfNeeded();
    const top = await list().evaluate((scroller) => scroller.scrollTop);
    await thread.click();
    // Going back makes sense only once the list has really been left.
    await thread.waitFor({ state: "detached" });
    await page.goBack();
    await expect.poll(() => list().evaluate((scroller) => scroller.scrollTop)).toBe(top);
    // An offset of 0 would also match a list that was merely opened at its top, so the test makes
    // sure that it had been scrolled.
    expect([top > 0, await thread.isVisible()]).toEqual([true, true]);
  });

  test("a column that is archived as a whole says so until its last thread is gone", async () => {
    // Holds back the answer for thread 2, so that the archiving stays half done for as long as the
    // test needs.
    const last = Promise.withResolvers<null>();
    bridge.answers["threads.get"] = ({ threadId: id }) => threads.find((thread) => thread.id === id)!;
    bridge.answers["threads.setArchived"] = ({ threadId: id }) => (id === threadId(2) ? last.promise : null);
    await page.evaluate(() => (location.hash = "/threads?view=kanban"));
    await list().getByRole("button", { name: "Archive this column" }).click();
    const archiving = list().getByRole("heading").getByRole("button", { name: "Archiving…" });
    await archiving.waitFor();
    await expect.poll(() => bridge.requests("threads.setArchived").length).toBe(2);
    // Both requests are out and only thread 2 is unanswered. isVisible() looks at once and does
    // not wait, so the button must still say so at this moment.
    expect(await archiving.isVisible()).toBe(true);
    last.resolve(null);
    await page.getByText("2 threads archived").waitFor();
    await archiving.waitFor({ state: "detached" });
  });

  test("the board tells what a run is doing, and offers to choose only where there are threads", async () => {
    threads[0]!.latestRun = listedRun("running");
    await page.evaluate(() => {
      // Stored before the hash opens the board, which is to be cut into lanes by project.
      localStorage.setItem("tarn-local:board-lanes", "project");
      location.hash = "/threads?view=kanban";
    });
    const card = list().getByRole("listitem").filter({ hasText: "Export orders" });
    await card.waitFor();
    bridge.stream("directory").item({ at: 1, kind: "activity", threadId: threadId(1), label: "Running tests" });
    await card.getByText("Running tests").waitFor();
    threads.push(listedThread(3));
    change();
    await list().getByText("Thread 3").waitFor();
    // The label came by the stream and is not in what "threads.list" answers. That it is still
    // there once thread 3 has appeared shows that a new reading keeps it.
    expect(await card.textContent()).toContain("Running tests");

    await card.hover();
    await card.getByRole("checkbox").click();
    await list().getByText("1 selected").waitFor();
    // Two lanes of two columns, one of them empty.
    expect(
      await list()
        .getByRole("checkbox", { name: /^Select all in/ })
        .count(),
    ).toBe(3);
  });
});
