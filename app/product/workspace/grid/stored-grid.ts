/*
 * Reduces a grid to what is worth storing, and checks and rebuilds it on the way back. Parsing is
 * strict about panes and tools, where one bad entry rejects everything, but lenient about the
 * maximized pane. Panes and rows get new ids, and normalizing then corrects the shares.
 */
import { z } from "zod";
import { isWorkspaceSurface, type WorkspaceSurface } from "../tools.ts";
import { normalizeWorkspaceGrid, type WorkspaceGrid } from "./workspace-grid.ts";

const surface = z.custom<WorkspaceSurface>(isWorkspaceSurface);
const pane = z
  .object({ id: z.string(), tabs: z.array(surface).min(1), active: surface, size: z.number() })
  .refine(({ tabs, active }) => tabs.includes(active));
const storedGrid = z
  .object({
    rows: z.array(z.object({ panes: z.array(pane).min(1), size: z.number() })),
    mainPaneId: z.unknown(),
    maximizedPaneId: z.unknown(),
  })
  .refine(({ rows }) => {
    // Tabs are gathered across all rows, since a tool may have one tab in the whole grid, not one
    // per pane.
    const tabs = rows.flatMap(({ panes }) => panes.flatMap(({ tabs }) => tabs));
    return new Set(tabs).size === tabs.length;
  });

/** A grid as it was stored, with new ids; null when it was not stored whole. */
export function parseStoredWorkspaceGrid(value: unknown, anchored: boolean): WorkspaceGrid | null {
  const { data } = storedGrid.safeParse(value);
  if (!data) return null;
  const random = Array.from({ length: 6 }, () => Math.floor(Math.random() * 36).toString(36)).join("");
  const stamp = `${Date.now().toString(36)}-${random}`;
  const newIds = new Map<string, string>();
  const rows = data.rows.map(({ panes, size }, row) => ({
    id: `row-restored-${stamp}-${row}`,
    size,
    panes: panes.map((stored, index) => {
      const id = `pane-restored-${stamp}-${row}-${index}`;
      newIds.set(stored.id, id);
      return { ...stored, id };
    }),
  }));
  // Null stays null, and an id that no stored pane had becomes null too.
  const newId = (id: unknown) => (id === null ? null : (newIds.get(String(id)) ?? null));
  const mainPaneId = newId(data.mainPaneId);
  // Normalizing would quietly choose another main pane, so a lost one has to be caught before it.
  if (rows.length > 0 && mainPaneId === null) return null;
  return normalizeWorkspaceGrid({ rows, mainPaneId, maximizedPaneId: newId(data.maximizedPaneId), anchored });
}

/**
 * Row ids and the anchored flag are left out: parsing makes the first anew and is given the
 * second.
 */
export const storedForm = ({ rows, mainPaneId, maximizedPaneId }: WorkspaceGrid) => ({
  rows: rows.map(({ panes, size }) => ({ panes, size })),
  mainPaneId,
  maximizedPaneId,
});
