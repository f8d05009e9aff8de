import { expect, test } from "vitest";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { scriptedBridge } from "#test/scripted-bridge.ts";

describeWith("Chromium", "the budgets", () => {
  const app = builtPage("index.html");

  test("a limit that another window has set stays when one beside it is saved", async () => {
    const calls = { unknownApiCosts: 0, subscriptionCalls: 0, localCalls: 0, unknownProvenance: 0 };
    const none = { apiUsd: 0, inputTokens: 0, outputTokens: 0, ...calls };
    const instant = { asOf: new Date().toISOString(), timezone: "UTC" } as const;
    const nothing = { ...instant, totals: none, today: none, month: none, providers: [], projects: [] };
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
    budgets = { dailyUsd: 5, monthlyUsd: null };
    await page.getByRole("button", { name: "Save budgets" }).click();
    await page.getByText("Budgets saved").waitFor();
    expect(budgets).toEqual({ dailyUsd: 5, monthlyUsd: 50 });
    expect(await page.getByLabel("Dollars a day").inputValue()).toBe("5");
  });
});
