import { isComposing } from "../editor/recall-keys.ts";

/** The keys that belong to an open list while the person writes. */
const KEYS = ["ArrowDown", "ArrowUp", "Enter", "Tab", "Escape"] as const;
export type ListKey = (typeof KEYS)[number];

/** The key for an open list; null for one that is the editor's, such as Shift+Enter. */
export function listKey(event: KeyboardEvent): ListKey | null {
  if (isComposing(event) || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return null;
  return KEYS.find((key) => key === event.key) ?? null;
}

/** The next place in a list without ends. */
export const stepped = (index: number, key: "ArrowDown" | "ArrowUp", count: number): number =>
  (index + (key === "ArrowDown" ? 1 : -1) + count) % count;
