import { editsText, keepsItsKeys } from "../../base/key-targets.ts";
import type { ThreadTabs } from "./thread-tabs.ts";

type ShortcutTabs = Pick<ThreadTabs, "select" | "close" | "move" | "newThread"> & {
  selection: Readonly<{ value: ThreadTabs["selection"]["value"] }>;
};

/** Runs the tab command of a key anywhere in the window; false when the key is none of these. */
export function handleTabShortcut(event: KeyboardEvent, tabs: ShortcutTabs): boolean {
  if (!(event.metaKey || event.ctrlKey) || event.isComposing || event.repeat) return false;
  // In a terminal Control+W deletes a word.
  if ((!event.metaKey && keepsItsKeys(event.target)) || editsText(event)) return false;
  const command = commandOf(event, tabs);
  if (!command) return false;
  event.preventDefault();
  event.stopImmediatePropagation();
  command();
  return true;
}

function commandOf({ key, altKey, shiftKey }: KeyboardEvent, tabs: ShortcutTabs): (() => void) | null {
  const { tabs: ids, active } = tabs.selection.value;
  const at = active === null ? -1 : ids.indexOf(active);
  const select = (id: string | undefined) => () => id !== undefined && tabs.select(id);
  const next = (step: number) => select(ids[(at + step + ids.length) % ids.length]);

  if (altKey) {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[key];
    return step && !shiftKey && active !== null ? () => tabs.move(active, at + step) : null;
  }
  if (shiftKey) {
    if (key === "[" || key === "{") return next(-1);
    return key === "]" || key === "}" ? next(1) : null;
  }
  if (key === "9") return select(ids.at(-1));
  if (/^[1-8]$/.test(key)) return select(ids[Number(key) - 1]);
  if (key.toLowerCase() === "t") return () => tabs.newThread();
  // Without an open tab the key closes the window, as it does everywhere.
  return key.toLowerCase() === "w" && active !== null ? () => tabs.close(active) : null;
}
