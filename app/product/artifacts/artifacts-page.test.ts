/*
 * Opens the built page in Chromium against a scripted bridge and takes the artifact list through
 * failure, emptiness and two entries. The test changes the bridge's answer between steps, then
 * makes the page ask again, first by the retry button and later by leaving the page and coming
 * back.
 */
import { expect, test } from "vitest";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";

/**
 * Pads the number to the last twelve digits, so that each id has the form of a UUID: 1 ends in
 * 000000000001.
 */
const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;

describeWith("Chromium", "the artifacts", () => {
  const app = builtPage("index.html");

  test("are listed with what they come from, and each leads to its viewer and its thread", async () => {
    const bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "threads.list": () => [],
      "projects.list": () => [],
      "artifacts.list": () => fail("rejected", "The disk is full."),
    });
    const page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
    await page.evaluate("location.hash = '/artifacts'");
    const retry = page.getByRole("button", { name: "Try again" });
    await retry.waitFor();

    bridge.answers["artifacts.list"] = () => [];
    await retry.click();
    await page.getByText("You have not created an artifact yet").waitFor();

    // Created at the moment of the test, so that the cell can be expected to say "just now".
    const published = { visibility: "private" as const, createdAt: new Date().toISOString(), revisedAt: null };
    const thread = { id: id(1), title: "Checkout" };
    bridge.answers["artifacts.list"] = () => [
      { id: id(2), slug: id(3), title: "Plan", fileCount: 20, thread, ...published },
      { id: id(4), slug: id(5), title: "Report", fileCount: 1, thread: { ...thread, title: null }, ...published },
    ];
    await page.getByRole("main").getByRole("link", { name: "New thread" }).click();
    await page.waitForURL("**#/new");
    await page.goBack();
    const cells = page.getByTestId("artifact");
    // The count is polled because the list arrives some time after the navigation.
    await expect.poll(() => cells.count()).toBe(2);
    expect(await cells.first().innerText()).toMatch(/^Plan\s+From Checkout\s+20 files · published just now$/);
    // `getAttribute` gives the address as written, where the `href` property would give it
    // resolved against the page.
    const links = await cells
      .first()
      .getByRole("link")
      .evaluateAll((all) => all.map((link) => link.getAttribute("href")));
    expect(links).toEqual([`/a/${id(3)}`, `#/thread/${id(1)}`]);
  });
});
