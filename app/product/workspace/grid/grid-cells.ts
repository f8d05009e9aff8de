import { defineStore } from "pinia";
import { getCurrentInstance, type Ref, shallowRef } from "vue";
import { STORE_EVENT } from "#ipc/store-event.ts";
import { parseStoredWorkspaceGrid, storedForm } from "./stored-grid.ts";
import { defaultWorkspaceGrid, type WorkspaceGrid } from "./workspace-grid.ts";

/** A drag changes a grid with every pixel. */
const SAVE_MS = 200;

const keyOf = (threadId: string) => `tarn-local:workspace-grid:${threadId}`;

/** The grid of each thread that this window has shown. */
const useCellStore = defineStore("workspace-grid", () => {
  const cells = new Map<string, Ref<WorkspaceGrid>>();
  const unsaved = new Set<string>();
  const save = (): void => {
    for (const threadId of unsaved) store(threadId, cells.get(threadId)!.value);
    unsaved.clear();
  };
  for (const end of ["pagehide", STORE_EVENT]) window.addEventListener(end, save);

  function cellOf(threadId: string, anchored: boolean): Ref<WorkspaceGrid> {
    let cell = cells.get(threadId);
    if (!cell) {
      cell = shallowRef(readStored(threadId, anchored) ?? defaultWorkspaceGrid(anchored));
      cells.set(threadId, cell);
    }
    return cell;
  }

  return {
    read: (threadId: string, anchored: boolean): WorkspaceGrid => cellOf(threadId, anchored).value,
    write(threadId: string, grid: WorkspaceGrid): void {
      const cell = cellOf(threadId, grid.anchored);
      if (cell.value === grid) return;
      cell.value = grid;
      if (unsaved.size === 0) setTimeout(save, SAVE_MS);
      unsaved.add(threadId);
    },
  };
});

/** A thread's pane has stores of its own, but a thread's grid outlives its pane. */
export const useGridCells = () => useCellStore(getCurrentInstance()!.appContext.config.globalProperties.$pinia);

function readStored(threadId: string, anchored: boolean): WorkspaceGrid | null {
  try {
    return parseStoredWorkspaceGrid(JSON.parse(localStorage.getItem(keyOf(threadId)) ?? "null"), anchored);
  } catch {
    // What is unreadable is replaced with the next change.
    return null;
  }
}

function store(threadId: string, grid: WorkspaceGrid): void {
  try {
    // Threads are many, and most of them have no tool open.
    if (grid.rows.length === 0) localStorage.removeItem(keyOf(threadId));
    else localStorage.setItem(keyOf(threadId), JSON.stringify(storedForm(grid)));
  } catch {
    // The storage is full: the grid lasts as long as the window.
  }
}
