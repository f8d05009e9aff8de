/*
 * Drives the built page in a real browser and checks what a person would see and do: sidebar,
 * palette, disconnected banner, update offer and waiting runs. The page talks to a scripted bridge
 * instead of a controller: what it asks through `tarnLocal.invoke` is answered by the functions in
 * `bridge.answers`. Before each test a page is opened with a new bridge; a test then swaps answers
 * and, where needed, fires a window event as a cue for the page to ask again. Since the page
 * reacts in its own time, most checks wait or poll.
 */
import type { Page } from "playwright-core";
import { beforeEach, describe, expect, test } from "vitest";
import type { ControllerStatus } from "#ipc/controller-status.ts";
import type { OperationName } from "#ipc/operations.ts";
import { builtPage, type OpenOptions } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";

describeWith("Chromium", "the window", () => {
  const app = builtPage("index.html");
  let page: Page;
  let bridge: ScriptedBridge;

  // `prepare` stands after the spread, so one handed in through the options would be overridden.
  const open = (options: OpenOptions = {}) =>
    app.open({
      ...options,
      async prepare(page) {
        // A new bridge for each opening: answers that one test replaces do not reach the next.
        bridge = scriptedBridge({
          "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
          "runQueue.status": () => ({ active: [], waiting: [] }),
        });
        // Puts `invoke` on the page's window, but runs it here in the test process.
        // `bridge.answers` can therefore be changed while the page is open, and the next request
        // gets the new answer.
        await page.exposeFunction("invoke", (operation: OperationName, request: never) =>
          bridge.invoke(operation, request),
        );
        // Runs in the browser before the page's own scripts, and again after a reload, so
        // `tarnLocal` is there whenever the page first looks for it. It can use nothing from the
        // test's scope, which is why it takes `invoke` from the window.
        await page.addInitScript(() => {
          const { invoke } = window as unknown as { invoke: unknown };
          const openStream = async (_spec: unknown, { onItem }: { onItem(item: unknown): void }) => {
            // Lets a test play the stream: a `thread-change` event on the window reaches the page
            // as one change item.
            window.addEventListener("thread-change", () => onItem({ at: 0, kind: "change" }));
            return { close() {} };
          };
          Object.assign(window, { tarnLocal: { invoke, openStream } });
        });
      },
    });
  beforeEach(async () => {
    page = await open();
    await page.getByRole("link", { name: "New thread" }).waitFor();
  });

  const sidebar = () => page.getByRole("complementary", { name: "Sidebar" });
  // Rounded, because a layout may give fractions of a pixel; a sidebar without a box counts as 0.
  const width = async () => Math.round((await sidebar().boundingBox())?.width ?? 0);
  const becomes = (px: number) => expect.poll(width).toBe(px);
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute("aria-label") ?? "");

  describe("the sidebar", () => {
    // Takes the sidebar by its right edge, 300 pixels below its top, and moves by `distance`; a
    // negative one would make it narrower. `release` can be replaced to end the drag in another
    // way than by letting go of the button. Wait for the width to settle first, since the edge is
    // measured only once.
    async function drag(distance: number, release = () => page.mouse.up()) {
      const { x, y } = (await sidebar().boundingBox())!;
      const edge = x + (await width());
      await page.mouse.move(edge, y + 300);
      await page.mouse.down();
      await page.mouse.move(edge + distance, y + 300, { steps: 2 });
      await release();
    }

    // 264 + 60 gives 324. A further 900 would give 1224, but the width stops at 440, and that
    // limited width is what the reload brings back.
    test("is as wide as the person drags it, also after a restart", async () => {
      await becomes(264);
      await drag(60);
      await becomes(324);
      await drag(900);
      await becomes(440);
      await page.reload();
      await becomes(440);
      expect(await page.evaluate(() => document.body.style.cssText)).toBe("");
    });

    // Up to 2 pixels count as a click, which takes 264 to 48 and back again. With 3 pixels it is a
    // drag, so the width becomes 264 + 3 = 267.
    test("collapses by a click on its edge, though the hand moves a little, but not by a drag", async () => {
      await drag(2);
      await becomes(48);
      await drag(2);
      await becomes(264);
      await drag(3);
      await becomes(267);
    });

    // The button is never let go here. The blur alone has to end the drag at 264 + 40 = 304;
    // otherwise the move to 600 would still pull the edge along.
    test("keeps the width that it has when the window loses the focus in a drag", async () => {
      await drag(40, async () => {
        await page.evaluate(() => window.dispatchEvent(new Event("blur")));
        await page.mouse.move(600, 300);
      });
      await becomes(304);
    });

    test("goes and comes with its key, and stays as it was left", async () => {
      await page.keyboard.press("Control+b");
      await becomes(48);
      // Neither another key nor one that the text field has a use for.
      await page.keyboard.press("Control+Shift+B");
      await page.keyboard.press("Control+k");
      await page.getByRole("combobox").press("Control+b");
      await page.keyboard.press("Escape");
      await page.reload();
      await becomes(48);
      // The full width is kept apart from the collapsed state, so expanding after the reload gives
      // 264 again.
      await page.getByRole("button", { name: "Expand sidebar" }).click();
      await becomes(264);
    });

    test("is a sheet on a narrow screen, which takes the focus and gives it back", async () => {
      // An inert element is not found by its role, hence the selector, and it need not be visible,
      // hence "attached".
      const isShut = () => page.locator("aside[inert]").waitFor({ state: "attached" });
      await page.setViewportSize({ width: 760, height: 700 });
      const toggle = page.getByRole("button", { name: "Expand sidebar" });
      await isShut();
      await toggle.click();
      await expect.poll(focused).toBe("Sidebar");
      await page.keyboard.press("Tab");
      await expect.poll(() => page.locator(":focus").textContent()).toContain("Tarn");
      await page.keyboard.press("Escape");
      await isShut();
      await expect.poll(focused).toBe("Expand sidebar");

      await toggle.click();
      await page.getByRole("button", { name: "Close sidebar" }).click({ position: { x: 600, y: 300 } });
      await isShut();
      await toggle.click();
      // Widening the window takes the open sheet away, and narrowing it again must not bring it
      // back open.
      await page.setViewportSize({ width: 1_000, height: 700 });
      await page.getByRole("button", { name: "Close sidebar" }).waitFor({ state: "detached" });
      await page.setViewportSize({ width: 760, height: 700 });
      await isShut();
    });
  });

  test("the palette opens and closes with its keys, and leads to the pages that there are", async () => {
    // Only the part after the hash changes, so the page routes anew without being loaded again.
    await page.goto(`${page.url().split("#")[0]}#/nowhere`);
    await page.getByRole("heading", { name: "Page not found" }).waitFor();
    expect(await page.title()).toBe("Page not found");

    const field = page.getByRole("combobox", { name: "Search threads, pages and actions" });
    await page.keyboard.press("Control+k");
    await field.waitFor();
    await page.keyboard.press("Control+k");
    await field.waitFor({ state: "detached" });
    // The palette has just been closed, so it is Control+a followed by s that opens it once more;
    // `fill` waits for the field.
    await page.keyboard.press("Control+a");
    await page.keyboard.press("s");
    await field.fill("new thr");
    await page.getByRole("option", { name: "New thread" }).waitFor();
    await page.keyboard.press("Enter");
    await expect.poll(() => page.url()).toContain("#/new");
    expect(await page.title()).toBe("Tarnwick");
  });

  test("nothing of a closed palette stays in memory", async () => {
    const devtools = await page.context().newCDPSession(page);
    await devtools.send("Performance.enable");
    const elements = async () => {
      // Without a collection first, nodes that nothing holds any longer would still be counted.
      await devtools.send("HeapProfiler.collectGarbage");
      const { metrics } = await devtools.send("Performance.getMetrics");
      return metrics.find(({ name }) => name === "Nodes")!.value;
    };
    const field = page.getByRole("combobox", { name: "Search threads, pages and actions" });
    const lookIn = async () => {
      await page.keyboard.press("Control+k");
      await field.waitFor();
      await page.keyboard.press("Escape");
      await field.waitFor({ state: "detached" });
    };
    // What is made once, at the first openings, must not count as a leak, so the measure starts
    // after two rounds.
    for (let time = 0; time < 2; time++) await lookIn();
    const before = await elements();
    for (let time = 0; time < 5; time++) await lookIn();
    // Five more openings may add fewer than 100 nodes together. Polling collects garbage again
    // each time, so late releases are allowed for.
    await expect.poll(elements).toBeLessThan(before + 100);
  });

  test("a controller that cannot open its data says what the person has to do", async () => {
    const problem = "The disk is full. Free some space, then try again.";
    let status: ControllerStatus = { state: "disconnected", generation: 1, attempt: 3, canRetry: true, problem };
    bridge.answers["app.controller.status"] = () => status;
    bridge.answers["app.controller.retry"] = () => {
      // Changes the shared variable as well as the answer, so that a later status request agrees
      // with the retry.
      status = { state: "connected", generation: 2, attempt: 0, canRetry: false };
      return status;
    };
    const banner = page.getByRole("status").filter({ hasText: "Tarnwick is disconnected" });
    await banner.getByText(problem).waitFor();
    await banner.getByRole("button", { name: "Retry" }).click();
    await banner.waitFor({ state: "detached" });
  });

  test("an update that is ready can be installed, and stays on offer when the restart fails", async () => {
    // Held open by the test, so that "Restarting…" stays long enough to be seen.
    const restart = Promise.withResolvers<{ restarting: boolean }>();
    bridge.answers["app.update.status"] = () => ({ ready: true, version: "1.2.0" });
    bridge.answers["app.update.restart"] = () => restart.promise;
    await page.evaluate(() => window.dispatchEvent(new Event("focus")));
    await page.getByRole("button", { name: "Update to v1.2.0" }).click();
    await page.getByRole("button", { name: "Restarting…" }).waitFor();

    // Set before the restart is answered, so that a status read after the failure finds no
    // version. The button then says "Restart to update" instead of naming 1.2.0.
    bridge.answers["app.update.status"] = () => ({ ready: true, version: null });
    restart.resolve({ restarting: false });
    await page.getByRole("button", { name: "Restart to update" }).waitFor();
    delete bridge.answers["app.update.status"];
    await page.evaluate(() => window.dispatchEvent(new Event("focus")));
    await page.getByRole("button", { name: "Restart to update" }).waitFor({ state: "detached" });
  });

  test("waiting runs are told and can be cancelled one by one", async () => {
    const run = (n: number) => {
      // `n` must be a single digit for the id to keep the length of a UUID.
      const id = `00000000-0000-4000-8000-00000000000${n}`;
      return { id, threadId: id, label: "Run", title: `Thread ${n}` };
    };
    let waiting = [run(2), run(3)];
    bridge.answers["runs.cancel"] = ({ runId }) => {
      // The status answer below reads this same variable, so a cancelled run is missing from the
      // next one.
      waiting = waiting.filter(({ id }) => id !== runId);
      return { ok: true };
    };
    bridge.answers["runQueue.status"] = () => ({ active: [run(1)], waiting });
    await page.evaluate(() => window.dispatchEvent(new Event("thread-change")));

    const notice = page.getByRole("button", { name: "Show waiting runs" });
    await notice.click();
    expect(await notice.textContent()).toContain("2 waiting · 1 active");
    // The leading 1 and 2 are places in the queue, not the numbers of the threads. The `s` flag
    // lets the dots run across line breaks.
    await expect
      .poll(() => page.getByRole("listitem").allTextContents())
      .toEqual([expect.stringMatching(/1.*Thread 2.*Run/s), expect.stringMatching(/2.*Thread 3.*Run/s)]);
    await page.getByRole("button", { name: "Cancel waiting run in Thread 2" }).click();
    await expect.poll(() => notice.textContent()).toContain("1 waiting · 1 active");
    await page.getByRole("button", { name: "Cancel waiting run in Thread 3" }).click();
    // The notice goes when nothing waits, even though run 1 is still active.
    await notice.waitFor({ state: "detached" });
  });
});
