/*
 * Checks which requests the workspace operations take, and which entries an apply plan may list in
 * its reply. The request tables go through `received`, whose result is either the parsed request,
 * a message or `refused`. The test bodies add the shared threadId, so that a row holds just what
 * varies. The last table hands whole plans to the reply schema itself.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { workspace } from "./workspace.ts";

const threadId = "11111111-2222-3333-4444-555555555555";
/**
 * The text for file paths. A folder's path is refused in other words, as the `listDir` rows show.
 */
const NOT_RELATIVE = "must be a relative workspace path";

// The first three name no file, which is for the file service to find out.
test.each([
  ["src//app.ts", true, false],
  ["src/./app.ts", true, false],
  ["src/", true, false],
  ["src/..app.ts", true, true],
  ["", false, false],
  ["/etc/passwd", false, false],
  ["src/../../x", false, false],
  ["..", false, false],
  ["src\\app.ts", false, false],
  ["src/\0", false, false],
])("%j can be read: %j, written: %j", (path, read, write) => {
  // The upload schema gives base64 no more than an upper length, so here the path alone decides.
  const written = { threadId, filePath: path, base64: "" };
  // An accepted path comes back as it was sent: "src//app.ts" is read under that spelling, not as
  // "src/app.ts", while the upload refuses it.
  expect([
    received(workspace["workspace.readFile"], { threadId, filePath: path }),
    received(workspace["workspace.uploadFile"], written),
  ]).toEqual([read ? { threadId, filePath: path } : NOT_RELATIVE, write ? written : NOT_RELATIVE]);
});

/**
 * A write that passes as it stands; rows below spoil or replace one field. The version is checked
 * for its length alone, so 64 characters pass and 63 don't.
 */
const write = { filePath: "a.txt", content: "", expectedVersion: "0".repeat(64) };

test.each([
  ["workspace.listDir", {}, { dirPath: "" }],
  ["workspace.listDir", { dirPath: "src" }, { dirPath: "src" }],
  ["workspace.listDir", { dirPath: "/src" }, "must be relative"],
  ["workspace.listDir", { dirPath: "src/.." }, "must be relative"],
  ["workspace.searchText", { query: " login " }, { query: "login" }],
  ["workspace.searchText", { query: "   " }, refused],
  ["workspace.search", { query: " app " }, { query: "app", filesOnly: false }],
  ["workspace.writeFile", write, write],
  ["workspace.writeFile", { ...write, expectedVersion: "0".repeat(63) }, refused],
  ["workspace.entryOperation", { action: "delete", path: "a" }, { action: "delete", path: "a" }],
  ["workspace.entryOperation", { action: "delete", path: "a", destination: "b" }, refused],
  ["workspace.entryOperation", { action: "rename", path: "a" }, refused],
  ["workspace.entryOperation", { action: "rename", path: "a", destination: "../b" }, NOT_RELATIVE],
  ["workspace.directoryDiff", {}, {}],
  ["workspace.directoryDiff", { maxChars: 999 }, refused],
  ["workspace.directoryDiff", { maxChars: 2_000_001 }, refused],
  ["workspace.directoryDiff", { path: "/a" }, NOT_RELATIVE],
  ["workspace.changes", { filesOnly: true }, refused],
] as const)("%s %j", (name, request, expected) => {
  // The identity check keeps `refused` out of the spread, which would make another object of it. A
  // message passes through as it is.
  const handled = typeof expected === "object" && expected !== refused ? { threadId, ...expected } : expected;
  expect(received(workspace[name], { threadId, ...request })).toEqual(handled);
});

// An edit and an upload may be a little larger than a file: the file service then tells the limit.
test.each([
  ["a path", 1_024, "workspace.readFile", (filePath: string) => ({ filePath })],
  ["a text to find", 500, "workspace.searchText", (text: string) => ({ query: ` ${text} ` })],
  ["a name to find", 200, "workspace.search", (text: string) => ({ query: ` ${text} ` })],
  ["an edited text", 2_097_152, "workspace.writeFile", (content: string) => ({ ...write, content })],
  ["an upload", 13_981_018, "workspace.uploadFile", (base64: string) => ({ filePath: "a.png", base64 })],
] as const)("%s has at most %i characters", (_what, most, name, request) => {
  // "é" is one character but two bytes in UTF-8, so a path of 1,024 passes with 2,048 bytes: the
  // limits count characters. The searches send two spaces more, 502 for a limit of 500, which pass
  // because trimming comes first.
  const sent = (length: number) => received(workspace[name], { threadId, ...request("é".repeat(length)) });
  expect([sent(most), sent(most + 1)]).toEqual([expect.any(Object), refused]);
});

/**
 * Modes end at 0o777, so the 0o1000 of a row below is the first one too high.
 */
const side = { state: "file", size: 1, mode: 0o644 };
const hint = { base: side, folder: { state: "blocked" }, copy: { state: "absent" } };

test.each([
  [{ category: "clean", action: "update", copyHash: "a".repeat(64) }, true],
  [{ category: "clean", action: "delete", copyHash: null }, true],
  [{ category: "clean", action: "update", copyHash: "A".repeat(64) }, false],
  [{ category: "conflict", reason: "folder-blocked", hint }, true],
  [{ category: "conflict", reason: "mode", hint: { ...hint, base: { ...side, mode: 0o1000 } } }, false],
  [{ category: "excluded", reason: "symlink" }, true],
  [{ category: "already-applied", reason: "symlink" }, false],
])("the apply plan may list %j: %j", (entry, fits) => {
  // The counts stay the same for each row: the schema bounds every number but doesn't add them up
  // or compare them with the entries.
  const plan = {
    status: "ok",
    folder: { state: "available" },
    headChanged: false,
    entries: [{ path: "a", change: "modified", ...entry }],
    counts: {
      clean: 0,
      alreadyApplied: 0,
      conflict: 0,
      excluded: 0,
      folderMissing: 0,
      unverified: 0,
      total: 1,
      unchecked: 0,
      notCompared: 0,
    },
    truncated: false,
  };
  expect(workspace["workspace.applyPlan"].reply.safeParse(plan).success).toBe(fits);
});
