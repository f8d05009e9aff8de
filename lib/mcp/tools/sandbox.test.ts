/*
 * Plays three answers to the inspection tool under fake timers: an active operation, then apps
 * still starting, then a settled sandbox, which has to be the one returned.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { sandboxTools } from "./sandbox.ts";

test("an inspection waits for a rebuild to end, and then for what starts", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const answers = [
    { operation: { state: "active" }, sandbox: null },
    { operation: { state: "completed" }, sandbox: { appsStarting: true } },
    { operation: { state: "completed" }, sandbox: { appsStarting: false } },
  ];
  // A fourth ask would get undefined and fail the test.
  const ask = async () => answers.shift()!;
  const answer = sandboxTools.sandbox_inspect.call({ wait_seconds: 60 }, ask, new AbortController().signal);
  await vi.runAllTimersAsync();
  expect(await answer).toMatchObject({ sandbox: { appsStarting: false } });
});
