/*
 * Tries the sidebar's thread list in the built page in Chromium, with a scripted bridge in place
 * of the controller. The answers read `threads` and `projects` when they are called, and archiving
 * or renaming changes those same objects, so a later list shows the result. Tests alter this data,
 * then tell the page by a change on the directory stream or by a reload. What the person would see
 * is polled for through roles and texts.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { LocalThreadSummary } from "#ipc/threads.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { listedRun, listedThread, projectId } from "#test/listed-threads.ts";
import { describeWith } from "#test/machine.ts";
import { fail, type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";

describeWith("Chromium", "the threads in the sidebar", () => {
  const app = builtPage("index.html");
  let page: Page;
  let bridge: ScriptedBridge;
  let threads: LocalThreadSummary[];
  let projects: string[];

  beforeEach(async () => {
    projects = ["shop", "ledger"];
    // The first and third thread belong to shop, the second to ledger; the filter tests rest on
    // that.
    threads = ["Export orders", "Fix the sitemap", "Upgrade Node"].map((title, index) =>
      listedThread(index + 1, { title, projectId: projectId(1 + (index % 2)) }),
    );
    const stored = (id: string) => threads.find((thread) => thread.id === id)!;
    // Where an answer is joined by `&&`, the stored thread is changed first and the part after it
    // is what the page receives.
    bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "projects.list": () =>
        projects.map((name, index) => ({
          id: projectId(index + 1),
          name,
          slug: name,
          path: `/code/${name}`,
          kind: "git",
          remoteHost: null,
          isDefault: index === 0,
        })),
      "threads.list": () => threads,
      "threads.get": ({ threadId }) => stored(threadId),
      "threads.setArchived": ({ threadId, value }) =>
        Object.assign(stored(threadId), { archivedAt: value ? new Date().toISOString() : null }) && null,
      "threads.rename": ({ threadId, title }) => Object.assign(stored(threadId), { title }) && { title },
    });
    page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
  });

  const rows = () => page.getByRole("navigation", { name: "Recent threads" }).getByRole("link");
  const row = (title: string) => rows().filter({ hasText: title });
  // A row's text holds more than its title, so all from "now" on is cut off. A title with "now" in
  // it would be cut as well.
  const lists = (...titles: string[]) =>
    expect
      .poll(async () => (await rows().allTextContents()).map((text) => text.replace(/\s*now.*/s, "").trim()))
      .toEqual(titles);
  const focused = () => page.evaluate(() => document.activeElement?.textContent?.trim());
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key, { delay: 20 });
  };
  async function choose(title: string, entry: string) {
    await row(title).click({ button: "right" });
    await page.getByRole("menuitem", { name: entry }).click();
  }

  test("the keyboard reaches every row and its menu, and a new title is written in its place", async () => {
    await lists("Export orders", "Fix the sitemap", "Upgrade Node");
    await page.getByRole("searchbox", { name: "Search threads" }).focus();
    // End leads to the third row, where ArrowDown stays, and ArrowUp goes back to the second.
    await press("Tab", "Tab", "ArrowDown", "End", "ArrowDown", "ArrowUp");
    await expect.poll(focused).toContain("Fix the sitemap");
    // Tab leaves the row for its menu button, as the arrows are what moves between rows.
    await press("Tab", "Enter");
    await page.locator("[role=menu]:focus-within").waitFor();
    // A letter moves to the entry that begins with it.
    await press("r");
    await expect.poll(focused).toBe("Rename");
    await press("Enter");
    const field = page.getByRole("textbox", { name: "Edit thread title" });
    // "Fix the sitemap" has 15 characters. The selection reaches its end, so typing replaces the
    // old title.
    await expect.poll(() => field.evaluate((input: HTMLInputElement) => input.selectionEnd)).toBe(15);
    await page.keyboard.type("Mend ");
    // Meanwhile the thread would move to another group.
    threads[1]!.latestRun = listedRun("running", { pendingAsk: "question" });
    const loads = bridge.requests("threads.list").length;
    bridge.stream("directory").item({ at: 1, kind: "change" });
    // Writing goes on only after the list was asked for again, so the reload falls in the middle
    // of the edit. The field must keep its text and focus.
    await expect.poll(() => bridge.requests("threads.list").length).toBeGreaterThan(loads);
    await page.keyboard.type("the map");
    await press("Enter");
    // The running thread with its question now stands first, but the row moved only without harm
    // to the title.
    await lists("Mend the map", "Export orders", "Upgrade Node");
    await expect.poll(focused).toContain("Mend the map");

    await choose("Mend the map", "Rename");
    await expect.poll(() => field.evaluate((input) => input === document.activeElement)).toBe(true);
    await page.keyboard.type("Nothing");
    await press("Escape");
    await lists("Mend the map", "Export orders", "Upgrade Node");
    // Escape sends nothing, so the one rename is the earlier one.
    expect(bridge.requests("threads.rename")).toHaveLength(1);
  });

  test("archived threads come back with the undo keys, the last one first", async () => {
    await choose("Upgrade Node", "Archive");
    await lists("Export orders", "Fix the sitemap");
    // The archived row was the last, at index 2. Two rows remain, so the focus goes to the new
    // last one.
    await expect.poll(focused).toContain("Fix the sitemap");
    await page.getByText("Thread archived").waitFor();
    await choose("Export orders", "Archive");
    await lists("Fix the sitemap");
    await expect.poll(() => page.getByText("Thread archived").count()).toBe(2);
    // Takes back the latest archiving only: Export orders returns, and the notice for Upgrade Node
    // stays.
    await press("Control+z");
    await lists("Export orders", "Fix the sitemap");
    await expect.poll(() => page.getByText("Thread archived").count()).toBe(1);
    await press("Control+z");
    await lists("Export orders", "Fix the sitemap", "Upgrade Node");
    await page.getByText("Thread archived").waitFor({ state: "detached" });
  });

  test("the undo keys bring a thread back from an empty field, and elsewhere take back what was written", async () => {
    const prompt = page.getByRole("textbox", { name: "Prompt" });
    await choose("Upgrade Node", "Archive");
    await page.getByText("Thread archived").waitFor();
    await prompt.focus();
    // The prompt is empty and has nothing to undo, so the keys reach the archived thread.
    await press("Control+z");
    await lists("Export orders", "Fix the sitemap", "Upgrade Node");
    await page.getByText("Thread archived").waitFor({ state: "detached" });

    await choose("Upgrade Node", "Archive");
    await page.getByText("Thread archived").waitFor();
    await prompt.focus();
    await press("a", "Control+z");
    await expect.poll(() => prompt.textContent()).toBe("");
    // The field is empty again, but it was written in, and this press must not bring Upgrade Node
    // back. Archiving another thread next makes that visible: just one row may remain.
    await press("Control+z");
    await choose("Export orders", "Archive");
    await lists("Fix the sitemap");
  });

  test("archiving asks before it stops a run", async () => {
    Object.assign(threads[0]!, { latestRun: listedRun("running"), liveRunCount: 2 });
    await choose("Export orders", "Archive");
    const dialog = page.getByRole("alertdialog", { name: "Archive this thread?" });
    await dialog.getByText("This thread has 2 active runs still in progress.").waitFor();
    // The question alone must not have archived anything yet.
    expect(threads[0]?.archivedAt).toBeNull();
    await dialog.getByRole("button", { name: "Archive thread" }).click();
    await lists("Fix the sitemap", "Upgrade Node");
    await dialog.waitFor({ state: "detached" });
    // An archiving that was confirmed in the dialog offers no way back.
    expect(await page.getByRole("button", { name: "Undo" }).count()).toBe(0);
  });

  test("a search and a project narrow the list, and can be dropped again", async () => {
    await page.getByRole("button", { name: "Filter by project" }).click();
    await expect.poll(focused).toBe("All projects");
    // By label ledger would come first. Shop does because the newest thread is its own, so one
    // ArrowDown from "All projects" reaches it.
    await press("ArrowDown", "Enter");
    await lists("Export orders", "Upgrade Node");
    const field = page.getByRole("searchbox", { name: "Search threads" });
    await field.fill("nothing like it");
    await page.getByText("No threads match.").waitFor();
    // Drops the search and the project together, or Fix the sitemap would still be missing.
    await page.getByRole("button", { name: "Clear filters" }).click();
    await lists("Export orders", "Fix the sitemap", "Upgrade Node");
    await field.fill("map");
    await lists("Fix the sitemap");
    await press("Escape");
    await lists("Export orders", "Fix the sitemap", "Upgrade Node");
  });

  test("among many projects the person can search", async () => {
    // With this many projects the filter is a field with options instead of a plain menu. The
    // reload is needed for the page to read the new projects.
    projects = ["shop", "ledger", "blog", "mailer", "images", "search", "docs", "infra"];
    await page.reload();
    await page.getByRole("button", { name: "Filter by project" }).click();
    const field = page.getByRole("combobox", { name: "Find a project" });
    await field.fill("ING");
    await page.getByText("No projects match.").waitFor();
    // Neither case nor surrounding spaces count in the search.
    await field.fill(" LEDG ");
    await expect.poll(() => page.getByRole("option").allTextContents()).toEqual(["ledger"]);
    await press("Enter");
    await lists("Fix the sitemap");
    await page.getByRole("button", { name: "Filter by project: ledger" }).click();
    await page.getByRole("option", { name: "All projects" }).click();
    await lists("Export orders", "Fix the sitemap", "Upgrade Node");
  });

  test("a list that could not be loaded says so, and comes back with the controller", async () => {
    // Kept so that the same answers can be put back when the controller returns.
    const { "threads.list": threadsList, "app.controller.status": status } = bridge.answers;
    bridge.answers["threads.list"] = () => fail("failed", "The local controller stopped.");
    bridge.answers["app.controller.status"] = () => ({
      state: "disconnected",
      generation: 1,
      attempt: 1,
      canRetry: false,
    });
    bridge.stream("directory").item({ at: 1, kind: "change" });
    await page.getByRole("alert").getByText("The local controller stopped.").waitFor();
    await page.getByText("Tarnwick is disconnected").waitFor();
    bridge.answers["threads.list"] = threadsList!;
    bridge.answers["app.controller.status"] = status!;
    // No change is told after the answers are back; the list must recover with the connection by
    // itself.
    await row("Export orders").waitFor();
    await lists("Export orders", "Fix the sitemap", "Upgrade Node");

    threads = [];
    bridge.stream("directory").item({ at: 1, kind: "change" });
    await page.getByText("No threads yet.").waitFor();
    // Without threads there is nothing to search, so the field goes too.
    await expect.poll(() => page.getByRole("searchbox").count()).toBe(0);
  });

  test("lists the newest of 10,000 threads, and goes on from there", async () => {
    threads = Array.from({ length: 10_000 }, (_, index) => listedThread(index));
    await page.reload();
    await row("Thread 24").waitFor();
    // The first page has threads 0 to 24, and the button adds 100 more, up to 124.
    expect(await rows().count()).toBe(25);
    const older = page.getByRole("button", { name: "Show older threads" });
    await older.click();
    await row("Thread 124").waitFor();
    expect(await rows().count()).toBe(125);

    // Leaves five threads beyond the 125 shown. The next page ends at Thread 129, and with nothing
    // older the button must go.
    threads = threads.slice(0, 130);
    await older.click();
    await row("Thread 129").waitFor();
    await older.waitFor({ state: "detached" });
  });
});
