import { shallowRef } from "vue";
import type { WorkspaceSurface } from "../tools.ts";
import type { DropZone } from "./workspace-grid.ts";

const EDGE = 0.25;

/** Which part of a pane lies under the pointer: near an edge a new pane opens there. */
export function dropZoneAt({ clientX, clientY }: { clientX: number; clientY: number }, box: DOMRect): DropZone {
  const x = (clientX - box.left) / box.width;
  const y = (clientY - box.top) / box.height;
  const nearest = Math.min(x, 1 - x, y, 1 - y);
  if (nearest > EDGE) return "center";
  return nearest === x ? "left" : nearest === 1 - x ? "right" : nearest === y ? "top" : "bottom";
}

/** The tool that the person drags by its tab. Only the panes of one thread take it. */
export function createToolDrag() {
  const dragged = shallowRef<WorkspaceSurface | null>(null);
  const end = (): void => {
    dragged.value = null;
  };
  return {
    dragged,
    start(tool: WorkspaceSurface, event: DragEvent): void {
      event.dataTransfer!.effectAllowed = "move";
      event.dataTransfer!.setData("application/x-tarn-tool", tool);
      // A change of the page under the pointer at the very start ends the drag.
      setTimeout(() => {
        dragged.value = tool;
      });
      window.addEventListener("dragend", end, { once: true });
    },
    /** To be called with the drop: the tab may be gone by now, and with it the end of its drag. */
    end,
  };
}
export type ToolDrag = ReturnType<typeof createToolDrag>;
