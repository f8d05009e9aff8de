import { computed, onScopeDispose, ref } from "vue";
import type { ThreadCollaboration } from "../../transcript/collaboration/thread-collaboration.ts";
import type { FindMatch } from "../../workspace/changes/find/find-matches.ts";
import { useFindKeys } from "./find-keys.ts";
import { type FindScope, useMatchSearch } from "./match-search.ts";
import { type SearchedPage, useMatchView } from "./match-view.ts";
import { findPattern } from "./plain-text.ts";
import { useSearchedEntries } from "./searched-entries.ts";

export type ThreadFind = ReturnType<typeof useThreadFind>;

type ThreadFindOptions = SearchedPage & {
  comments: Pick<ThreadCollaboration, "entries" | "repliesOf">;
  /** Gives the focus to where one goes on in the thread. */
  goOn(): void;
};

/** The search through the whole thread, also through what is folded away or not drawn. */
export function useThreadFind({ comments, goOn, ...page }: ThreadFindOptions) {
  const { open, scroll, pane } = page;
  const isOpen = ref(false);
  const query = ref("");
  const scope = ref<FindScope>("conversation");
  /** What a link led to: the search begins there, wherever the page could scroll to. */
  let linked: { words: string; runId: string } | null = null;
  const pattern = computed(() => (isOpen.value && query.value.trim() ? findPattern(query.value) : null));

  const { entries, unreadCount, failedCount } = useSearchedEntries({
    open,
    comments,
    isWanted: computed(() => pattern.value !== null),
    visible: pane.visible,
  });
  const matches = useMatchSearch({
    entries,
    pattern,
    scope,
    topRunId: () => (query.value === linked?.words ? linked.runId : scroll.topRun()?.runId),
    go,
    draw: () => view.draw(),
  });
  const { total, position, outsideScope } = matches;
  const view = useMatchView(page, { ...matches, pattern });

  function go(match: FindMatch | null): void {
    matches.current.value = match;
    void view.show(match);
  }
  const step = (direction: 1 | -1) => go(matches.step(direction));

  let bar: { focus(): void } | null = null;
  function start(): void {
    isOpen.value = true;
    bar?.focus();
  }
  function close(): void {
    isOpen.value = false;
    matches.clear();
    view.clear();
  }
  onScopeDispose(close);
  useFindKeys(page, { isOpen: () => isOpen.value, start, step });

  /** What there is to say of the matches, in as many words as there is room for. */
  const told = (found: string, none: string) => {
    if (!pattern.value) return "";
    if (total.value > 0) return found;
    return unreadCount.value > 0 ? "Searching…" : none;
  };
  return {
    isOpen,
    query,
    total,
    scope,
    outsideScope,
    countLabel: computed(() => told(`${position.value} of ${total.value.toLocaleString()}`, "No matches")),
    announcement: computed(() => told(`Match ${position.value} of ${total.value}`, "No matches in this thread")),
    unreadCount,
    failedCount,
    readAgain: (): void => open.loadAllTranscripts(),
    unfold: view.unfold,
    setScope(wanted: FindScope): void {
      scope.value = wanted;
    },
    setBar(shown: { focus(): void } | null): void {
      bar = shown;
      shown?.focus();
    },
    start,
    startFrom(words: string, runId: string): void {
      close(); // The same words may be shown at another place.
      linked = { words, runId };
      query.value = words;
      start();
    },
    next: (): void => step(1),
    previous: (): void => step(-1),
    close(): void {
      close();
      goOn();
    },
  };
}
