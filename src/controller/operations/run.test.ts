/*
 * Checks the path that operations share: how input is read and validated, how errors become
 * replies, and what happens without a run side. Each test gets a fresh controller through
 * `answers`, which calls `run` and turns a thrown error into the reply a caller would see.
 */
import { expect, test } from "vitest";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import type { Execution } from "../execution/execution.ts";
import { failureReply } from "./failure-reply.ts";
import { run } from "./run.ts";

/**
 * Serves as a run id as well; these tests need only a well-formed uuid, not an existing thread or
 * run.
 */
const threadId = "6f6a1d52-3b07-4b9e-9d2c-0a8f4f1f2b11";

/**
 * The execution is null unless given, which is the state of a controller without a run side.
 * Failures come back as values, so a test can compare them like any other answer.
 */
async function answers(execution: Execution | null = null) {
  const controller = await temporaryController();
  return (operation: ControllerOperation, input?: unknown) =>
    run(controller, operation, input, execution).catch((error: unknown) => failureReply(operation, error));
}

test("settings are kept as they were given, a null included", async () => {
  const answer = await answers();
  expect(await answer("getSetting", { key: "theme" })).toEqual({ found: false, value: null });
  // Null is the telling case: once saved it reads as `found: true` with value null, while a key
  // never set has `found: false`.
  for (const value of [{ dark: true }, null]) {
    expect(await answer("setSetting", { key: "theme", value })).toBe(null);
    expect(await answer("getSetting", { key: "theme" })).toEqual({ found: true, value });
  }
});

test("an absent input reads as an empty one", async () => {
  const answer = await answers();
  const installation = { installationId: expect.stringMatching(/^[0-9a-f-]{36}$/) };
  expect(await answer("getInstallation")).toEqual(installation);
  // `run` replaces both undefined and null with an empty object, so each passes the strict empty
  // schema.
  expect(await answer("getInstallation", null)).toEqual(installation);
  expect(await answer("storageUsage")).toMatchObject({ workspaces: [], warnings: [] });
});

// A failed field check is prefixed with the field, as in `key: ...`, while a rule with its own
// sentence is shown without a prefix.
test.each<[string, ControllerOperation, unknown, string]>([
  [
    "a rule with a sentence of its own",
    "setSetting",
    { key: "a", value: "x".repeat(65_535) },
    "Setting value is too large.",
  ],
  ["a missing field", "getSetting", {}, "key: Invalid input: expected string, received undefined"],
  ["a field too many", "getInstallation", { threadId: "" }, 'Unrecognized key: "threadId"'],
])("a failed check names %s", async (_name, operation, input, error) => {
  const answer = await answers();
  expect(await answer(operation, input)).toMatchObject({ ok: false, error });
});

test("without a run side only the question for it is answered", async () => {
  const answer = await answers();
  const error = "Running prompts is not available in this controller.";
  expect(await answer("streamsAvailable")).toEqual({ available: false });
  // The input is valid, so the failure comes from the absent run side and acceptance is `unknown`.
  // The next call fails its check and is `rejected`.
  expect(await answer("setCloseMode", { mode: "quit" })).toEqual({ ok: false, error, acceptance: "unknown" });
  expect(await answer("setCloseMode", { mode: "later" })).toMatchObject({ acceptance: "rejected" });
  expect(await answer("goalsGet", { threadId })).toEqual({ ok: false, error });
});

// The flag says whether the input passes its check. A token of 500 characters passes and one of
// 501 does not; a request of one space is empty after trimming.
test.each<[ControllerOperation, object, boolean]>([
  ["answerRun", { runId: threadId, answer: { token: "t".repeat(500), decision: "answer", text: "" } }, true],
  ["answerRun", { runId: threadId, answer: { token: "t".repeat(501), decision: "answer", text: "" } }, false],
  [
    "contextualAsk",
    { runId: threadId, threadId, prompt: "Why?", engineId: "e".repeat(300), contextualFollowupOfRunId: null },
    true,
  ],
  ["startProvider", { provider: "codex" }, true],
  ["generateShellCommand", { engineId: "codex/fast", request: " " }, false],
  ["terminalOpen", { threadId, cols: 1, rows: 1 }, false],
])("%s checks its input before it needs a run side", async (operation, input, passes) => {
  const answer = await answers();
  // No case can succeed without a run side, so the kind of failure shows how far the request got.
  expect(await answer(operation, input)).toMatchObject({ acceptance: passes ? "unknown" : "rejected" });
});
