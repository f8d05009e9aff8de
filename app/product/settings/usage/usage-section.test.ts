/*
 * Checks in Chromium how budgets show in the window, both in a thread that one holds back and in
 * the settings where they are set. Each test scripts its own bridge, opens the built page and
 * moves to a place by the hash of the address. The usage figures are all zero, so nothing but the
 * budgets differs between the answers.
 */
import { expect, test } from "vitest";
import { budgetRefusal } from "#shared/product/api-budget.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { conversationOf, conversationRun } from "#test/conversation-snapshot.ts";
import { describeWith } from "#test/machine.ts";
import { providerStatus } from "#test/provider-records.ts";
import { scriptedBridge } from "#test/scripted-bridge.ts";

describeWith("Chromium", "the budgets", () => {
  const app = builtPage("index.html");
  const calls = { unknownApiCosts: 0, subscriptionCalls: 0, localCalls: 0, unknownProvenance: 0 };
  const none = { apiUsd: 0, inputTokens: 0, outputTokens: 0, ...calls };
  const instant = { asOf: new Date().toISOString(), timezone: "UTC" } as const;
  // An overview without any use. It has no `budgets`, which each test adds to its answer.
  const nothing = { ...instant, totals: none, today: none, month: none, providers: [], projects: [] };

  test("a thread whose work a budget holds back says which, and leads there", async () => {
    const threadId = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
    // The text is made by the shared function and not written out here, so the page has to
    // recognise a refusal as the program words it. On screen the reason starts with a capital and
    // stands as its own sentence.
    const errorMessage = budgetRefusal("the daily API budget of $20.00 has been reached", "to continue");
    const bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "provider.status": () => providerStatus({}),
      "runtime.status": () => ({ state: "ready", message: "" }),
      "threads.list": () => [],
      "projects.list": () => [],
      "conversation.load": () => ({
        ok: true,
        snapshot: conversationOf({ id: threadId }, [conversationRun({ id: threadId, status: "error", errorMessage })]),
      }),
      "wakeups.list": () => ({ wakeups: [] }),
      "runs.workerControls": () => [],
      "usage.overview": () => ({ ...nothing, budgets: { dailyUsd: 20, monthlyUsd: null } }),
    });
    const page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
    // The function runs in the window, so the id has to be handed over as an argument.
    await page.evaluate((thread) => {
      location.hash = `/thread/${thread}`;
    }, threadId);
    const failure = page.getByTestId("terminal-error");
    await failure.getByText("The daily API budget of $20.00 has been reached.").waitFor();
    await failure.getByRole("link", { name: "Usage & budgets" }).click();
    // The field is filled after the overview has arrived, hence the polling. The 20 comes from
    // `dailyUsd`.
    await expect.poll(() => page.getByLabel("Dollars a day").inputValue()).toBe("20");
  });

  test("a limit that another window has set stays when one beside it is saved", async () => {
    // The saved budgets, which the overview reads and saving replaces as a whole. A request that
    // lacked the current daily limit would therefore lose it.
    let budgets: { dailyUsd: number | null; monthlyUsd: number | null } = { dailyUsd: null, monthlyUsd: null };
    const bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "threads.list": () => [],
      "usage.overview": () => ({ ...nothing, budgets }),
      "usage.budgets.set": (set) => {
        budgets = set;
        return set;
      },
    });
    const page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
    await page.evaluate(() => {
      location.hash = "/settings/usage";
    });
    await page.getByLabel("Dollars a month").fill("50");
    // Plays the other window: the daily limit changes after this page has loaded and while the
    // monthly one is still unsaved.
    budgets = { dailyUsd: 5, monthlyUsd: null };
    await page.getByRole("button", { name: "Save budgets" }).click();
    await page.getByText("Budgets saved").waitFor();
    // The 5 that was set elsewhere survives beside the 50 typed here, and the daily field shows it
    // too.
    expect(budgets).toEqual({ dailyUsd: 5, monthlyUsd: 50 });
    expect(await page.getByLabel("Dollars a day").inputValue()).toBe("5");
  });
});
