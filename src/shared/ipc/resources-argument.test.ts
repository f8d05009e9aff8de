/*
 * Checks that the argument made from a resources directory reads back as that directory, and what
 * an absent, empty or repeated argument gives.
 */
import { expect, test } from "vitest";
import { resourcesArgs, resourcesDirFromArgv } from "./resources-argument.ts";

test.each([
  [resourcesArgs("/Applications/Tarn = 1"), "/Applications/Tarn = 1"],
  [resourcesArgs(null), null],
  [["--resources="], null],
  [["--title=a", "--resources=/first", "--resources=/second"], "/first"],
])("%j names the resources directory %j", (args, directory) => {
  expect(resourcesDirFromArgv(args)).toBe(directory);
});
