/*
 * Runs a table of prompts through promptWantsPreviewBrowser and compares each answer with the
 * expected one.
 */
import { expect, test } from "vitest";
import { promptWantsPreviewBrowser } from "./prompt-wants-preview.ts";

// Several rows differ from another in one respect: an open preview counts only once "click Login"
// follows, and "price preview" shows that the word alone is not enough.
test.each([
  ["Open the preview.", true],
  ["Fix the form. Then click Save in the live preview and tell me what happens", true],
  ["Show up our preview", true],
  ["Could you check the header in the browser preview?", true],
  ["The live preview is open, click Login", true],
  ["Look at the price preview component", false],
  ["The live preview is open", false],
  ["Don’t open the preview, just read the code", false],
  ["Check it without using the live preview", false],
  ["How does the live preview load pages?", false],
  ["What is wrong?\nPlease load the page in the preview", true],
  ["Open the file and describe the browser preview feature", true],
])("%j asks for it: %s", (prompt, wanted) => {
  expect(promptWantsPreviewBrowser(prompt)).toBe(wanted);
});
