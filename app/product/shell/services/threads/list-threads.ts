import type { LocalThreadSummary } from "#ipc/threads.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import type { ThreadBoardState } from "#shared/product/thread-vocabulary.ts";
import type { ThreadSummary } from "../../base/thread-summary.ts";
import { type HostFilters, hostFilterTest, normalizeHostFilters } from "./host-filters.ts";
import { toThreadSummary } from "./to-thread-summary.ts";

export type ThreadListQuery = {
  search: string;
  showArchived: boolean;
  boardState?: ThreadBoardState | undefined;
  hostFilters?: HostFilters | undefined;
  limit: number;
  /** Places in the list, as decimal texts. */
  /** Those that are pinned, at work or wait for the person come with the others, however far down they stand. */
  keepsCurrent?: true;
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
  const { showArchived, boardState, hostFilters, limit, keepsCurrent, page } = query;
  const search = query.search.trim().toLowerCase();
  const passesHostFilters = hostFilterTest(normalizeHostFilters(hostFilters), now);
  const isAsked = (thread: ThreadSummary) =>
    // A thread that the search names by its id is shown wherever it stands.
    thread.id.toLowerCase() === search ||
    ((showArchived || !thread.archivedAt) &&
      (!boardState || thread.boardState === boardState) &&
      passesHostFilters(thread));

  const start = wholeNumber(page?.cursor);
  const end = start + limit;
  const until = page?.until === undefined ? Number.POSITIVE_INFINITY : wholeNumber(page.until);
  /** Up to the page's end and one more, which tells whether another page follows. The rest need not be converted. */
  const found: ThreadSummary[] = [];
  const current: ThreadSummary[] = [];
  for (const record of records) {
    const isComplete = found.length >= Math.min(end + 1, until);
    if (isComplete && !keepsCurrent) break;
    const isKept = keepsCurrent && found.length >= end && isCurrent(record);
    if ((isComplete && !isKept) || !matchesSearch(record, search)) continue;
    const thread = toThreadSummary(record);
    if (!isAsked(thread)) continue;
    if (!isComplete) found.push(thread);
    if (isKept) current.push(thread);
  }
  return {
    threads: [...found.slice(start, end), ...current],
    applied: query,
    archivedMatchCount: null,
    ...(page && { nextCursor: found.length > end ? String(end) : null }),
  };
}

function isCurrent({ isPinned, latestRun }: LocalThreadSummary): boolean {
  if (isPinned || !latestRun) return isPinned === true;
  const { status, pendingAsk, attention } = latestRun;
  return Boolean(pendingAsk) || (status === "done" && Boolean(attention)) || !hasEnded(status);
}

function matchesSearch({ id, title, projectName, latestRun }: LocalThreadSummary, search: string): boolean {
  if (!search || id.toLowerCase() === search) return true;
  return [title, projectName, latestRun?.prompt ?? ""].some((text) => text.toLowerCase().includes(search));
}

/** The number in a text, or 0 when it holds anything else. */
function wholeNumber(text = ""): number {
  return /^\d+$/.test(text) ? Number(text) : 0;
}
