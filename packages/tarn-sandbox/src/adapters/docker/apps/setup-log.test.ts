/*
 * Feeds short made-up logs to the functions that divide them, and one set of variables to the
 * environment script; no container is needed. Most of the logs have lost their beginning, so that
 * the phase or an end marker has to tell setup from startup where a heading no longer can.
 */
import { expect, test } from "vitest";
import { appEnvScript } from "./app-env-script.ts";
import { legacySetupLog, splitUnitLog } from "./setup-log.ts";

const heading = (text: string) => `=== Tarnwick: ${text} ===`;
const ended = "@@TWK_END 1 0 1";

// In the first row "?" stands before a setup that only begins there and has no end marker, so it
// counts as startup. "c" alone is the latest setup, because a startup lies between it and "a".
test.each([
  [
    "headings",
    "startup",
    ["?", heading("repo setup"), "a", heading("starting web"), "b", heading("setup for web"), "c"],
    "?b",
    "ac",
    "c",
  ],
  ["a lost heading of a setup that failed", "setup", ["a", heading("repo setup in api failed (exit 2)")], "", "a", "a"],
  ["no heading yet", "setup", ["a", "b"], "", "ab", "ab"],
  ["no heading any more", "startup", ["a", ended, "b"], "b", "a", "a"],
  [
    "a startup whose setup lost its heading",
    "startup",
    ["a", ended, "b", heading("starting web"), "c"],
    "bc",
    "a",
    "a",
  ],
] as const)("a unit's log is split where it has %s", (_, phase, lines, ...expected) => {
  const { startup, setup, latestSetup } = splitUnitLog(lines, phase);
  // Headings and markers are longer than one character and drop out, which leaves texts such as
  // "ac" to compare.
  const plain = (part: string[]) => part.filter((line) => line.length === 1).join("");
  expect([startup, setup, latestSetup].map(plain)).toEqual(expected);
});

test("a log gives the latest run of a setup", () => {
  // The heading of the failure belongs to the run itself and must not cut it short.
  const failed = [heading("setup for web"), "second", heading("setup for web failed (exit 1)")];
  const log = [heading("setup for web"), "first", heading("repo setup"), "r", ...failed, heading("starting web"), "up"];
  expect(legacySetupLog(log.join("\n"), "web")).toBe(failed.join("\n"));
  expect(legacySetupLog(log.join("\n"), ".repo-setup")).toBe(`${heading("repo setup")}\nr`);
  expect(legacySetupLog(log.join("\n"), ".repo-setup@api")).toBe("");
});

test("an environment holds only names that a shell takes, and values as they are", () => {
  // "1X" and "A-B" are no names to a shell, and bash keeps UID read-only, hence three skipped.
  const { text, skipped } = appEnvScript({ PATH: "it's", "1X": "", UID: "0", "A-B": "" });
  expect([text.split("\n").slice(1), skipped]).toEqual([["PATH='it'\\''s'", ""], 3]);
});
