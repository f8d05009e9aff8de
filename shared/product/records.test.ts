/*
 * Checks at the edges of several schemas which delivery targets, model selections, start folders
 * and shell environments are accepted, and what a stored prompt keeps of an environment. Tests
 * that care about the wording read the first fault through a shared helper; the others look just
 * at success.
 */
import { expect, test } from "vitest";
import type { z } from "zod";
import { localThreadSettingsTarget } from "./delivery-settings.ts";
import { modelSelectionSchema } from "./model-selection.ts";
import { persistedShellEnv, shellEnvSchema } from "./shell-env.ts";
import { workspaceStartDirSchema } from "./workspace-place.ts";

const threadId = "0f0e0d0c-0b0a-0908-0706-050403020100";

/**
 * Gives undefined for an accepted value, so a test that expects a message fails when the schema
 * lets the value through.
 */
function faultOf(schema: z.ZodType, value: unknown): string | undefined {
  return schema.safeParse(value).error?.issues[0]?.message;
}

test("delivery settings are asked for of a thread or of a project, never of both", () => {
  const accepts = (target: unknown) => localThreadSettingsTarget.safeParse(target).success;
  expect([{ threadId }, { projectId: threadId }].map(accepts)).toEqual([true, true]);
  expect([{}, { threadId, projectId: threadId }, { threadId, more: 1 }].map(accepts)).toEqual([false, false, false]);
});

test("a model selection holds what its kind needs", () => {
  const accepts = (selection: unknown) => modelSelectionSchema.safeParse(selection).success;
  expect(accepts({ kind: "auto", reasoningLevel: "high" })).toBe(true);
  // Refused in turn for a missing engineId, an unknown kind and an unknown speed.
  expect([{ kind: "model" }, { kind: "cheapest" }, { kind: "auto", speed: "warp" }].some(accepts)).toBe(false);
});

test.each(["", "src", "src/app", ".config", "a..b"])("a thread may start in %j", (path) => {
  expect(workspaceStartDirSchema.parse(path)).toBe(path);
});

// Two dots are refused as a path segment, though they pass above inside the name "a..b".
test.each(["/src", "src/", "src//app", "src/./app", "../x", "a\\b", "a\0", "a".repeat(1_025)])(
  "a thread may not start in %j",
  (path) => {
    expect(faultOf(workspaceStartDirSchema, path)).toBe(
      "The start folder must be a folder inside the project, written relative to it.",
    );
  },
);

// The sizes stand one above their limits: 257, 32,769 and 1,001. Too many variables end the check
// before a single name is looked at.
test.each<[fault: string | RegExp, env: Record<string, string>]>([
  ["Tarn sets this variable itself.", { PWD: "/" }],
  ["Tarn sets this variable itself.", { TARN_TOKEN: "x" }],
  ["Control characters are not allowed.", { A: "a\tb" }],
  ["Control characters are not allowed.", { A: "a\u007f" }],
  [/name/, { "1A": "x" }],
  [/name/, { ["A".repeat(257)]: "x" }],
  [/value/, { A: "" }],
  [/value/, { A: "x".repeat(32_769) }],
  ["At most 1000 variables.", Object.fromEntries(Array.from({ length: 1_001 }, (_, i) => [`A${i}`, "x"]))],
])("a shell environment is refused: %s", (fault, env) => {
  expect(faultOf(shellEnvSchema, env)).toMatch(fault);
});

test("a stored prompt keeps of its environment only where tools are found", () => {
  // "ü" passes because just the codes 0 to 31 and 127 count as control characters.
  expect(shellEnvSchema.safeParse({ PATH: "/bin", _A: "ü" }).success).toBe(true);
  expect(persistedShellEnv({ PATH: "/bin", HOME: "/h", API_KEY: "secret" })).toEqual({ PATH: "/bin" });
  // With no listed variable the result is undefined, not an empty object.
  expect(persistedShellEnv({ HOME: "/h" })).toBeUndefined();
});
