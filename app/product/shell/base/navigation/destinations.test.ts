/*
 * Checks that a destination and its path translate into each other. The first table is read in
 * both directions; the last holds addresses that are normalised or refused, which have no way
 * back.
 */
import { expect, test } from "vitest";
import { parseQuery } from "vue-router";
import { type Destination, destinationPath, parseDestination } from "./destinations.ts";

function parse(route: string) {
  // A route without a question mark leaves `query` empty, which `parseQuery` turns into an empty
  // object.
  const [path, query = ""] = route.split("?");
  return parseDestination(path!, parseQuery(query));
}

// The text must match exactly when written, so the queries stand in the order in which
// `destinationPath` lists its keys: `search` before `archived` before `view`.
test.each<[string, Destination]>([
  ["/threads", { kind: "threads" }],
  [
    "/threads?search=a+b&archived=1&view=kanban",
    { kind: "threads", filters: { archived: true, view: "kanban", search: "a b" } },
  ],
  [
    "/threads?scope=mine&state=pr-open&project=p&starred=1&date=all",
    { kind: "threads", filters: { date: "all", starred: true, project: "p", state: "pr-open", scope: "mine" } },
  ],
  ["/thread/a%2Fb", { kind: "thread", threadId: "a/b" }],
  ["/new", { kind: "new-thread", projectId: null }],
  ["/new?folder=f", { kind: "new-thread", projectId: null, folder: "f" }],
  ["/new?project=p&prompt=Fix+%26+test%0Ait", { kind: "new-thread", projectId: "p", prompt: "Fix & test\nit" }],
  ["/settings/thread-defaults", { kind: "settings", section: "thread-defaults" }],
  ["/wiki", { kind: "feature", id: "wiki" }],
  ["/feature/settings%2Funknown", { kind: "feature", id: "settings/unknown" }],
])("%s is the path of its destination", (path, destination) => {
  expect(destinationPath(destination)).toBe(path);
  expect(parse(path)).toEqual(destination);
});

test("a thread's path leads to the anchor", () => {
  // Tested in one direction, as `parseDestination` receives no hash.
  expect(destinationPath({ kind: "thread", threadId: "t", anchor: "prompt-r" })).toBe("/thread/t#prompt-r");
});

test.each([
  ["/threads?archived=true&starred=yes&view=list&state=lost&search=", { kind: "threads" }],
  ["/forum/topic", { kind: "feature", id: "forum" }],
  ["/threads/", { kind: "threads" }],
  ["/", null],
  ["/setup", null],
  ["/thread", null],
  ["/thread/a/b", null],
  ["/thread/%ZZ", null],
  ["/wiki/page", null],
])("%s shows %o", (route, destination) => {
  // Strict, so that a `filters` key holding undefined fails: filters that are all invalid must
  // leave no key behind.
  expect(parse(route)).toStrictEqual(destination);
});
