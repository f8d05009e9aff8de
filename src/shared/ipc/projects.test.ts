/*
 * Pins the limits of the project schemas by parsing values on both sides of each one. Requests go
 * through the operation table by name, as a caller's would, while the apps file, sync and raw
 * preflight shapes are parsed directly. The last test compares two forms of one preflight, the
 * controller's and the window's.
 */
import { expect, test } from "vitest";
import { folderPreflightRawSchema, folderSyncRepoSchema, projectAppsYamlSchema, projects } from "./projects.ts";

const ID = "00000000-0000-4000-8000-000000000001";

// Names are trimmed before they are measured: 120 letters between two spaces fit, though the
// string has 122 characters, and two spaces alone become empty and fail the minimum of 1. The
// const assertion keeps the operation names literal, so they can index the table.
test.each([
  ["projects.choose", { selectionId: ID, includeUntracked: false, name: ` ${"n".repeat(120)} ` }, true],
  ["projects.choose", { selectionId: ID, includeUntracked: false, name: "n".repeat(121) }, false],
  ["projects.choose", { selectionId: ID, includeUntracked: false, name: "  " }, false],
  ["projects.choose", { selectionId: ID, includeUntracked: false, path: "/Users/me/shop" }, false],
  ["projects.inspect", { selectionId: ID }, true],
  ["projects.inspect", { projectId: ID }, true],
  ["projects.inspect", { selectionId: ID, projectId: ID }, false],
  ["projects.inspect", {}, false],
  ["projects.syncStatus", { projectId: ID }, true],
  ["projects.syncStatus", { projectId: ID, baseBranch: null, fetch: true }, true],
  ["projects.syncStatus", { projectId: ID, baseBranch: "b".repeat(256) }, false],
] as const)("%s %o", (name, request, fits) => {
  expect(projects[name].request.safeParse(request).success).toBe(fits);
});

test("names arrive trimmed", () => {
  expect(projects["projects.rename"].request.parse({ projectId: ID, name: " Shop " }).name).toBe("Shop");
});

test("an apps file summary names at most 200 apps", () => {
  // Ports start at 1 because 0 is out of range and would fail the case for another reason than its
  // length. The equal names do no harm, as the schema does not ask for unique ones.
  const apps = (length: number) => Array.from({ length }, (_, port) => ({ name: "web", port: port + 1 }));
  const fits = (length: number) =>
    projectAppsYamlSchema.safeParse({ state: "found", path: "apps.yaml", apps: apps(length), services: [] }).success;
  expect([fits(200), fits(201)]).toEqual([true, false]);
});

test("a folder without changes of its own says null, never a count of 0", () => {
  // Leaves out uncommitted, which is required, so that each case below supplies its own.
  const repo = {
    dir: "",
    name: "shop",
    branch: "main",
    checkedOut: true,
    upstream: "origin/main",
    ahead: 0,
    behind: 2,
    state: "behind",
    finished: null,
  };
  const fits = (uncommitted: unknown) => folderSyncRepoSchema.safeParse({ ...repo, uncommitted }).success;
  // The count has a minimum of 1, which leaves null as the one way to say that nothing changed.
  expect([fits(null), fits({ count: 0, paths: [] }), fits({ count: 1, paths: ["a"] })]).toEqual([true, false, true]);
});

test("the identity of an inspected folder stays with main", () => {
  const preflight = {
    name: "shop",
    layout: { kind: "folder", repos: [] },
    envFiles: [],
    envFilesTruncated: false,
    projectId: null,
  };
  // Decimal strings, because this inode is 2^64 - 1, and a JavaScript number is exact only up to
  // 2^53 - 1.
  const identity = { device: "16777234", inode: "18446744073709551615" };
  expect(folderPreflightRawSchema.safeParse({ ...preflight, root: "/shop", identity }).success).toBe(true);
  const reply = projects["projects.inspect"].reply;
  expect(reply.safeParse({ ...preflight, selectionId: ID, path: "/shop" }).success).toBe(true);
  // Differs from the accepted reply above by the identity alone, so the strict schema's refusal
  // can only be due to that field.
  expect(reply.safeParse({ ...preflight, selectionId: ID, path: "/shop", identity }).success).toBe(false);
});
