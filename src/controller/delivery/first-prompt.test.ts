/*
 * Checks that a goal command names a thread by its arguments, while a path that begins with a
 * slash stays whole.
 */
import { expect, test } from "vitest";
import { firstPrompt } from "./first-prompt.ts";

test.each([
  ["/goal Make hats sell", "Make hats sell"],
  ["/etc/hosts is wrong", "/etc/hosts is wrong"],
])("%j names a thread's commits %j", (prompt, name) => {
  const runs = { listForThread: () => [{ intent: { prompt } }] } as unknown as Parameters<typeof firstPrompt>[0];
  expect(firstPrompt(runs, "1")).toBe(name);
});
