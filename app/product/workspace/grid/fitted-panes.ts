import type { WorkspacePane } from "./workspace-grid.ts";

/** A pane as it is drawn. Where a row has no room for all of its panes, some share one, with their tools as tabs. */
export type FittedPane = WorkspacePane & { readonly parts: readonly WorkspacePane[] };

type FitOptions = {
  fits(panes: readonly WorkspacePane[]): boolean;
  isShown(pane: WorkspacePane): boolean;
  /** The panes that tools opened into, the latest first: it decides what is in view of those that share their room. */
  latest: readonly string[];
};

/** The panes of a row as they fit, joined from the right. The row itself stays as it is, for when there is room again. */
export function fittedPanes(panes: readonly WorkspacePane[], { fits, isShown, latest }: FitOptions): FittedPane[] {
  let fitted = panes.map((pane): FittedPane => ({ ...pane, parts: [pane] }));
  while (!fits(fitted)) {
    const [left, right] = fitted.filter(isShown).slice(-2);
    if (!left || !right) break;
    const parts = [...left.parts, ...right.parts];
    const front = latest.flatMap((id) => parts.filter((part) => part.id === id))[0] ?? parts[0]!;
    const joined: FittedPane = {
      id: left.id,
      tabs: parts.flatMap(({ tabs }) => tabs),
      active: front.active,
      size: left.size + right.size,
      parts,
    };
    fitted = fitted.flatMap((pane) => (pane === left ? [joined] : pane === right ? [] : [pane]));
  }
  return fitted;
}

export type PaneWidth = { readonly id: string; readonly width: number; readonly least: number };

/**
 * The widths after the line between two panes was pulled to the right, or to the left with less than 0. What the one
 * that shrinks can't give comes from `widen`, which answers how much wider the whole row became.
 */
export function pulledWidths(
  panes: readonly PaneWidth[],
  [left, right]: readonly [string, string],
  px: number,
  widen: (px: number) => number,
): Map<string, number> {
  const [growing, shrinking] = px > 0 ? [left, right] : [right, left];
  const { width, least } = panes.find(({ id }) => id === shrinking)!;
  const given = Math.min(Math.abs(px), Math.max(0, width - least));
  const gained = given < Math.abs(px) ? given + widen(Math.abs(px) - given) : given;
  return new Map(
    panes.map(({ id, width }) => [id, id === growing ? width + gained : id === shrinking ? width - given : width]),
  );
}
