import type { LocalThreadSummary } from "#ipc/threads.ts";
import type { ThreadBoardState } from "#shared/product/thread-vocabulary.ts";
import { type HostFilters, hostFilterTest, normalizeHostFilters } from "./host-filters.ts";
import type { ThreadSummary } from "./thread-summary.ts";
import { toThreadSummary } from "./to-thread-summary.ts";

export type ThreadListQuery = {
  search: string;
  showArchived: boolean;
  boardState?: ThreadBoardState | undefined;
  hostFilters?: HostFilters | undefined;
  limit: number;
  /** Places in the list, as decimal texts. */
  page?: { cursor?: string | undefined; until?: string | undefined } | undefined;
};

export type ThreadList<Query extends ThreadListQuery = ThreadListQuery> = {
  threads: ThreadSummary[];
  /** The query that this answers. */
  applied: Query;
  archivedMatchCount: null;
  /** Only for a page; null after the last one. */
  nextCursor?: string | null;
};

/** The threads that a query asks for, in the controller's order. */
export function listThreads<Query extends ThreadListQuery>(
  records: readonly LocalThreadSummary[],
  query: Query,
  now?: Date,
): ThreadList<Query> {
  const { showArchived, boardState, hostFilters, limit, page } = query;
  const search = query.search.trim().toLowerCase();
  const passesHostFilters = hostFilterTest(normalizeHostFilters(hostFilters), now);
  const found = records
    .filter((thread) => matchesSearch(thread, search))
    .map(toThreadSummary)
    .filter(
      (thread) =>
        // A thread that the search names by its id is shown wherever it stands.
        thread.id.toLowerCase() === search ||
        ((showArchived || !thread.archivedAt) &&
          (!boardState || thread.boardState === boardState) &&
          passesHostFilters(thread)),
    );

  const answer = { applied: query, archivedMatchCount: null };
  if (!page) return { ...answer, threads: found.slice(0, limit) };
  const start = wholeNumber(page.cursor);
  const last = Math.min(found.length, page.until === undefined ? found.length : wholeNumber(page.until));
  const end = Math.min(last, start + limit);
  return { ...answer, threads: found.slice(start, end), nextCursor: end < last ? String(end) : null };
}

function matchesSearch({ id, title, projectName, latestRun }: LocalThreadSummary, search: string): boolean {
  if (!search || id.toLowerCase() === search) return true;
  return [title, projectName, latestRun?.prompt ?? ""].some((text) => text.toLowerCase().includes(search));
}

/** The number in a text, or 0 when it holds anything else. */
function wholeNumber(text = ""): number {
  return /^\d+$/.test(text) ? Number(text) : 0;
}
