/*
 * Counts the matches of a query in each file's diff text and steps through them, without needing
 * the lines to be drawn. A watch on pattern, files and layout fills the counts in slices;
 * position, total and labels derive from those counts and the current match. Only when a match is
 * to be shown is its index in the file turned into a side, a line and an ordinal. Counting and
 * placing must go through the same lines of the same layout, or the index would point to another
 * match.
 */
import { computed, type Ref, ref, shallowRef, watch } from "vue";
import type { DiffLayout } from "#kit/diff/diff-model.ts";
import type { DiffFileEntry } from "../model/diff-file-entry.ts";
import { type FileMatches, type FindMatch, stepFindMatch } from "./find-matches.ts";
import { diffSearchLines, searchedLines } from "./search-lines.ts";

/** The page goes on between two pieces of this length. */
const SLICE_MS = 8;

type FindOptions = {
  /**
   * Must be replaced to be noticed: the watch doesn't see an array that is changed in place.
   */
  files: Readonly<Ref<readonly DiffFileEntry[]>>;
  layout: Readonly<Ref<DiffLayout>>;
  /** The file that is being read: a search begins there. */
  currentFile: () => string | null;
  /** Brings a match into view. */
  show: (match: FoundPlace) => void;
};

/** A match with the line that it stands in, and which match of that line it is. */
export type FoundPlace = { key: string; side: "old" | "new"; line: number; ordinal: number };

export type FindController = ReturnType<typeof useFindController>;

/** The search through the diffs, drawn or not. */
export function useFindController({ files, layout, currentFile, show }: FindOptions) {
  const open = ref(false);
  const query = ref("");
  const counts = shallowRef<readonly FileMatches[]>([]);
  const current = shallowRef<FindMatch | null>(null);
  let bar: { focus(): void } | null = null;

  // The query is escaped, so that "a.b" finds only that text and not "axb". Null while closed or
  // empty, which empties the counts.
  const pattern = computed(() =>
    open.value && query.value ? new RegExp(query.value.replace(/[.*+?^${}()|[\]\\]/g, "\\$&"), "gi") : null,
  );
  const total = computed(() => counts.value.reduce((sum, { count }) => sum + count, 0));
  // Counted from 1 over all files: with counts of 2 and 3, index 1 in the second file is 2 + 1 + 1
  // = 4.
  const position = computed(() => {
    if (!current.value) return 0;
    const { key, index } = current.value;
    const before = counts.value.slice(
      0,
      counts.value.findIndex((file) => file.key === key),
    );
    return before.reduce((sum, { count }) => sum + count, 0) + index + 1;
  });

  // The search index holds the unified lines ready made. The split layout shows unchanged lines on
  // both sides, so they have to count twice.
  const textOf = (file: DiffFileEntry): string =>
    layout.value === "unified" ? file.searchIndex : diffSearchLines(file.diff, "split").join("\n");

  /** Only the newest count goes on. */
  let turn = 0;
  watch([pattern, files, layout], async ([wanted], [before]) => {
    const mine = ++turn;
    const found: FileMatches[] = [];
    let started = performance.now();
    for (const file of wanted ? files.value : []) {
      found.push({ key: file.key, count: countIn(textOf(file), wanted!) });
      if (performance.now() - started < SLICE_MS) continue;
      await new Promise((resolve) => setTimeout(resolve));
      // A later change has started its own count during the pause, and this one must not overwrite
      // it.
      if (mine !== turn) return;
      started = performance.now();
    }
    // Set before begin(), which reads the counts.
    counts.value = found;
    // Each new query makes a new RegExp object, so comparing identity tells a new pattern from new
    // files or another layout.
    if (wanted !== before) begin();
    else if (!found.some(({ key, count }) => key === current.value?.key && count > current.value.index)) {
      // The match is gone, so the next one becomes current, without scrolling to it. At index 4 of
      // a file that now has 3 matches, the step goes on to the first match of the next file that
      // has some.
      current.value = stepFindMatch(found, current.value, 1);
    }
  });

  function begin(): void {
    const start = counts.value.findIndex(({ key }) => key === currentFile());
    const ahead = counts.value.slice(Math.max(0, start));
    // With nothing from the current file onward, the search starts over at the first file.
    go(stepFindMatch(ahead, null, 1) ?? stepFindMatch(counts.value, null, 1));
  }

  function go(match: FindMatch | null): void {
    current.value = match;
    const place = match && placeOf(match);
    if (place) show(place);
  }

  // Walks the lines and takes off the matches of each: for index 3 and lines with 2, 0 and 3
  // matches, 1 is left at the third line, so its ordinal there is 1. Null when the file is gone,
  // the search is closed or the index lies past the last match.
  function placeOf({ key, index }: FindMatch): FoundPlace | null {
    const file = files.value.find((other) => other.key === key);
    if (!file || !pattern.value) return null;
    let left = index;
    for (const { text, side, line } of searchedLines(file.diff, layout.value)) {
      const count = countIn(text, pattern.value);
      if (left < count) return { key, side, line, ordinal: left };
      left -= count;
    }
    return null;
  }

  return {
    open,
    query,
    pattern,
    total,
    current,
    /** Where the current match stands; null when there is none. */
    currentPlace: computed(() => current.value && placeOf(current.value)),
    countLabel: computed(() => {
      if (!query.value) return "";
      return total.value > 0 ? `${position.value} of ${total.value}` : "No matches";
    }),
    announcement: computed(() => {
      if (!query.value) return "";
      return total.value > 0 ? `Match ${position.value} of ${total.value}` : "No matches in the changes";
    }),
    setQuery(text: string): void {
      query.value = text;
    },
    next: (): void => go(stepFindMatch(counts.value, current.value, 1)),
    previous: (): void => go(stepFindMatch(counts.value, current.value, -1)),
    start(): void {
      open.value = true;
      // On the first opening there may be no bar yet; setBar focuses it once it is there.
      bar?.focus();
    },
    close(): void {
      // The query stays, so opening again searches for it anew.
      open.value = false;
    },
    setBar(shown: { focus(): void } | null): void {
      bar = shown;
      shown?.focus();
    },
  };
}

/**
 * With a global pattern, match() returns all matches and starts from the beginning of the text, so
 * one pattern can serve many texts.
 */
const countIn = (text: string, pattern: RegExp): number => text.match(pattern)?.length ?? 0;
