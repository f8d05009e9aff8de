import type { SplitSide, TabSelection } from "../tabs/tab-selection.ts";

type Box = { left: number; width: number };
/** A part of the content area that takes a dragged tab; its box counts from the area's left edge. */
export type DropZone = { name: "whole" | SplitSide; box: Box };

type Dragging = {
  area: Box;
  selection: TabSelection;
  /** The route shows a thread. */
  threadShown: boolean;
  dragged: string | null;
  /** The box of a shown pane, or null when it is not found. */
  paneBox: (threadId: string) => Box | null;
};

/** Where a tab dropped at x would go, or null when it would change nothing. */
export function dropZoneAt(x: number, { area, selection, threadShown, dragged, paneBox }: Dragging): DropZone | null {
  const { active, split } = selection;
  if (!threadShown || active === null) return { name: "whole", box: { left: 0, width: area.width } };

  const half = area.width / 2;
  const halfAt = (side: SplitSide): Box => ({ left: side === "left" ? 0 : half, width: half });
  const sideOfMiddle = x < area.left + half ? "left" : "right";
  if (!split) return { name: sideOfMiddle, box: halfAt(sideOfMiddle) };

  const boxes = split.map(paneBox);
  const under = boxes.findIndex((box) => box && box.left <= x && x < box.left + box.width);
  const side = under < 0 ? sideOfMiddle : under === 0 ? "left" : "right";
  const index = side === "left" ? 0 : 1;
  if (split[index] === dragged) return null;
  const pane = boxes[index];
  return { name: side, box: pane ? { left: pane.left - area.left, width: pane.width } : halfAt(side) };
}

/** What a drop there does. */
export function dropZoneLabel(name: DropZone["name"], isSplit: boolean): string {
  if (name === "whole") return "Open here";
  return isSplit ? `Show on the ${name}` : `Split ${name}`;
}
