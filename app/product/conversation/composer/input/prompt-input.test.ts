/*
 * Drives a built fixture page with one composer in Chromium and checks what it reports to its
 * owner, how it takes a prompt back and how it behaves on a phone. The page collects pairs of a
 * name and a value in `heard` and exposes the composer as `composer.value`; the tests reach both
 * through expressions evaluated in the page. Reading `heard` also empties it, so an assertion sees
 * just what came since the last reading.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";

describeWith("Chromium", "a composer with limits of its own", () => {
  const composer = builtPage("product/conversation/composer/input/fixtures/composer.html");
  // `splice(0)` removes what it returns. A poll on this therefore has to expect what arrives
  // within a single reading, because entries taken by a failed try do not come back.
  const heard = (page: Page) => page.evaluate<[string, unknown][]>("heard.splice(0)");
  const call = <Answer>(page: Page, expression: string) => page.evaluate<Answer>(`composer.value.${expression}`);
  const drop = (page: Page, target: string, name: string, type: string) =>
    page.locator(target).evaluate(
      (element, [name, type]) => {
        const data = new DataTransfer();
        data.items.add(new File(["a"], name!, { type: type! }));
        const event = new DragEvent("drop", { dataTransfer: data, bubbles: true, cancelable: true });
        // `dispatchEvent` gives false once a listener has prevented a cancelable event, so true
        // here means that the drop was taken. Taken is not accepted: a.png on the form gives true
        // and is then reported with the code "accept".
        return !element.dispatchEvent(event);
      },
      [name, type],
    );

  test("tells its owner what is in it, and gives it what is sent", async () => {
    const page = await composer.open();
    expect(await heard(page)).toEqual([
      ["content", true],
      ["phone", false],
    ]);
    const box = page.getByRole("textbox", { name: "Prompt" });
    await box.fill("Read this");
    expect(await drop(page, "form", "a.png", "image/png")).toBe(true);
    // Only what is dropped on it is for a composer that does not ask for more.
    expect(await drop(page, "body", "b.txt", "text/plain")).toBe(false);
    await box.press("Shift+Enter");
    expect(await drop(page, "form", "a.txt", "text/plain")).toBe(true);
    await page.getByRole("group", { name: "Text 1: a.txt" }).waitFor();
    await box.press("Enter");
    await expect.poll(() => box.textContent()).toBe("");
    const files = [expect.objectContaining({ filename: "a.txt", url: "data:text/plain;base64,YQ==" })];
    expect(await heard(page)).toEqual([
      ["text", "Read this"],
      ["error", { code: "accept", message: "No files match the accepted types." }],
      ["text", "Read this\n"],
      ["text", expect.stringMatching(/^Read this\n\{\{attachment:[^}]+\}\} $/)],
      ["submit", { text: expect.stringContaining("Read this"), files }],
      ["content", false],
      ["text", ""],
    ]);
  });

  test("takes an earlier prompt back, whatever its limits are now", async () => {
    const page = await composer.open();
    const attachments = ["a", "b", "c"].map((name) => ({
      url: "data:image/png;base64,YQ==",
      filename: `${name}.png`,
      mediaType: "image/png",
    }));
    // The label in the text becomes the marker of the second attachment. The other two have no
    // place in the text, yet come back as well, though this composer refuses a dropped image.
    await call(page, `restorePrompt(${JSON.stringify({ text: "See [Image 2: b.png]", attachments })})`);
    const { text, attachmentIds } = await call<{ text: string; attachmentIds: string[] }>(page, "getDraftSnapshot()");
    expect(text).toContain(`See {{attachment:${attachmentIds[1]}}}`);
    // The others stand behind the text.
    await page.getByRole("button", { name: "Delete Image 1: a.png" }).click();
    await call(page, `removeFiles(["${attachmentIds[2]}"])`);
    await expect.poll(() => page.getByRole("textbox").getByRole("group").allTextContents()).toEqual(["Image 1: b.png"]);
  });

  test("on a phone, Enter breaks the line, and a keyboard that was put away stays away", async () => {
    const page = await composer.open({ userAgent: "iPhone", viewport: { width: 400, height: 800 } });
    const box = page.getByRole("textbox", { name: "Prompt" });
    await box.press("End");
    await box.press("Enter");
    expect(await call(page, "getText()")).toBe("Hello\n");

    await heard(page);
    await page.evaluate("enableKeyboard(true)");
    // Just `innerHeight` is faked; the viewport itself stays 800 high. `resize(300)` makes it 1100
    // and the composer reports the phone state as true, `resize(0)` makes it 800 again and ends
    // it. Without `configurable` the second call could not redefine the property.
    const resize = (inset: number) =>
      page.evaluate((height) => {
        Object.defineProperty(window, "innerHeight", { value: height, configurable: true });
        window.dispatchEvent(new Event("resize"));
      }, 800 + inset);
    await resize(300);
    expect(await heard(page)).toEqual([["phone", true]]);
    await resize(0);
    await expect.poll(() => heard(page)).toEqual([["phone", false]]);
  });
});
