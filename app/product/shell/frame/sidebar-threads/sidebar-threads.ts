import { tryOnMounted, useDocumentVisibility, useIntervalFn, useStorage } from "@vueuse/core";
import { computed, onScopeDispose, type Ref, ref, watch } from "vue";
import type { AppChrome } from "../../base/app-chrome.ts";
import { joinRefreshes } from "../../base/joined-refresh.ts";
import type { Navigation } from "../../base/navigation/navigation.ts";
import { useWindowFocus } from "../../services/host/window-focus.ts";
import { isWorking } from "../../services/threads/thread-activity.ts";
import type { ThreadsService } from "../../services/threads/threads-service.ts";
import { followDirectory } from "./directory-follower.ts";
import { useProjectChoices } from "./project-choices.ts";
import { useThreadList } from "./thread-list.ts";
import { useThreadOnScreen } from "./thread-on-screen.ts";
import { useSidebarThreadQuery } from "./thread-query.ts";

const LIMIT = 25;
/** So many more are listed at a time when the person goes on from there. */
const MORE = 100;
/** A list older than this is read again when the person comes back to the window or goes elsewhere in it. */
const STALE_MS = 60_000;
/** Changes are told by the directory; this only makes sure of the end of a run. */
const POLL_MS = 30_000;

export type SidebarThreadsOptions = {
  directory: Pick<ThreadsService, "scopes" | "list" | "get" | "projects" | "changes">;
  navigation: Pick<Navigation, "location">;
  layout: Pick<AppChrome, "shell">;
  /** Whether the window keeps working while nobody sees it. */
  liveWhileHidden: () => boolean;
  /** `started` changes with each thread that was started from it. */
  quickThread?: { started: Readonly<Ref<unknown>> } | undefined;
  visibility?: Readonly<Ref<DocumentVisibilityState>>;
  focused?: Readonly<Ref<boolean>>;
  storage?: Storage;
};

/** The threads that the sidebar lists, kept up to date for as long as it is there. */
export function useSidebarThreads({
  directory,
  navigation,
  layout: { shell },
  liveWhileHidden,
  quickThread,
  visibility = useDocumentVisibility(),
  focused = useWindowFocus(),
  storage = localStorage,
}: SidebarThreadsOptions) {
  const scopeOptions = directory.scopes;
  const defaultScope = computed(
    () => (scopeOptions.value.find(({ isDefault }) => isDefault) ?? scopeOptions.value[0])?.value ?? "",
  );
  const threadScope = useStorage("tarn:sidebar-thread-scope", defaultScope.value, storage, {
    initOnMounted: true,
    writeDefaults: false,
  });
  watch(
    [scopeOptions, threadScope],
    () => {
      const isOffered = scopeOptions.value.some(({ value }) => value === threadScope.value);
      if (scopeOptions.value.length > 0 && !isOffered) threadScope.value = defaultScope.value;
    },
    { immediate: true },
  );

  const limit = ref(LIMIT);
  const { sidebarThreadRequest, ...query } = useSidebarThreadQuery(threadScope, limit);
  const { projectChoices, remember } = useProjectChoices(directory.projects, query.sidebarProjectId, storage);
  let freshAt = Number.NEGATIVE_INFINITY;
  const { result, threads, status, error, load } = useThreadList(directory, sidebarThreadRequest, (list) => {
    freshAt = Date.now();
    // A list that could not be loaded tells nothing of the projects.
    remember(list);
  });
  const pending = computed(() => status.value === "pending");

  // What the person looks for here hides no thread from the rest of the window, which tells of any that needs them.
  const isNarrowed = () => Boolean(result.value.appliedQuery || result.value.appliedProjectId);
  const publishNewest = joinRefreshes(async () => {
    const query = { ...sidebarThreadRequest.value.query, search: "", showArchived: false, hostFilters: {} };
    // Until it can be read, the window goes by the threads that it knows.
    const newest = await directory.list(query).catch(() => null);
    if (newest && isNarrowed()) shell.publishSidebarThreads(newest.threads);
  });
  const refresh = joinRefreshes(async () => {
    await load();
    if (isNarrowed()) void publishNewest();
  });

  // That the list is empty while it can't be read says nothing of the threads.
  watch(threads, (listed) => error.value || isNarrowed() || shell.publishSidebarThreads(listed), { immediate: true });
  watch(status, (now) => (now === "success" || now === "error") && shell.markSidebarThreadsSettled());
  tryOnMounted(() => shell.setSidebarRefresh(refresh));
  onScopeDispose(() => shell.setSidebarRefresh(null));

  const hidden = computed(() => visibility.value === "hidden" && !liveWhileHidden());
  followDirectory({ directory, threads, hidden, refresh, emit: shell.emitThreadActivity });
  watch([() => navigation.location.value.key, focused], ([key, hasFocus], [keyBefore]) => {
    if ((hasFocus || key !== keyBefore) && Date.now() - freshAt > STALE_MS) void refresh();
  });
  const polling = useIntervalFn(() => !hidden.value && refresh(), POLL_MS, { immediate: false });
  watch(
    () => threads.value.some(isWorking),
    (someWork) => (someWork ? polling.resume() : polling.pause()),
    { immediate: true },
  );
  if (quickThread) watch(quickThread.started, refresh);

  return {
    scopeOptions,
    threadScope,
    ...query,
    projectChoices,
    result,
    recentThreads: threads,
    pending,
    error,
    refresh,
    showMore(): void {
      limit.value += MORE;
    },
    ...useThreadOnScreen({ directory, location: navigation.location, threads, loading: pending }),
    /** The person has the window in front of them. */
    pageActive: computed(() => visibility.value === "visible" && focused.value),
  };
}
