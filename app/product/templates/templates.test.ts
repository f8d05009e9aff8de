import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { fail, type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";

const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;
const project = {
  id: id(1),
  name: "shop",
  slug: "shop",
  path: "/shop",
  kind: "folder" as const,
  remoteHost: null,
  isDefault: true,
};
const template = (slug: string, repos: number) => ({
  id: slug,
  slug,
  name: `The ${slug}`,
  description: `A ${slug} to begin with.`,
  examplePrompts: [],
  repos: Array.from({ length: repos }, (_, index) => ({ fullName: `tarn/${slug}-${index}`, isContext: index === 0 })),
});

describeWith("Chromium", "the templates", () => {
  const app = builtPage("index.html");
  let bridge: ScriptedBridge;
  let page: Page;

  test("are reached from the menu, and one becomes a project whose thread opens", async () => {
    let generation = 1;
    bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "threads.list": () => [],
      "projects.list": () => [project],
      "templates.list": () => fail("failed", "The local controller is restarting."),
      "templates.use": () => fail("rejected", "Install Git to use a template."),
    });
    page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
    await page.getByRole("link", { name: "Start from a template" }).click();
    await page.getByRole("alert").filter({ hasText: "Could not load templates" }).waitFor();
    bridge.answers["templates.list"] = () => [template("web-shop", 2), template("blog", 1)];
    generation++;
    await page.getByText("The web-shop").waitFor();
    expect(await page.getByText(/^\d repos?$/).allTextContents()).toEqual(["2 repos", "1 repo"]);

    const use = page.getByRole("button", { name: "Use this template: The web-shop" });
    await use.click();
    await page.getByText("Install Git to use a template.").waitFor();
    bridge.answers["templates.use"] = () => null;
    await use.click();
    await expect.poll(() => use.isEnabled()).toBe(true);
    bridge.answers["templates.use"] = () => ({ project, threadId: id(9) });
    await use.click();
    await page.getByText('Created "The web-shop"').waitFor();
    await expect.poll(() => page.url()).toContain(`#/thread/${id(9)}`);
  });
});
