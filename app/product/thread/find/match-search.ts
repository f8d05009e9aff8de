import { watchThrottled } from "@vueuse/core";
import { computed, type Ref, ref, shallowRef, watch } from "vue";
import { type FileMatches, type FindMatch, stepFindMatch } from "../../workspace/changes/find/find-matches.ts";
import { createThreadFindIndex, type SearchDocument, type SearchEntry, type SearchKind } from "./find-index.ts";

/** Whether the search also looks into what agents called and thought. */
export type FindScope = "conversation" | "everything";

const WORK: ReadonlySet<SearchKind> = new Set(["reasoning", "tool-name", "tool-args", "tool-result"]);
/** The page goes on between two pieces of this length. */
const SLICE_MS = 8;
const REFRESH_MS = 500;

type Options = {
  entries: Readonly<Ref<readonly SearchEntry[]>>;
  pattern: Readonly<Ref<RegExp | null>>;
  scope: Readonly<Ref<FindScope>>;
  /** The turn at the top of the view. */
  topRunId(): string | undefined;
  /** Leads to a match, or to none; without one that changed, `draw` is enough. */
  go(match: FindMatch | null): void;
  draw(): void;
};

/** Keeps the matches of a thread's texts, in the order in which they are read. */
export function useMatchSearch({ entries, pattern, scope, topRunId, go, draw }: Options) {
  const counts = shallowRef<readonly FileMatches[]>([]);
  const outsideScope = ref(0);
  const current = shallowRef<FindMatch | null>(null);
  const index = createThreadFindIndex();
  let documents: ReadonlyMap<string, SearchDocument> = new Map();

  const total = computed(() => counts.value.reduce((sum, { count }) => sum + count, 0));
  const position = computed(() => {
    const { key, index: within } = current.value ?? { key: null, index: 0 };
    const at = counts.value.findIndex((found) => found.key === key);
    return at < 0 ? 0 : counts.value.slice(0, at).reduce((sum, { count }) => sum + count, within + 1);
  });

  /** The match that has this place among all of them, or the last one. */
  function matchAt(place: number): FindMatch | null {
    let left = Math.min(place, total.value - 1);
    for (const { key, count } of counts.value) {
      if (left < count) return { key, index: left };
      left -= count;
    }
    return null;
  }

  /** The first match from what is in view on, else the first of all. */
  function firstMatch(): FindMatch | null {
    const runIds = entries.value.flatMap((entry) => (entry.kind === "run" ? [entry.id] : []));
    const top = runIds.indexOf(topRunId() ?? "");
    const ahead = counts.value.filter(({ key }) => runIds.indexOf(documents.get(key)!.entryId) >= top);
    return stepFindMatch(ahead, null, 1) ?? stepFindMatch(counts.value, null, 1);
  }

  /** Only the newest search goes on. */
  let turn = 0;
  /** What the matches that are known match. */
  let matched: RegExp | null = null;
  async function search(): Promise<void> {
    const mine = ++turn;
    const wanted = pattern.value;
    const found: FileMatches[] = [];
    const holding = new Map<string, SearchDocument>();
    let outside = 0;
    let started = performance.now();
    for (const entry of wanted ? entries.value : []) {
      for (const document of index.documentsOf(entry)) {
        const count = document.text.match(wanted!)?.length ?? 0;
        if (count === 0) continue;
        if (scope.value === "conversation" && WORK.has(document.kind)) {
          outside += count;
          continue;
        }
        found.push({ key: document.key, count });
        holding.set(document.key, document);
      }
      if (performance.now() - started < SLICE_MS) continue;
      await new Promise((resolve) => setTimeout(resolve));
      if (mine !== turn) return;
      started = performance.now();
    }
    const before = position.value - 1;
    counts.value = found;
    documents = holding;
    outsideScope.value = outside;
    const isNew = wanted !== matched;
    matched = wanted;
    if (isNew || before < 0) return go(firstMatch());
    const same = found.find(({ key }) => key === current.value?.key);
    if (same && same.count > current.value!.index) return draw();
    go(matchAt(before)); // It has gone.
  }
  watch([pattern, scope], () => void search());
  watchThrottled(entries, () => pattern.value && search(), { throttle: REFRESH_MS });

  return {
    current,
    total,
    /** The place of the current match among all, from 1 on. */
    position,
    outsideScope,
    documentOf: (match: FindMatch | null) => (match ? documents.get(match.key) : undefined),
    /** Those in which something was found, in their order. */
    documents: (): readonly SearchDocument[] => [...documents.values()],
    step: (direction: 1 | -1): FindMatch | null => stepFindMatch(counts.value, current.value, direction),
    clear(): void {
      turn++;
      counts.value = [];
      current.value = null;
      outsideScope.value = 0;
    },
  };
}
