/*
 * Fills the memory of whole environments up to its limit and then past it, and checks that both
 * lookups fall back to the stored part.
 */
import { expect, test } from "vitest";
import { temporaryRuns } from "#test/runs.ts";

test("of a shell environment that is no longer remembered, the stored part remains", async () => {
  const { runs, threadId, newThread, submit } = await temporaryRuns();
  const shellEnv = { PATH: "/bin", TOKEN: "secret" };
  const run = submit({ shellEnv });
  submit();
  const found = () => [runs.shellEnvOf(run), runs.latestShellEnv(threadId)];
  // The run's own entry and these 199 make 200, which still fit; one more pushes out the run's.
  for (let later = 1; later < 200; later++) runs.rememberShellEnv(`${later}`, shellEnv);
  expect(found()).toEqual([shellEnv, shellEnv]);
  runs.rememberShellEnv("200", shellEnv);
  expect(found()).toEqual([{ PATH: "/bin" }, { PATH: "/bin" }]);
  expect(runs.latestShellEnv(newThread())).toBeUndefined();
});
