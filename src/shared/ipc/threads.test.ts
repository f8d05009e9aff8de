/*
 * Checks what the thread operations let through, in both directions. Requests go through
 * `received`, and the result must equal the normalized request or the refusal, while replies are
 * parsed directly with the operation's reply schema. The cases build on small valid objects and
 * change one part at a time, so a failing row points at the field that it changes.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { threads } from "./threads.ts";

const id = "11111111-2222-3333-4444-555555555555";
/**
 * The spread that applies a case is shallow: a case replaces a top-level field whole.
 */
const start = { threadId: id, projectId: id, intent: { prompt: "Fix the login" } };
/**
 * Compared word for word, so the schema's message and this text must change together.
 */
const START_DIR = "The start folder must be a folder inside the project, written relative to it.";

// Null and absent stay apart: a null `baseBranch` or `runSettings` must come back as null, not
// vanish. Blanks are trimmed before the branch is judged, so " main " becomes "main" and "  " is
// refused.
test.each([
  ["the least it needs", {}, start],
  ["a base branch with blanks around it", { baseBranch: " main " }, { ...start, baseBranch: "main" }],
  ["the current branch", { baseBranch: null }, { ...start, baseBranch: null }],
  ["a base branch of blanks", { baseBranch: "  " }, refused],
  ["an empty list of files", { attachments: [] }, refused],
  ["run settings that are cleared", { runSettings: null }, { ...start, runSettings: null }],
  ["half of its delivery settings", { deliverySettings: { autoCommit: true } }, refused],
  ["the project's folder", { place: "directory", startDir: "" }, { ...start, place: "directory", startDir: "" }],
  ["a folder outside the project", { place: "directory", startDir: "../x" }, START_DIR],
  ["an unknown field", { title: "Login" }, refused],
])("a thread starts with %s", (_case, change, expected) => {
  expect(received(threads["threads.start"], { ...start, ...change })).toEqual(expected);
});

// A patch may name some settings or none, and comes back without defaults filled in.
// `threads.start` differs: it wants its delivery settings complete.
test.each([
  ["one setting alone", { patch: { prAutoCreate: true } }, { threadId: id, patch: { prAutoCreate: true } }],
  ["no setting", { patch: {} }, { threadId: id, patch: {} }],
  ["an unknown setting", { patch: { autoPush: true } }, refused],
])("delivery settings change by %s", (_case, change, expected) => {
  expect(received(threads["threads.updateSettings"], { threadId: id, ...change })).toEqual(expected);
});

test("a thread's title has at most 120 characters", () => {
  const rename = (length: number) => received(threads["threads.rename"], { threadId: id, title: "x".repeat(length) });
  // Only the upper end is bounded, so an empty title passes.
  expect([rename(0), rename(120), rename(121)]).toEqual([expect.any(Object), expect.any(Object), refused]);
});

/**
 * Leaves out the summary's optional fields. Making one of them required would break the listing
 * test below.
 */
const summary = {
  id,
  projectId: id,
  projectName: "Shop",
  projectSlug: "shop",
  title: "",
  modeSetting: null,
  createdAt: "2026-01-01T00:00:00.000Z",
  updatedAt: "2026-01-01T00:00:00.000Z",
  archivedAt: null,
  latestRun: { id, status: "running", prompt: null, error: null },
};

test("a thread of an older controller, without marks and place, is still listed", () => {
  expect(threads["threads.list"].reply.parse([summary])).toEqual([summary]);
});

test("a run's context carries real dates", () => {
  const run = { id, prompt: "Fix", startedAt: new Date(0), status: "streaming", model: "" };
  const view = { run, manifest: null, providerUsage: null, lineage: [] };
  const { reply } = threads["threads.runContext"];
  expect(reply.parse(view)).toEqual(view);
  // The same instant as text, "1970-01-01T00:00:00.000Z", must fail: the schema does not convert
  // strings, so the reply has to carry `Date` objects all the way.
  expect(reply.safeParse({ ...view, run: { ...run, startedAt: new Date(0).toISOString() } }).success).toBe(false);
});
