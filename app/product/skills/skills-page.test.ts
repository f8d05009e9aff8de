/*
 * Walks the built skills page in a real browser through one long story: a list that fails and is
 * retried, an import that fails and then works, reading, switching off and removing. A scripted
 * bridge stands behind the page, and its answers are replaced just before the click that needs
 * them. The steps build on each other, so their order matters.
 */
import { expect, test } from "vitest";
import type { LocalSkill } from "#ipc/skills.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";

/**
 * The ref ends in the length of the name, so "Hats" gets twelve digits ending in 4. Two names of
 * equal length would share a ref unless `more` gives another.
 */
const skill = (name: string, more: Partial<LocalSkill> = {}): LocalSkill => ({
  ref: `upload:00000000-0000-4000-8000-${String(name.length).padStart(12, "0")}`,
  origin: "upload",
  slug: name.toLowerCase(),
  name,
  description: `What we know of ${name.toLowerCase()}.`,
  enabled: true,
  enabledByDefault: true,
  fileCount: 1,
  byteSize: 10,
  sourcePath: "/skills",
  updatedAt: new Date().toISOString(),
  ...more,
});

describeWith("Chromium", "the skills", () => {
  const app = builtPage("index.html");

  test("are imported, read, switched off and removed", async () => {
    const builtIn = skill("Design", { ref: "first-party:design", origin: "first-party" });
    const hats = skill("Hats");
    const bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "threads.list": () => [],
      "projects.list": () => [],
      "skills.list": () => fail("rejected", "The disk is full."),
      "skills.import": () => fail("rejected", "SKILL.md is empty."),
    });
    const page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
    await page.evaluate("location.hash = '/skills'");
    await page.getByText("The disk is full.").waitFor();
    bridge.answers["skills.list"] = () => [builtIn];
    await page.getByRole("button", { name: "Try again" }).click();
    const cards = page.getByTestId("skill");
    await expect.poll(() => cards.allInnerTexts()).toEqual([expect.stringMatching(/^Design\s+Built-in\s+\/design/)]);
    // A built-in skill has a single button, while the uploaded one below can be both read and
    // removed.
    expect(await cards.getByRole("button").count()).toBe(1);

    const importing = page.getByRole("button", { name: "Import folder" });
    await importing.click();
    await page.getByText("SKILL.md is empty.").waitFor();
    bridge.answers["skills.import"] = () => ({ skill: hats, skipped: [".git/", "a.png", "b.png", "c.png"] });
    bridge.answers["skills.list"] = () => [hats, builtIn];
    await importing.click();
    // The count covers all four skipped entries, but only the first three are named before the
    // ellipsis.
    await page.getByText("Left out 4 files that are hidden or not text: .git/, a.png, b.png, …").waitFor();

    // The text begins with a byte order mark ahead of its front matter. The dialog must still
    // recognise that block and show only what follows it.
    bridge.answers["skills.read"] = ({ ref }) => ({
      ref,
      slug: "hats",
      name: "hats",
      content: "\ufeff---\nname: hats\n---\n\n# Wool first",
      files: ["SKILL.md"],
    });
    await page.getByRole("button", { name: "Read Hats skill" }).click();
    const dialog = page.getByRole("dialog");
    await dialog.getByRole("heading", { name: "Wool first" }).waitFor();
    expect(await dialog.innerText()).not.toContain("name: hats");
    await page.keyboard.press("Escape");

    bridge.answers["skills.setEnabled"] = ({ enabled }) => ({ ...hats, enabled });
    const toggle = page.getByRole("switch", { name: "Toggle Hats" });
    await toggle.click();
    await expect.poll(() => toggle.isChecked()).toBe(false);

    bridge.answers["skills.remove"] = () => ({ removed: true });
    await page.getByRole("button", { name: "Remove Hats skill" }).click();
    await page.getByRole("alertdialog").getByRole("button", { name: "Remove skill" }).click();
    // `skills.list` would still answer with both skills, so the count falls to one because the
    // page drops the removed skill from the list it holds.
    await expect.poll(() => cards.count()).toBe(1);
  });
});
