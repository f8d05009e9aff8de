/*
 * Checks in Chromium when a terminal takes the keyboard focus, with the built page talking to a
 * scripted bridge. The terminal is first opened by its button and must have the focus; after a
 * reload the thread is shown again, and there the message field must have it. The bridge refuses
 * to open a shell, and the text of that refusal on the terminal's screen tells that it was drawn.
 */
import { expect, test } from "vitest";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { conversationOf, conversationRun } from "#test/conversation-snapshot.ts";
import { describeWith } from "#test/machine.ts";
import { providerStatus } from "#test/provider-records.ts";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";

const THREAD = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";

describeWith("Chromium", "a terminal beside the talk", () => {
  const app = builtPage("index.html");

  test("takes the keys from whoever asks for it, and from nobody who comes to its thread", async () => {
    const bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "provider.status": () => providerStatus({}),
      "runtime.status": () => ({ state: "ready", message: "" }),
      "threads.list": () => [],
      "projects.list": () => [],
      "environment.summary": () => ({ apps: [], workspaceContainer: "running", runtime: "full", asleep: false }),
      "conversation.load": () => ({
        ok: true,
        snapshot: conversationOf({ id: THREAD }, [conversationRun({ id: THREAD })]),
      }),
      "terminal.open": () => fail("failed", "Docker is not running."),
    });
    const page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
    const show = (place: string) =>
      page.evaluate((hash) => {
        // A new hash loads no new page, so only the reload below starts the application afresh.
        location.hash = hash;
      }, place);
    const screen = page.locator(".xterm-rows");
    const focused = () => page.evaluate(() => document.activeElement?.getAttribute("aria-label"));
    // The focus is read only after this, so that a terminal that takes it while it comes up is
    // noticed.
    const drawn = () => expect.poll(() => screen.textContent()).toContain("Docker is not running.");
    await show(`/thread/${THREAD}`);
    await page.getByRole("button", { name: "Terminal", exact: true }).click();
    await drawn();
    expect(await focused()).toBe("Terminal input");

    // The reload keeps the hash: leaving first makes the page start elsewhere and come to the
    // thread by a move within it.
    await show("/todos");
    await screen.waitFor({ state: "hidden" });
    await page.reload();
    await page.getByRole("link", { name: "New thread" }).waitFor();
    await show(`/thread/${THREAD}`);
    await drawn();
    // No button was clicked since the reload, yet the terminal was drawn again.
    expect(await focused()).toBe("Message");
  });
});
