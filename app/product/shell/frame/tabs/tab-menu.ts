/*
 * Builds the menu entries of one tab from the selection as it stands when called; choosing an
 * entry calls back into the navigation.
 */
import type { MenuEntry } from "#kit/menu.ts";
import { keyName } from "../../base/key-names.ts";
import type { ThreadTabs } from "./thread-tabs.ts";

/** What can be done with a tab: all that a drag within the window does, and closing it. */
export function tabMenu(navigation: ThreadTabs, threadId: string): MenuEntry[] {
  const { active, split } = navigation.selection.value;
  const place = (side: "left" | "right", shown: string | null | undefined): MenuEntry[] => {
    if (active === null || shown === threadId) return [];
    const label = split ? `Show on the ${side}` : `Split ${side}`;
    return [{ label, onSelect: () => navigation.place(threadId, side) }];
  };
  const alone: MenuEntry = {
    label: "Show alone",
    // unsplit() is given no thread, so this one is made active first.
    onSelect() {
      navigation.select(threadId);
      navigation.unsplit();
    },
  };
  // With the split [a, b], the menu of a offers the right side and "Show alone"; without a split,
  // the active tab gets only "Close".
  const views = [
    ...place("left", split ? split[0] : active),
    ...place("right", split ? split[1] : active),
    ...(split?.includes(threadId) ? [alone] : []),
  ];
  return [
    ...views,
    ...(views.length > 0 ? ["line" as const] : []),
    {
      label: "Close",
      keys: threadId === active ? keyName("command", "W") : undefined,
      onSelect: () => navigation.close(threadId),
    },
  ];
}
