import type { FinderGroup, FinderRow } from "#kit/finder.ts";
import type { PaletteCommand } from "../../base/app-chrome.ts";
import { keyName } from "../../base/key-names.ts";
import { findRows, type PaletteScope, parsePaletteQuery, type Searchable } from "./palette-query.ts";
import { actionRow } from "./palette-rows.ts";

/** Beyond this many a person types another word. */
const MOST_THREADS = 50;
/** The first threads have a key each. */
const THREADS_WITH_KEYS = 9;

export type PaletteRows = {
  threads: readonly Searchable<FinderRow>[];
  /** What was said of the query, by thread. */
  passages: ReadonlyMap<string, FinderRow>;
  /** The threads are on their way for the first time. */
  loading: boolean;
  actions: readonly Searchable<FinderRow>[];
  pages: readonly Searchable<FinderRow>[];
  prompts: readonly Searchable<FinderRow>[];
};

export type PaletteResults = {
  /** Threads on one side, everything else on the other. */
  columns: FinderGroup[][];
  threads: FinderRow[];
  /** The row that answers the query best. */
  best: string | undefined;
};

export function paletteResults(query: string, rows: PaletteRows): PaletteResults {
  const { scope, term } = parsePaletteQuery(query);
  const among = (own: PaletteScope | null, found: readonly Searchable<FinderRow>[]) =>
    scope === null || scope === own ? findRows(found, term) : [];
  const threads = among("thread", rows.threads).slice(0, MOST_THREADS);
  const actions = among("action", rows.actions);
  const pages = among("page", rows.pages);
  const prompts = among(null, rows.prompts);

  const ranked = [...threads, ...actions, ...pages, ...prompts];
  const highest = Math.max(...ranked.map(({ rank }) => rank));
  const threadRows = threads.map(({ row }, index) =>
    index < THREADS_WITH_KEYS ? { ...row, keys: keyName("option", String(index + 1)) } : row,
  );
  const shown = new Set(threads.map(({ row }) => row.id));
  const passages = [...rows.passages].filter(([threadId]) => !shown.has(`thread:${threadId}`));
  const group = (name: string, found: { row: FinderRow }[]) => ({ name, rows: found.map(({ row }) => row) });
  return {
    columns: [
      [
        { name: "Threads", rows: threadRows, loading: rows.loading && (scope === null || scope === "thread") },
        { name: "Passages in threads", rows: passages.map(([, row]) => row) },
      ],
      [group("Actions", actions), group("Pages", pages), group("Saved prompts", prompts)],
    ],
    threads: threadRows,
    best: ranked.find(({ rank }) => rank === highest)?.row.id,
  };
}

/**
 * What Alt with a key chooses: one of the first threads shown, or an action. The key goes by its place on the keyboard,
 * since with Option a Mac writes other characters.
 */
export function rowForKey(
  code: string,
  threads: readonly FinderRow[],
  commands: readonly PaletteCommand[],
): FinderRow | undefined {
  const key = /^(?:Key|Digit)(.)$/.exec(code)?.[1]?.toLowerCase();
  if (!key) return undefined;
  if (key >= "1" && key <= "9") return threads[Number(key) - 1];
  const command = commands.find(({ shortcut }) => shortcut?.toLowerCase() === key);
  return command && actionRow(command).row;
}
