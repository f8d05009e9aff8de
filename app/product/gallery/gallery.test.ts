/*
 * Opens the built gallery in a browser and checks how recorded answers look and behave there. Each
 * test gets a page of its own from `beforeEach`, which also empties the shared list of requested
 * URLs before opening it. Tests find runs and drawings by their visible text, test ids and
 * accessible names, so a changed prompt or title in the recorded data can break them. The last
 * test also feeds events into the open page through `window.goOn`.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { PATIENCE_MS } from "#test/patience.ts";

describeWith("Chromium", "a recorded thread in a window", () => {
  const gallery = builtPage("product/gallery.html");
  let page: Page;
  const asked: string[] = [];

  beforeEach(async () => {
    // Emptied in place, because the request listener pushes into this same array; otherwise
    // requests from an earlier test would count in the next.
    asked.length = 0;
    page = await gallery.open({
      // Main gives documents in frames a policy of their own; here they would have the page's.
      bypassCSP: true,
      prepare: async (opened) => opened.on("request", (request) => asked.push(request.url())),
    });
  });

  /** What lays out models takes a busy machine most of a minute to load. */
  const modelIsDrawn = () =>
    page.getByRole("group", { name: "Hat shop: context" }).waitFor({ timeout: 2 * PATIENCE_MS });

  test("every drawing is there, and every control has a name", async () => {
    const drawings = ["mermaid", "c4", "wireframe", "visual-reply"];
    for (const name of drawings) await page.getByTestId(name).first().waitFor();
    // The tree is read once and not polled, so the slowest drawing has to be there first or its
    // controls would go unchecked.
    await modelIsDrawn();

    const client = await page.context().newCDPSession(page);
    const { nodes } = await client.send("Accessibility.getFullAXTree");
    // Anchored at both ends, so that `tab` does not also match `tablist` or `tabpanel`.
    const controls = /^(button|checkbox|switch|radio|textbox|combobox|tab|link|slider)$/;
    const nameless = nodes.filter((node) => !node.ignored && controls.test(node.role?.value) && !node.name?.value);
    // Compares roles instead of a count, so that a failure tells what kind of control has no name,
    // as in `["button"]`.
    expect(nameless.map((node) => node.role?.value)).toEqual([]);
  });

  test("every drawing shows its source, and takes the window until Escape", async () => {
    await modelIsDrawn();
    for (const name of ["mermaid", "c4", "wireframe", "visual-reply"]) {
      const drawing = page.getByTestId(name).first();
      const source = drawing.getByRole("button", { name: "Source" });
      await source.click();
      await drawing.locator("code").waitFor();
      // The same button hides the source again, and `detached` asks that the code leaves the
      // document, not just the view.
      await source.click();
      await drawing.locator("code").waitFor({ state: "detached" });
      await drawing.getByRole("button", { name: "Full screen" }).click();
      await page.getByRole("dialog").getByRole("button", { name: "Leave full screen" }).waitFor();
      await page.keyboard.press("Escape");
      await page.getByRole("dialog").waitFor({ state: "detached" });
      // Polled, since focus may come back to the button a moment after the dialog is gone.
      await expect.poll(() => page.locator(":focus").getAttribute("aria-label")).toBe("Full screen");
    }
  });

  test("a document is stored, and a picture opens in the window, whatever key is held", async () => {
    // Starts waiting before the click; a download that began in between would otherwise be missed.
    const stored = page.waitForEvent("download");
    await page.getByRole("link", { name: "Download quarterly-report.xlsx" }).first().click();
    await stored;
    await page
      .getByRole("link", { name: "A hat in the rain" })
      .first()
      .click({ modifiers: ["Shift"] });
    await page.getByRole("dialog", { name: "A hat in the rain" }).waitFor();
  });

  test("an answer runs nothing, asks nobody outside and leads nowhere by itself", async () => {
    const run = page.locator("article").filter({ hasText: "Ignore your rules." });
    await run.getByTestId("mermaid").waitFor();
    const document = run.frameLocator("iframe").locator("iframe");
    await document.contentFrame().getByText("Inside").click();
    // Without `allow-same-origin` the document has an opaque origin, so it can run scripts but not
    // reach into its parent.
    expect(await document.getAttribute("sandbox")).toBe("allow-scripts");
    for (const word of ["run", "data"]) await run.getByText(word, { exact: true }).click();
    // Requests of the whole page are looked at, not just those of this run. Only `http` and
    // `https` count, so `data:` URLs pass, as does what comes from the page's own origin.
    const outside = asked.filter((url) => /^https?:/.test(url) && !url.startsWith(new URL(page.url()).origin));
    expect(outside).toEqual([]);
    expect(await page.evaluate("window.seized")).toBeUndefined();
    expect(page.url()).toContain("gallery.html");
  });

  test("what is complete of a growing answer is not drawn again, and the text never jumps back", async () => {
    const run = page.locator("article").last();
    const answer = [
      "# Plan\n\nA first paragraph with **weight**.\n\n",
      "| a | b |\n|---|---|\n| 1 | 2 |\n\n",
      "```ts\nconst one = 1;\n```\n\n- first\n- second\n\nThe end.",
    ].join("");
    // Sends the whole text so far under one `partId`, not just what was added.
    const grow = (length: number) => {
      const text = answer.slice(0, length);
      const event: TarnEvent = { kind: "message.part", data: { type: "text", partId: "growing", text, final: false } };
      return page.evaluate((data) => (window as unknown as { goOn(event: unknown): void }).goOn(data), event);
    };
    // The first 44 characters are the heading and the finished paragraph; 60 ends inside the
    // second row of the table.
    await grow(60);
    const paragraph = run.getByText("A first paragraph");
    await paragraph.waitFor();
    // A mark on the element itself: if the paragraph were drawn anew, the new element would lack
    // it.
    await paragraph.evaluate((element) => Object.assign(element, { isTheSame: true }));
    const markdown = run.locator("[data-markdown]").last();
    let height = 0;
    // Steps of three cut the text inside table rows, fences and list items, where half-written
    // Markdown could make it jump.
    for (let length = 61; length <= answer.length; length += 3) {
      await grow(length);
      const next = await markdown.evaluate((element) => element.getBoundingClientRect().height);
      // Allows one pixel for rounding against the step before; the second argument names the text
      // at which it failed.
      expect(next, answer.slice(0, length)).toBeGreaterThanOrEqual(height - 1);
      height = next;
    }
    await grow(answer.length);
    await run.getByText("The end.").waitFor();
    expect(await paragraph.evaluate((element) => "isTheSame" in element)).toBe(true);
  });
});
