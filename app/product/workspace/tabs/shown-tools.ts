import type { WorkspaceSurface } from "../tools.ts";
import type { ToolItem } from "./tool-item.ts";

type ShownTools = {
  items: readonly ToolItem[];
  pinnedTools: readonly WorkspaceSurface[];
  openSurfaces: readonly WorkspaceSurface[];
  activeSurface: WorkspaceSurface | null;
  /** There is room for one tool beside the conversation. */
  narrow: boolean;
};

/** Which tools have a tab of their own where all are tabs under the thread's title. */
export function shownTools({ items, pinnedTools, openSurfaces, activeSurface, narrow }: ShownTools): ToolItem[] {
  const itemOf = (tool: WorkspaceSurface | undefined) => items.filter(({ surface }) => surface === tool);
  const open = openSurfaces.filter((tool) => tool !== "conversation");
  if (!narrow) return [...new Set([...pinnedTools, ...open])].flatMap(itemOf);
  if (activeSurface && activeSurface !== "conversation") return itemOf(activeSurface);
  const pinned = pinnedTools.find((tool) => itemOf(tool).length > 0);
  return itemOf(open[0] ?? pinned);
}
