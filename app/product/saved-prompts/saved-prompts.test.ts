/*
 * Tests how a prompt gets its name, and then follows one saved prompt through the built page in
 * Chromium. The page talks to a scripted bridge whose answers read and replace the local
 * `prompts`, so what the page shows can be compared with what was stored. The steps of the long
 * test build on each other: the prompt saved first is the one edited, run and removed later.
 */
import { expect, test } from "vitest";
import type { LocalSavedPrompt } from "#ipc/saved-prompts.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { promptName } from "./prompt-name.ts";

// In the second row the text has 78 letters, an emoji of two UTF-16 units and five more
// characters, 85 in all and over the limit of 80. Cutting at 79 would split the emoji, so it is
// left out whole before the ellipsis.
test.each([
  ["\n Check the links \nin all pages", "Check the links"],
  [`${"a".repeat(78)}😀 more`, `${"a".repeat(78)}…`],
  [" ", ""],
])("%j is called %j", (text, name) => {
  expect(promptName(text)).toBe(name);
});

/**
 * Pads the number to the twelve digits of a UUID's last group: 1 ends in `000000000001`.
 */
const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;

describeWith("Chromium", "saved prompts", () => {
  const app = builtPage("index.html");

  test("are kept from the composer, changed, run again and removed", async () => {
    // Handlers assign a new array, and the list handler reads the variable at the time of the
    // call.
    let prompts: LocalSavedPrompt[] = [];
    const at = new Date().toISOString();
    const project = { id: id(2), name: "shop", slug: "shop", path: "/shop", kind: "folder", remoteHost: null } as const;
    const bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "app.bootstrap": () => ({ installationId: "me", viewerName: "Ada", platform: "darwin", appVersion: "1" }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "threads.list": () => [],
      "projects.list": () => [{ ...project, isDefault: true }],
      "savedPrompts.list": () => prompts,
      "savedPrompts.create": () => fail("rejected", "You can keep up to 500 saved prompts."),
      "savedPrompts.update": ({ id, name, prompt }) => {
        // Changes whatever is kept without looking at the id, which is enough while there is one
        // prompt. A field that the request leaves out keeps its value.
        prompts = prompts.map((kept) => ({ ...kept, name: name ?? kept.name, prompt: prompt ?? kept.prompt }));
        return prompts.find((kept) => kept.id === id)!;
      },
      "savedPrompts.remove": () => {
        prompts = [];
        return { removed: true };
      },
    });
    const page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
    const button = (name: string) => page.getByRole("button", { name });
    const composer = page.getByRole("textbox", { name: "Prompt" });
    const dialog = page.getByRole("dialog");
    await composer.fill("Check the links in all pages");
    await button("Prompt drafts").click();
    await button("Save prompt to run it again…").click();
    await dialog.getByLabel("Name").fill(" Links ");
    await button("Save prompt").click();
    await page.getByText("You can keep up to 500 saved prompts.").waitFor();
    // After the refusal the dialog still has what was typed, with its spaces, so nothing has to be
    // entered again.
    expect(await dialog.getByLabel("Name").inputValue()).toBe(" Links ");
    // Swaps the refusing answer while the page stays open, so the same dialog can be saved a
    // second time.
    bridge.answers["savedPrompts.create"] = (fields) => {
      const kept = { id: id(1), ...fields, createdAt: at, updatedAt: at };
      prompts = [kept];
      return kept;
    };
    await button("Save prompt").click();
    await dialog.waitFor({ state: "detached" });
    // The name was typed as " Links " and arrives trimmed.
    expect(prompts).toMatchObject([{ name: "Links", prompt: "Check the links in all pages" }]);

    // The router works on the hash, so this changes the page without loading the window anew.
    await page.evaluate("location.hash = '/automations'");
    const card = page.getByTestId("saved-prompt");
    await card.getByText("Check the links in all pages").waitFor();
    await button("More prompt actions").click();
    await page.getByRole("menuitem", { name: "Edit" }).click();
    await dialog.getByLabel("Prompt").fill("Check the links in the help");
    await button("Save prompt").click();
    await card.getByText("Check the links in the help").waitFor();
    await button("Run Links").click();
    // Running leads back to the composer, which takes a moment to show the prompt.
    await expect.poll(() => composer.textContent()).toBe("Check the links in the help");
    // What had been begun there was put aside.
    await button("Prompt drafts").click();
    await button("Check the links in all pages").waitFor();
    await page.keyboard.press("Escape");

    await page.evaluate("location.hash = '/automations'");
    await button("More prompt actions").click();
    await page.getByRole("menuitem", { name: "Remove" }).click();
    // The menu item only asks; the prompt goes when the dialog is confirmed.
    await page.getByRole("alertdialog").getByRole("button", { name: "Remove prompt" }).click();
    // This invitation stands for the empty list.
    await page.getByText("Keep the prompts that you write again and again.").waitFor();
  });
});
