import { computed, type WritableComputedRef } from "vue";
import type { ThreadFilters } from "../shell/base/navigation/destinations.ts";
import type { Navigation } from "../shell/base/navigation/navigation.ts";
import { DATE_RANGES } from "../shell/services/threads/date-ranges.ts";
import type { HostFilters } from "../shell/services/threads/host-filters.ts";

export const DEFAULT_DATE = "14d";

type FiltersOptions = {
  navigation: Pick<Navigation, "location" | "navigate">;
  timeZone?: string | undefined;
};

/** What the threads page is narrowed to. All of it stands in the window's address, and nowhere else. */
export function useThreadListFilters({
  navigation,
  timeZone = Intl.DateTimeFormat().resolvedOptions().timeZone,
}: FiltersOptions) {
  const filters = computed((): ThreadFilters => {
    const { destination } = navigation.location.value;
    return (destination?.kind === "threads" && destination.filters) || {};
  });

  let patch: ThreadFilters | null = null;
  /** Everything that is changed at once is one step back in the window's history. */
  function change(fields: ThreadFilters): void {
    if (!patch) queueMicrotask(apply);
    patch = { ...patch, ...fields };
  }
  function apply(): void {
    const next = Object.entries({ ...filters.value, ...patch }).filter(([, value]) => value !== undefined);
    // Whoever types on has not been anywhere else meanwhile.
    const replace = Boolean(filters.value.search && patch?.search) && Object.keys(patch!).length === 1;
    patch = null;
    void navigation.navigate({ kind: "threads", filters: Object.fromEntries(next) }, { replace });
  }

  /** A filter as its control shows it; its usual value is not written down. */
  function filter<Key extends keyof ThreadFilters, Value>(
    key: Key,
    usual: Value,
    toFilter: (value: Value) => ThreadFilters[Key] = (value) => value as ThreadFilters[Key],
  ): WritableComputedRef<Value> {
    return computed({
      get: () => (filters.value[key] as Value | undefined) ?? usual,
      set: (value) => change({ [key]: value === usual ? undefined : toFilter(value) }),
    });
  }

  const date = filter("date", DEFAULT_DATE as string);
  const project = filter("project", "all" as string);
  const starred = filter("starred", false as boolean, (value) => value || undefined);
  const search = filter("search", "" as string, (text) => text || undefined);
  /** The usual range was nobody's choice, and what a person looks for is often older. */
  const range = computed(() => (search.value && date.value === DEFAULT_DATE ? "all" : date.value));
  const view = filter("view", "list" as "list" | "kanban", () => "kanban");

  return {
    search,
    boardState: filter("state", null as NonNullable<ThreadFilters["state"]> | null, (state) => state ?? undefined),
    showArchived: filter("archived", false as boolean, (value) => value || undefined),
    project,
    starred,
    date,
    /** From when the threads are that are listed. */
    range,
    view,
    hostFilters: computed(
      (): HostFilters => ({
        ...(project.value !== "all" && { projectId: project.value }),
        ...(starred.value && { starredOnly: true as const }),
        ...(DATE_RANGES.includes(range.value) && { dateRange: range.value }),
        timeZone,
        includePinnedOutsideDateRange: true,
      }),
    ),
    hasActiveFilters: computed(() => {
      const { search, state, archived, project: projectId, starred: isStarred } = filters.value;
      const isNarrowed = date.value !== DEFAULT_DATE && date.value !== "all";
      return Boolean(search || state || archived || projectId || isStarred || isNarrowed);
    }),
    resetPopoverFilters: () => change({ state: undefined, archived: undefined }),
    clearAll: () =>
      change({
        search: undefined,
        state: undefined,
        archived: undefined,
        project: undefined,
        starred: undefined,
        date: undefined,
      }),
  };
}
