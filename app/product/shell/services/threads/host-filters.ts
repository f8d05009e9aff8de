import { z } from "zod";
import type { ThreadSummary } from "../../base/thread-summary.ts";
import { dateRangeTest } from "./date-ranges.ts";

const text = z.string().min(1).optional().catch(undefined);
const flag = z.literal(true).optional().catch(undefined);

const hostFiltersSchema = z.object({
  projectId: text,
  starredOnly: flag,
  dateRange: text,
  timeZone: text,
  /** Pinned threads stay, however old they are. */
  includePinnedOutsideDateRange: flag,
});
/** What the threads page narrows its list by, beside the search. */
export type HostFilters = Partial<z.infer<typeof hostFiltersSchema>>;

/** The filters in any value; a field of the wrong form filters nothing. */
export function normalizeHostFilters(value: unknown): HostFilters {
  const filters = hostFiltersSchema.safeParse(value).data ?? {};
  return Object.fromEntries(Object.entries(filters).filter(([, filter]) => filter !== undefined));
}

/** The test that a listed thread has to pass. A date range looks at when the thread was last updated. */
export function hostFilterTest(filters: HostFilters, now = new Date()): (thread: ThreadSummary) => boolean {
  const { projectId, starredOnly, dateRange, timeZone, includePinnedOutsideDateRange } = filters;
  const isInRange = dateRange ? dateRangeTest(dateRange, { now, timeZone }) : () => true;
  return (thread) =>
    (!projectId || thread.projectId === projectId) &&
    (!starredOnly || thread.isStarred) &&
    ((includePinnedOutsideDateRange && thread.isPinned) || isInRange(thread.updatedAt));
}
