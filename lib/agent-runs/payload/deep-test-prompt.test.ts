/*
 * Checks which prompts count as the command, and what replaces it.
 */
import { expect, test } from "vitest";
import { deepTestPromptForModel } from "./deep-test-prompt.ts";

test("an engine reads what to do instead of the command", () => {
  expect(deepTestPromptForModel("/deep-test ")).toMatch(/^Test this branch end to end.*itself\.$/);
  // The focus keeps its line break, and its "$&" is not expanded as a replacement pattern.
  expect(deepTestPromptForModel("/deep-test the cart\nwith $& items")).toMatch(
    /\n\nFocus on this: the cart\nwith \$& items$/,
  );
  for (const other of ["/deep-tests", "See /deep-test", "Go"]) expect(deepTestPromptForModel(other)).toBe(other);
});
