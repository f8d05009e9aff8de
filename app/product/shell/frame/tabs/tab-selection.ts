/** Which threads a window has open as tabs, and which one or two of them it shows. */
export type TabSelection = {
  /** Thread ids in the order of the strip, each once. */
  readonly tabs: readonly string[];
  /** One of the tabs. */
  readonly active: string | null;
  /** Two tabs side by side, left and right; one of them is active. */
  readonly split: readonly [left: string, right: string] | null;
};

export type SplitSide = "left" | "right";

export const NO_TABS: TabSelection = { tabs: [], active: null, split: null };

/** What a stored or foreign value says about tabs, as far as it makes sense and its threads are allowed. */
export function normalizeTabSelection(value: unknown, allowed?: Iterable<string>): TabSelection {
  const { tabs: listed, active, split } = (typeof value === "object" && value ? value : {}) as Record<string, unknown>;
  const tabs = [...new Set(Array.isArray(listed) ? listed.filter((id) => typeof id === "string") : [])];
  const isTab = (id: unknown): id is string => tabs.includes(id as string);
  const selection: TabSelection = {
    tabs,
    active: isTab(active) ? active : null,
    split: isPair(split) && split.every(isTab) && split.includes(active as string) ? [...split] : null,
  };
  const kept = new Set(allowed ?? tabs);
  return tabs.filter((id) => !kept.has(id)).reduce(closeTab, selection);
}

function isPair(value: unknown): value is [string, string] {
  return Array.isArray(value) && value.length === 2 && value[0] !== value[1];
}

/** Makes a thread the active tab. Beside another one it takes the place of the tab that was active. */
export function selectTab(selection: TabSelection, threadId: string): TabSelection {
  const { active, split } = selection;
  return {
    tabs: withTab(selection.tabs, threadId),
    active: threadId,
    split: split && !split.includes(threadId) ? replaced(split, active, threadId) : split,
  };
}

/** Removes a tab. When it was active, the one beside it takes over: the other pane's, else the next in the strip. */
export function closeTab({ tabs, active, split }: TabSelection, threadId: string): TabSelection {
  const index = tabs.indexOf(threadId);
  if (index < 0) return { tabs, active, split };
  const rest = tabs.toSpliced(index, 1);
  const heir = split?.find((id) => id !== threadId) ?? rest[index] ?? rest.at(-1) ?? null;
  return {
    tabs: rest,
    active: active === threadId ? heir : active,
    split: split?.includes(threadId) ? null : split,
  };
}

/** Moves a tab to an index of the strip, or to the end that lies nearer. */
export function moveTab(selection: TabSelection, threadId: string, index: number): TabSelection {
  const { tabs } = selection;
  if (!tabs.includes(threadId)) return selection;
  const at = Math.min(Math.max(index, 0), tabs.length - 1);
  return { ...selection, tabs: tabs.filter((id) => id !== threadId).toSpliced(at, 0, threadId) };
}

/** Shows a thread on one side, beside the one that is there, and makes it active. */
export function placeTab(selection: TabSelection, threadId: string, side: SplitSide): TabSelection {
  const { active, split } = selection;
  const [left, right] = split ?? [active, active];
  // A thread that crosses over to the other side changes places with the one there.
  const beside = split?.includes(threadId) ? split.find((id) => id !== threadId) : side === "left" ? right : left;
  const tabs = withTab(selection.tabs, threadId);
  if (!beside || beside === threadId) return { tabs, active: threadId, split };
  return { tabs, active: threadId, split: side === "left" ? [threadId, beside] : [beside, threadId] };
}

function withTab(tabs: readonly string[], threadId: string): readonly string[] {
  return tabs.includes(threadId) ? tabs : [...tabs, threadId];
}

function replaced(split: readonly [string, string], old: string | null, id: string): readonly [string, string] {
  return split[0] === old ? [id, split[1]] : [split[0], id];
}
