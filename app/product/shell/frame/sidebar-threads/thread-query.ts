/*
 * Turns the search, scope, project and archived choice into two computed values: the request that
 * the list loads, and the destination that shows all matches. The request takes the search only
 * after a pause in typing, while the destination follows the text at once.
 */
import { computed, type MaybeRefOrGetter, type Ref, ref, toValue, watch } from "vue";
import type { Destination } from "../../base/navigation/destinations.ts";

const TYPING_PAUSE = 200;

/** What the sidebar asks the thread directory for, and the page that shows everything it would find. */
export function useSidebarThreadQuery(scope: Readonly<Ref<string>>, limit: MaybeRefOrGetter<number>) {
  const sidebarThreadSearch = ref("");
  /** The search once the person has paused typing. */
  const appliedSearch = ref("");
  const showArchivedSidebarSearch = ref(false);
  const sidebarProjectId = ref("");

  watch(
    sidebarThreadSearch,
    (typed, _before, onCleanup) => {
      const timer = setTimeout(() => {
        // Compared before the applied search is replaced, and trimmed: going from "d 12" to "d 12
        // " keeps the archived choice.
        if (typed.trim() !== appliedSearch.value) showArchivedSidebarSearch.value = false;
        appliedSearch.value = typed.trim();
      }, TYPING_PAUSE);
      onCleanup(() => clearTimeout(timer));
    },
    { flush: "sync" },
  );
  // Being sync, this clears the choice before the request's own watcher runs, so a new scope makes
  // one load and not a first one with the old choice.
  watch(
    scope,
    () => {
      showArchivedSidebarSearch.value = false;
    },
    { flush: "sync" },
  );

  const sidebarThreadRequest = computed(() => {
    const [search, showArchived, projectId] = [
      appliedSearch.value,
      showArchivedSidebarSearch.value,
      sidebarProjectId.value,
    ];
    const hostFilters = projectId ? { hostFilters: { projectId } } : {};
    return {
      // As a page, so that the answer tells whether there are more.
      query: {
        scope: scope.value,
        search,
        showArchived,
        limit: toValue(limit),
        keepsCurrent: true as const,
        page: {},
        ...hostFilters,
      },
      search,
      scope: scope.value,
      showArchived,
      projectId,
    };
  });

  // Archived threads are asked for only along with a search; an empty search or project is left
  // out of the filters.
  const viewAllDestination = computed((): Destination => {
    const search = sidebarThreadSearch.value.trim();
    const project = sidebarProjectId.value;
    return {
      kind: "threads",
      filters: {
        scope: scope.value,
        date: "all",
        ...(search && { search }),
        ...(search && showArchivedSidebarSearch.value && { archived: true }),
        ...(project && { project }),
      },
    };
  });

  return {
    sidebarThreadSearch,
    showArchivedSidebarSearch,
    sidebarProjectId,
    sidebarThreadRequest,
    viewAllDestination,
  };
}

export type SidebarThreadRequest = ReturnType<typeof useSidebarThreadQuery>["sidebarThreadRequest"]["value"];
