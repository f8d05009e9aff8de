/*
 * Pastes and types in the built composer page in Chromium, and reads the prompt's text back after
 * each stage to see that line breaks survive insertion, replacement and undo. Each stage goes on
 * from the text and caret that the one before it left.
 */
import { expect, test } from "vitest";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";

describeWith("Chromium", "the prompt editor", () => {
  const composer = builtPage("product/conversation/composer/input/fixtures/composer.html");

  test("keeps the lines that are pasted apart, at the end, in the middle and when they are taken back", async () => {
    const page = await composer.open();
    const box = page.getByRole("textbox", { name: "Prompt" });
    const text = () => page.evaluate<string>("composer.value.getText()");
    // A paste event made by a script inserts nothing by itself, so what appears was written by the
    // page's own handler.
    const paste = (pasted: string) =>
      box.evaluate((element, text) => {
        const clipboardData = new DataTransfer();
        clipboardData.setData("text/plain", text);
        element.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
      }, pasted);
    await box.press("End");
    await paste(" npm test\n");
    await paste("first\n\n  second\n");
    await page.keyboard.type("fails");
    expect(await text()).toBe("Hello npm test\nfirst\n\n  second\nfails");
    await box.press("Home");
    await paste("third\n");
    await page.keyboard.type("it ");
    expect(await text()).toBe("Hello npm test\nfirst\n\n  second\nthird\nit fails");
    // One step takes back the typed "it ", the other the pasted "third\n".
    for (let step = 0; step < 2; step++) await box.press("Control+z");
    expect(await text()).toBe("Hello npm test\nfirst\n\n  second\nfails");
    await box.press("Control+a");
    await paste("All\n");
    await page.keyboard.type("new");
    expect(await text()).toBe("All\nnew");
  });
});
