import type { WikiPageSummary } from "#ipc/wiki.ts";
import { wikiParentPath } from "#lib/wiki/paths.ts";
import type { WikiSpaceState } from "./wiki-spaces.ts";

export type WikiTreeNode = { page: WikiPageSummary; children: readonly WikiTreeNode[] };

/** What a person may remember of a page, in lower case. It is put together once for each page, not with each letter. */
const remembered = new WeakMap<WikiPageSummary, string>();

function textOf(page: WikiPageSummary): string {
  let text = remembered.get(page);
  if (text === undefined) {
    text = [page.title, page.path, ...page.aliases, ...page.tags, page.excerpt].join("\n").toLowerCase();
    remembered.set(page, text);
  }
  return text;
}

/** Whether a page has all the words of a query. */
export function wikiPageMatcher(query: string): (page: WikiPageSummary) => boolean {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  return (page) => words.every((word) => textOf(page).includes(word));
}

const names = new Intl.Collator(undefined, { numeric: true });
const byTitle = (one: WikiPageSummary, other: WikiPageSummary) =>
  names.compare(one.title, other.title) || (one.path < other.path ? -1 : 1);
export const sortedByTitle = (pages: readonly WikiPageSummary[]): WikiPageSummary[] => pages.toSorted(byTitle);

const trees = new WeakMap<readonly WikiPageSummary[], readonly WikiTreeNode[]>();

/** The pages below each other. A query leaves those that match, with the pages above them. */
export function buildWikiPageTree(pages: readonly WikiPageSummary[], query = ""): readonly WikiTreeNode[] {
  let tree = trees.get(pages);
  if (!tree) {
    tree = wholeTree(pages);
    trees.set(pages, tree);
  }
  return query.trim() ? filtered(tree, wikiPageMatcher(query)) : tree;
}

function wholeTree(pages: readonly WikiPageSummary[]): readonly WikiTreeNode[] {
  const nodes = new Map(sortedByTitle(pages).map((page) => [page.path, { page, children: [] as WikiTreeNode[] }]));
  const roots: WikiTreeNode[] = [];
  for (const node of nodes.values()) {
    const parent = wikiParentPath(node.page.path);
    ((parent !== null && nodes.get(parent)?.children) || roots).push(node);
  }
  return roots;
}

function filtered(nodes: readonly WikiTreeNode[], matches: (page: WikiPageSummary) => boolean): WikiTreeNode[] {
  return nodes.flatMap(({ page, children }) => {
    const left = filtered(children, matches);
    return left.length > 0 || matches(page) ? [{ page, children: left }] : [];
  });
}

export type WikiSearchInput = {
  query: string;
  keys: readonly string[];
  states: ReadonlyMap<string, WikiSpaceState>;
  expanded: Readonly<Record<string, boolean>>;
  /** How the list of spaces itself was loaded. */
  listStatus: "idle" | "pending" | "success" | "error";
};

/** What a search over all spaces finds, and the sentence that says so. */
export function summarizeWikiSearch({ query, keys, states, expanded, listStatus }: WikiSearchInput) {
  const isSearching = query.trim() !== "";
  const listed = keys.map((key) => ({ key, state: states.get(key) }));
  const isLoading =
    listStatus === "idle" || listStatus === "pending" || listed.some(({ state }) => !state || state.loading);
  const hasFailed = listStatus === "error" || listed.some(({ state }) => state?.error);
  const matches = wikiPageMatcher(query);
  const count = isSearching
    ? listed.reduce((sum, { state }) => sum + (state?.pages.filter(matches).length ?? 0), 0)
    : 0;

  const spaces = listed.map(({ key, state }) => ({
    key,
    // While a space is read again its earlier pages stay, or the list would jump with each change.
    tree: buildWikiPageTree(state?.pages ?? [], query),
    isExpanded: isSearching || expanded[key] === true,
  }));
  return { isSearching, isLoading, hasFailed, count, spaces, status: isSearching ? statusText() : "" };

  function statusText(): string {
    const found = `${count} matching ${count === 1 ? "page" : "pages"}`;
    if (!isLoading && !hasFailed) return count > 0 ? `${found}.` : "No matching pages.";
    return [
      count > 0 ? `${found} so far.` : "Search incomplete.",
      isLoading && "Loading wiki pages…",
      hasFailed && "Some spaces could not be loaded.",
    ]
      .filter(Boolean)
      .join(" ");
  }
}
