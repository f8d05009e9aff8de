/*
 * Holds the state of a file search and fills it through the two search functions it is given.
 * Typing leads to a delayed search, while opening, closing or changing the mode clears the results
 * and searches at once. Each run takes a number from a shared counter, and an answer that is no
 * longer current changes no results.
 */
import { useDebounceFn } from "@vueuse/core";
import { ref, shallowRef, watch } from "vue";
import type { FileEntry, WorkspaceSearchReply, WorkspaceTextSearchResult } from "#ipc/workspace.ts";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";

const TYPING_MS = 120;
const WAKING_MS = 2_000;

export type SearchMode = "files" | "text";
export type TextMatch = Extract<WorkspaceTextSearchResult, { status: "ok" }>["matches"][number];

export type SearchState = "ready" | "not-materialized" | "reviving";

type SearchOptions = {
  searchFiles: (query: string) => Promise<WorkspaceSearchReply | { status: "reviving" }>;
  searchText: (query: string) => Promise<WorkspaceTextSearchResult>;
};

/** Finds files by name, and places in them by their text. Only the answer to what is typed now counts. */
export function useWorkspaceSearch({ searchFiles, searchText }: SearchOptions) {
  const open = ref(false);
  const mode = ref<SearchMode>("files");
  const query = ref("");
  const files = shallowRef<readonly FileEntry[]>([]);
  const matches = shallowRef<readonly TextMatch[]>([]);
  const state = ref<SearchState>("ready");
  const truncated = ref(false);
  const loading = ref(false);
  const error = ref<string | null>(null);
  let request = 0;

  function clear(): void {
    files.value = [];
    matches.value = [];
    truncated.value = false;
  }

  async function search(): Promise<void> {
    // Counted before the early return, so that closing the search or emptying the field also
    // outdates a request that is still under way.
    const mine = ++request;
    const wanted = query.value.trim();
    const inText = mode.value === "text";
    error.value = null;
    if (!open.value || !wanted) {
      clear();
      loading.value = false;
      return;
    }
    loading.value = true;
    // The number alone isn't enough: when "hat" is typed after a search for "ha", the counter
    // stays the same until the typing delay is over, and an answer to "ha" may arrive in between.
    const isCurrent = () => mine === request && open.value && query.value.trim() === wanted;
    try {
      const reply = inText ? await searchText(wanted) : await searchFiles(wanted);
      if (!isCurrent()) return;
      clear();
      if (reply.status !== "ok") {
        state.value = reply.status;
        // Asks again two seconds after each such answer. A newer search, another text or closing
        // ends the chain.
        if (reply.status === "reviving") setTimeout(() => isCurrent() && search(), WAKING_MS);
        return;
      }
      state.value = "ready";
      if ("matches" in reply) {
        matches.value = reply.matches;
        truncated.value = reply.truncated;
      } else {
        files.value = reply.entries;
        // For names, a scan that stopped at its limit counts as truncated too, since there may be
        // matches it never reached.
        truncated.value = reply.truncated || reply.scanLimitHit;
      }
    } catch (failure) {
      if (!isCurrent()) return;
      clear();
      error.value = failureMessage(failure, inText ? "Text search failed." : "File search failed.");
    } finally {
      // If the text has changed meanwhile, the watcher on the query has already set loading for
      // the next search, and this older one must not end it.
      if (mine === request && query.value.trim() === wanted) loading.value = false;
    }
  }
  const searchSoon = useDebounceFn(search, TYPING_MS);
  watch(query, (text) => {
    // Set before the delay, so the wait for the typing to pause already counts as loading.
    loading.value = text.trim() !== "";
    void searchSoon();
  });
  watch([open, mode], () => {
    clear();
    void search();
  });

  return {
    open,
    mode,
    query,
    files,
    matches,
    state,
    truncated,
    loading,
    error,
    search,
    /** Without a text the last one stands there. */
    start(wanted: SearchMode, text = query.value): void {
      mode.value = wanted;
      query.value = text;
      open.value = true;
    },
  };
}
