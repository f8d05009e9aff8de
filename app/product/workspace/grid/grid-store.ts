/*
 * Presents the grid of whichever thread is current as one writable computed over the window's
 * shared cells. Each operation takes the present grid, lets a function of workspace-grid.ts build
 * the next, and assigns it, which reaches the cell and its delayed save. The queries read the same
 * computed, so they follow a switch of thread as well as a change. Call it during a component's
 * setup, because the cells are found through the current instance.
 */
import { computed, type MaybeRefOrGetter, toValue } from "vue";
import type { WorkspaceSurface } from "../tools.ts";
import { useGridCells } from "./grid-cells.ts";
import * as grids from "./workspace-grid.ts";

export type WorkspaceGridStore = ReturnType<typeof useWorkspaceGrid>;

/** The grid of the thread on screen. It is kept for each thread, and saved with every change. */
export function useWorkspaceGrid({
  threadId,
  anchored = true,
}: {
  threadId: MaybeRefOrGetter<string>;
  /**
   * Counts only when the thread's cell is first made and on reset; a cell already there keeps its
   * own value.
   */
  anchored?: boolean;
}) {
  const cells = useGridCells();
  const grid = computed({
    get: () => cells.read(toValue(threadId), anchored),
    set: (next) => cells.write(toValue(threadId), next),
  });
  /** An operation on grids, applied to this one. */
  const applied =
    <Rest extends unknown[]>(operation: (grid: grids.WorkspaceGrid, ...rest: Rest) => grids.WorkspaceGrid) =>
    (...rest: Rest): void => {
      // An operation that changes nothing returns the same object, which the cells ignore, so no
      // save is scheduled.
      grid.value = operation(grid.value, ...rest);
    };

  return {
    grid,
    open: applied(grids.open),
    close: applied(grids.close),
    activate: applied(grids.activate),
    dropPane: applied(grids.dropPane),
    move: applied(grids.move),
    split: applied(grids.split),
    resizeColumns: applied(grids.resizeColumns),
    resizeRowStack: applied(grids.resizeRowStack),
    promote: applied(grids.promote),
    maximize: applied(grids.maximize),
    reset: applied(() => grids.defaultWorkspaceGrid(anchored)),
    syncOpenSurfaces: applied(grids.syncOpenSurfaces),
    isOpen: (tool: WorkspaceSurface): boolean => grids.paneWith(grid.value, tool) !== undefined,
    paneOf: (tool: WorkspaceSurface) => grids.paneWith(grid.value, tool),
    paneById: (paneId: string) => grids.locatePane(grid.value, paneId),
    maximizedPaneId: computed(() => grid.value.maximizedPaneId),
    mainPaneId: computed(() => grid.value.mainPaneId),
    activeSurface: computed(() => grids.locatePane(grid.value, grid.value.mainPaneId)?.pane.active ?? null),
    openCount: computed(() => grids.openTools(grid.value).length),
  };
}
