/*
 * Turns threads, commands, menu items and saved prompts into finder rows, each paired with the
 * text that query words are looked for in. Passage rows come without such text, since they were
 * found elsewhere. Row ids begin with their kind, which keeps a thread and a page with equal ids
 * apart, and paletteResults builds the same thread prefix to leave out passages of threads already
 * listed.
 */
import { PhBookmarkSimple } from "@phosphor-icons/vue";
import type { FinderRow } from "#kit/finder.ts";
import { shownTitle } from "#shared/product/thread-title.ts";
import type { PaletteCommand } from "../../base/app-chrome.ts";
import { keyName } from "../../base/key-names.ts";
import type { MenuItem } from "../../base/navigation/menus.ts";
import { boardStateStyle } from "../../base/status/board-state-style.ts";
import type { ThreadSummary } from "../../base/thread-summary.ts";
import type { FoundPassage } from "../../services/threads/thread-passages.ts";
import type { Searchable } from "./palette-query.ts";

export type SavedPrompt = { id: string; name: string; prompt: string };

function searchable(row: FinderRow, ...texts: (string | null | undefined)[]): Searchable<FinderRow> {
  // Lowercase, because findRows lowers the term and then compares with a plain includes. Null and
  // empty parts drop out.
  return { row, text: texts.filter(Boolean).join(" ").toLowerCase() };
}

export function threadRow(thread: ThreadSummary, open: () => unknown): Searchable<FinderRow> {
  const { id, projectName, projectSlug, latestPrompt, latestStatus, boardState } = thread;
  const { label: note, tone } = boardStateStyle(boardState);
  const label = shownTitle(thread);
  // A run that still waits or is being prepared counts as live too, not just one that streams.
  const live = latestStatus === "streaming" || latestStatus === "queued" || latestStatus === "preparing";
  // The fixed words fit every thread, so "conversation" lists them all, while the id lets a pasted
  // thread id find its thread.
  return searchable(
    { id: `thread:${id}`, label, note, tone, live, onSelect: open },
    "thread: threads conversation session",
    label,
    projectName,
    projectSlug,
    latestPrompt,
    id,
    id.slice(0, 8),
  );
}

/** A thread by what was said in it. It was found already, so no query is matched against it. */
export function passageRow({ thread, passage }: FoundPassage, open: () => unknown): FinderRow {
  const { tone } = boardStateStyle(thread.boardState);
  // The pieces are joined without a separator, so any space between them has to be in their own
  // text.
  const description = passage.map(({ text }) => text).join("");
  return { id: `passage:${thread.id}`, label: shownTitle(thread), tone, description, onSelect: open };
}

/**
 * Also called by rowForKey, which takes the row alone and so runs the same command for a key as
 * for a click.
 */
export function actionRow(command: PaletteCommand): Searchable<FinderRow> {
  const { id, label, icon, hint, description, keywords, shortcut, run } = command;
  return searchable(
    {
      id: `action:${id}`,
      label,
      icon,
      hint,
      description,
      keys: shortcut && keyName("option", shortcut),
      onSelect: run,
    },
    "action: command current thread",
    label,
    keywords,
    id,
  );
}

export function pageRow(item: MenuItem, current: boolean, open: () => unknown): Searchable<FinderRow> {
  const { id, label, icon, keywords, description } = item;
  return searchable({ id: `page:${id}`, label, icon, current, onSelect: open }, "page:", label, keywords, description);
}

export function promptRow({ id, name, prompt }: SavedPrompt, use: () => unknown): Searchable<FinderRow> {
  const row = { id: `prompt:${id}`, label: name, icon: PhBookmarkSimple, description: prompt, onSelect: use };
  return searchable(row, "saved prompts", name, prompt);
}
