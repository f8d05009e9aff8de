import type { WorkspaceSurface } from "../tools.ts";

/** A stack of tools of which one is shown. Sizes are shares: of the row's width, and of the grid's height. */
export type WorkspacePane = {
  readonly id: string;
  readonly tabs: readonly WorkspaceSurface[];
  readonly active: WorkspaceSurface;
  readonly size: number;
};
export type WorkspaceRow = { readonly id: string; readonly panes: readonly WorkspacePane[]; readonly size: number };

/**
 * How the tools of a thread stand. A tool has one tab at most, and neither a pane nor a row is ever empty. Every change
 * gives a new grid, or the same one when nothing changed.
 */
export type WorkspaceGrid = {
  readonly rows: readonly WorkspaceRow[];
  /** The pane that tools open into. */
  readonly mainPaneId: string | null;
  /** The pane that has the whole grid to itself. */
  readonly maximizedPaneId: string | null;
  /** It always keeps a pane, if only with the conversation. */
  readonly anchored: boolean;
};

export type DropZone = "center" | "left" | "right" | "top" | "bottom";
export type PaneLocation = { readonly row: WorkspaceRow; readonly pane: WorkspacePane };

const MIN_SHARE = 0.12;

const newId = (kind: "pane" | "row"): string => `${kind}-${crypto.randomUUID()}`;
const newPane = (tool: WorkspaceSurface, size = 1): WorkspacePane => ({
  id: newId("pane"),
  tabs: [tool],
  active: tool,
  size,
});
const newRow = (pane: WorkspacePane, size = 1): WorkspaceRow => ({ id: newId("row"), panes: [pane], size });

/** What a thread begins with: nothing but its conversation. */
export const defaultWorkspaceGrid = (anchored: boolean): WorkspaceGrid =>
  normalizeWorkspaceGrid({ rows: [], mainPaneId: null, maximizedPaneId: null, anchored });

export const panesOf = (grid: WorkspaceGrid): WorkspacePane[] => grid.rows.flatMap(({ panes }) => panes);
export const openTools = (grid: WorkspaceGrid): WorkspaceSurface[] => panesOf(grid).flatMap(({ tabs }) => tabs);
export const paneWith = (grid: WorkspaceGrid, tool: WorkspaceSurface): WorkspacePane | undefined =>
  panesOf(grid).find(({ tabs }) => tabs.includes(tool));

export function locatePane(grid: WorkspaceGrid, paneId: string | null): PaneLocation | undefined {
  for (const row of grid.rows) {
    const pane = row.panes.find(({ id }) => id === paneId);
    if (pane) return { row, pane };
  }
  return undefined;
}

/** Brings shares back to a sum of 1, and the main and the maximized pane to panes that are there. */
export function normalizeWorkspaceGrid(grid: WorkspaceGrid): WorkspaceGrid {
  const rows = withShares(grid.rows.map((row) => ({ ...row, panes: withShares(row.panes) })));
  const panes = rows.flatMap(({ panes }) => panes);
  if (panes.length === 0) {
    if (!grid.anchored) return { ...grid, rows: [], mainPaneId: null, maximizedPaneId: null };
    const pane = newPane("conversation");
    return { ...grid, rows: [newRow(pane)], mainPaneId: pane.id, maximizedPaneId: null };
  }
  const has = (id: string | null) => panes.some((pane) => pane.id === id);
  const home = panes.find(({ tabs }) => tabs.includes("conversation")) ?? panes[0]!;
  return {
    ...grid,
    rows,
    mainPaneId: has(grid.mainPaneId) ? grid.mainPaneId : home.id,
    maximizedPaneId: has(grid.maximizedPaneId) ? grid.maximizedPaneId : null,
  };
}

function withShares<Part extends { readonly size: number }>(parts: readonly Part[]): Part[] {
  const total = parts.reduce((sum, { size }) => sum + Math.max(0, size), 0);
  return parts.map((part) => (total > 0 ? { ...part, size: Math.max(0, part.size) / total } : part));
}

export function open(grid: WorkspaceGrid, tool: WorkspaceSurface): WorkspaceGrid {
  const holder = paneWith(grid, tool);
  if (holder) return { ...activate(grid, tool), mainPaneId: holder.id, maximizedPaneId: null };
  const target = locatePane(grid, grid.mainPaneId)?.pane ?? grid.rows[0]?.panes[0];
  if (!target) return normalizeWorkspaceGrid({ ...grid, rows: [newRow(newPane(tool))] });
  return { ...appendTab(grid, target, tool), mainPaneId: target.id, maximizedPaneId: null };
}

export function close(grid: WorkspaceGrid, tool: WorkspaceSurface): WorkspaceGrid {
  return paneWith(grid, tool) ? normalizeWorkspaceGrid(withoutTool(grid, tool)) : grid;
}

export function activate(grid: WorkspaceGrid, tool: WorkspaceSurface): WorkspaceGrid {
  const pane = paneWith(grid, tool);
  return !pane || pane.active === tool ? grid : withPane(grid, { ...pane, active: tool });
}

export function dropPane(grid: WorkspaceGrid, paneId: string): WorkspaceGrid {
  return locatePane(grid, paneId) ? normalizeWorkspaceGrid(withoutPane(grid, paneId)) : grid;
}

/** Puts a tool where its tab was dropped: into a pane, or beside one. */
export function move(grid: WorkspaceGrid, tool: WorkspaceSurface, paneId: string, zone: DropZone): WorkspaceGrid {
  const target = locatePane(grid, paneId)?.pane;
  if (!target) return grid;
  const isThere = target.tabs.includes(tool);
  if (isThere && zone === "center") return activate(grid, tool);
  if (isThere && target.tabs.length === 1) return grid;

  const rest = { ...withoutTool(grid, tool), maximizedPaneId: null };
  const place = locatePane(rest, paneId);
  if (!place) return normalizeWorkspaceGrid(rest);
  if (zone === "center") return normalizeWorkspaceGrid({ ...appendTab(rest, place.pane, tool), mainPaneId: paneId });

  const { row } = place;
  const isBefore = zone === "left" || zone === "top";
  const beside = <Part extends { readonly id: string }>(parts: readonly Part[], id: string, added: Part): Part[] =>
    parts.flatMap((part) => (part.id !== id ? [part] : isBefore ? [added, part] : [part, added]));
  if (zone === "left" || zone === "right") {
    // As wide as the others are on average, which together give up that room.
    const added = newPane(tool, row.panes.reduce((sum, { size }) => sum + size, 0) / row.panes.length);
    const rows = rest.rows.map((other) =>
      other === row ? { ...row, panes: beside(row.panes, paneId, added) } : other,
    );
    return normalizeWorkspaceGrid({ ...rest, rows, mainPaneId: added.id });
  }
  const added = newPane(tool);
  const half = row.size / 2;
  const rows = rest.rows.map((other) => (other === row ? { ...row, size: half } : other));
  return normalizeWorkspaceGrid({ ...rest, rows: beside(rows, row.id, newRow(added, half)), mainPaneId: added.id });
}

/** Opens a tool in a pane of its own at a side of the main pane. */
export function split(grid: WorkspaceGrid, tool: WorkspaceSurface, zone: DropZone = "right"): WorkspaceGrid {
  return grid.mainPaneId === null ? open(grid, tool) : move(grid, tool, grid.mainPaneId, zone);
}

/** Makes the pane of a tool the one that tools open into, with this tool in view. */
export function promote(grid: WorkspaceGrid, tool: WorkspaceSurface): WorkspaceGrid {
  const pane = paneWith(grid, tool);
  return pane ? { ...activate(grid, tool), mainPaneId: pane.id } : grid;
}

/** Gives a pane the whole grid; asked again, it gives the others their room back. */
export function maximize(grid: WorkspaceGrid, paneId: string): WorkspaceGrid {
  if (!locatePane(grid, paneId)) return grid;
  return { ...grid, maximizedPaneId: grid.maximizedPaneId === paneId ? null : paneId };
}

/** Closes the tools that are not listed and opens those that are. */
export function syncOpenSurfaces(grid: WorkspaceGrid, tools: readonly WorkspaceSurface[]): WorkspaceGrid {
  let synced = grid;
  for (const tool of openTools(grid)) if (!tools.includes(tool)) synced = close(synced, tool);
  for (const tool of tools) if (!paneWith(synced, tool)) synced = open(synced, tool);
  return synced;
}

/** Gives panes of a row widths of their own, in any unit. The others keep their share. */
export function resizeColumns(grid: WorkspaceGrid, rowId: string, widths: ReadonlyMap<string, number>): WorkspaceGrid {
  const resized = grid.rows.find(({ id }) => id === rowId)?.panes.filter(({ id }) => widths.has(id)) ?? [];
  const total = resized.reduce((sum, { id }) => sum + widths.get(id)!, 0);
  if (total <= 0) return grid;
  const share = resized.reduce((sum, { size }) => sum + size, 0) / total;
  const panes = (row: WorkspaceRow) =>
    row.panes.map((pane) => (widths.has(pane.id) ? { ...pane, size: widths.get(pane.id)! * share } : pane));
  return { ...grid, rows: grid.rows.map((row) => (row.id === rowId ? { ...row, panes: panes(row) } : row)) };
}

/** Moves the line between two rows. */
export function resizeRowStack(
  grid: WorkspaceGrid,
  rowId: string,
  change: number,
  secondRowId?: string,
): WorkspaceGrid {
  const rows = trade(grid.rows, rowId, change, secondRowId);
  return rows ? { ...grid, rows } : grid;
}

/** One part gains what another loses; undefined when the two cannot both keep their least. */
function trade<Part extends { readonly id: string; readonly size: number }>(
  parts: readonly Part[],
  id: string,
  change: number,
  secondId?: string,
): Part[] | undefined {
  const index = parts.findIndex((part) => part.id === id);
  const first = parts[index];
  const second = secondId === undefined ? parts[index + 1] : parts.find((part) => part.id === secondId);
  if (!first || !second || first === second) return undefined;
  const total = first.size + second.size;
  if (2 * MIN_SHARE > total) return undefined;
  const size = Math.min(total - MIN_SHARE, Math.max(MIN_SHARE, first.size + change));
  return parts.map((part) =>
    part === first ? { ...part, size } : part === second ? { ...part, size: total - size } : part,
  );
}

function withPane(grid: WorkspaceGrid, pane: WorkspacePane): WorkspaceGrid {
  const panes = (row: WorkspaceRow) => row.panes.map((other) => (other.id === pane.id ? pane : other));
  return { ...grid, rows: grid.rows.map((row) => ({ ...row, panes: panes(row) })) };
}

const appendTab = (grid: WorkspaceGrid, pane: WorkspacePane, tool: WorkspaceSurface): WorkspaceGrid =>
  withPane(grid, { ...pane, tabs: [...pane.tabs, tool], active: tool });

function withoutPane(grid: WorkspaceGrid, paneId: string): WorkspaceGrid {
  const rows = grid.rows.map((row) => ({ ...row, panes: row.panes.filter(({ id }) => id !== paneId) }));
  return { ...grid, rows: rows.filter(({ panes }) => panes.length > 0) };
}

function withoutTool(grid: WorkspaceGrid, tool: WorkspaceSurface): WorkspaceGrid {
  const pane = paneWith(grid, tool);
  if (!pane) return grid;
  const index = pane.tabs.indexOf(tool);
  const tabs = pane.tabs.filter((other) => other !== tool);
  if (tabs.length === 0) return withoutPane(grid, pane.id);
  return withPane(grid, { ...pane, tabs, active: pane.active === tool ? tabs[Math.max(0, index - 1)]! : pane.active });
}
