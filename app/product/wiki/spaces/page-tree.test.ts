/*
 * Checks the page tree and the search summary on one small set of pages. Trees are reduced to
 * nested paths, so that an expectation shows order and depth at once.
 */
import { expect, test } from "vitest";
import type { WikiPageSummary } from "#ipc/wiki.ts";
import { buildWikiPageTree, summarizeWikiSearch, type WikiTreeNode } from "./page-tree.ts";

const page = (path: string, title = path) =>
  ({ path, title, aliases: [], tags: [], excerpt: "" }) as unknown as WikiPageSummary;
/**
 * The child comes before its parents, since the order of the list must not matter. "x/y" has no
 * page "x" above it and becomes a root, and "z" sorts by its title, between "a" and "x/y".
 */
const pages = [page("a/b/c", "Needle"), page("a"), page("a/b"), page("x/y"), page("z", "A first one")];

const drawn = (nodes: readonly WikiTreeNode[]): unknown[] =>
  nodes.map((node) => (node.children.length > 0 ? [node.page.path, drawn(node.children)] : node.page.path));

test("pages stand below each other, by their titles, and a search keeps what leads to a match", () => {
  expect(drawn(buildWikiPageTree(pages))).toEqual([["a", [["a/b", ["a/b/c"]]]], "z", "x/y"]);
  // Neither "a" nor "a/b" matches, but both stay because "a/b/c" below them does.
  expect(drawn(buildWikiPageTree(pages, " NEEDLE "))).toEqual([["a", [["a/b", ["a/b/c"]]]]]);
});

// "a" finds four: three by their paths and "z" by its title "A first one". A blank query is no
// search, so its status is empty.
test.for([
  [{ query: "needle" }, "1 matching page."],
  [{ query: "a" }, "4 matching pages."],
  [{ query: "none" }, "No matching pages."],
  [{ query: " " }, ""],
  [{ query: "none", loading: true }, "Search incomplete. Loading wiki pages…"],
  [
    { query: "needle", loading: true, error: true },
    "1 matching page so far. Loading wiki pages… Some spaces could not be loaded.",
  ],
] as const)("%o", ([{ query, ...other }, status]) => {
  // The finished space holds all the pages, while the empty one carries the loading and error
  // flags. Thus a count can stand beside an incomplete search.
  const states = new Map([
    ["org", { pages, head: null, loading: false, error: false }],
    ["p", { pages: [], head: null, loading: "loading" in other, error: "error" in other }],
  ]);
  const summary = summarizeWikiSearch({ query, keys: ["org", "p"], states, expanded: {}, listStatus: "success" });
  expect(summary.status).toBe(status);
});
