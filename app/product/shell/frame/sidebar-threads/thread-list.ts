import { computed, type Ref, ref, shallowRef, watch } from "vue";
import type { ThreadSummary } from "../../base/thread-summary.ts";
import { keepActivity } from "../../services/threads/thread-activity.ts";
import type { ThreadsService } from "../../services/threads/threads-service.ts";
import type { SidebarThreadRequest } from "./thread-query.ts";

/** What the sidebar lists, and the request that it answers. */
export type SidebarThreadList = {
  threads: readonly ThreadSummary[];
  /** There are threads beyond those listed. */
  hasMore: boolean;
  archivedMatchCount: number;
  appliedQuery: string;
  appliedScope: string;
  appliedShowArchived: boolean;
  appliedProjectId: string;
};

const NOTHING_LISTED: SidebarThreadList = {
  threads: [],
  hasMore: false,
  archivedMatchCount: 0,
  appliedQuery: "",
  appliedScope: "",
  appliedShowArchived: false,
  appliedProjectId: "",
};

/** Loads the list at once and with each change of the request. Only the newest request counts. */
export function useThreadList(
  directory: Pick<ThreadsService, "list">,
  request: Readonly<Ref<SidebarThreadRequest>>,
  onLoaded: (list: SidebarThreadList) => void,
) {
  const result = shallowRef(NOTHING_LISTED);
  const status = ref<"idle" | "pending" | "success" | "error">("idle");
  /** Why the last load failed; it stands until one succeeds. */
  const error = shallowRef<unknown>(null);
  let newest = 0;
  let settled = Promise.resolve();

  async function answer({ query, search, scope, showArchived, projectId }: SidebarThreadRequest, load: number) {
    try {
      const { threads, archivedMatchCount, nextCursor } = await directory.list(query);
      if (load !== newest) return;
      result.value = {
        threads: keepActivity(threads, result.value.threads),
        hasMore: Boolean(nextCursor),
        archivedMatchCount: archivedMatchCount ?? 0,
        appliedQuery: search,
        appliedScope: scope,
        appliedShowArchived: showArchived,
        appliedProjectId: projectId,
      };
      status.value = "success";
      error.value = null;
      onLoaded(result.value);
    } catch (failure) {
      if (load !== newest) return;
      result.value = NOTHING_LISTED;
      status.value = "error";
      error.value = failure;
    }
  }

  /** Ends when the newest load has, and never fails. */
  function load(): Promise<void> {
    const number = ++newest;
    status.value = "pending";
    settled = answer(request.value, number).then(() => (number === newest ? undefined : settled));
    return settled;
  }
  watch(request, load, { immediate: true });

  return {
    result,
    status,
    error,
    load,
    /** The listed threads, for changes that show before they are stored. */
    threads: computed({
      get: () => result.value.threads,
      set(threads) {
        result.value = { ...result.value, threads };
      },
    }),
  };
}
