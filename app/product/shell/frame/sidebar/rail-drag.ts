import { onScopeDispose } from "vue";
import type { SidebarState } from "./sidebar-state.ts";

/** Within this many pixels a press is still a click. */
const DEAD_ZONE = 2;

/** Lets the person drag the sidebar's edge to a new width, or click it to collapse and expand the sidebar. */
export function useRailDrag(sidebar: SidebarState) {
  let moved = false;
  let end = () => {};
  onScopeDispose(() => end());

  function onPointerdown(press: PointerEvent): void {
    if (press.button !== 0 || sidebar.isResizing.value) return;
    const rail = press.currentTarget as HTMLElement;
    const { pointerId } = press;
    const direction = rail.closest<HTMLElement>("[data-side]")?.dataset["side"] === "right" ? -1 : 1;
    const startWidth = sidebar.sidebarWidth.value;
    const listening = new AbortController();
    const releaseCursor = holdStyle("cursor", "ew-resize");
    const releaseSelection = holdStyle("user-select", "none");

    moved = false;
    rail.setPointerCapture(pointerId);
    sidebar.setIsResizing(true);
    end = () => {
      end = () => {};
      listening.abort();
      if (rail.hasPointerCapture(pointerId)) rail.releasePointerCapture(pointerId);
      releaseCursor();
      releaseSelection();
      if (moved) sidebar.persistSidebarWidth();
      sidebar.setIsResizing(false);
    };

    const { signal } = listening;
    const endOf = (event: PointerEvent) => event.pointerId === pointerId && end();
    window.addEventListener(
      "pointermove",
      (event) => {
        if (event.pointerId !== pointerId) return;
        const offset = (event.clientX - press.clientX) * direction;
        if (Math.abs(offset) <= DEAD_ZONE) return;
        moved = true;
        sidebar.setSidebarWidth(startWidth + offset);
      },
      { signal },
    );
    window.addEventListener("pointerup", endOf, { signal });
    window.addEventListener("pointercancel", endOf, { signal });
    window.addEventListener("blur", () => end(), { signal });
  }

  function onClick(event: MouseEvent): void {
    if (!moved) return sidebar.toggleSidebar();
    // It only ends a drag.
    moved = false;
    event.preventDefault();
    event.stopPropagation();
  }

  return { onPointerdown, onClick };
}

/** Sets a style of the whole document; the release puts the old one back unless somebody else has changed it. */
function holdStyle(property: string, value: string): () => void {
  const { style } = document.body;
  const before = style.getPropertyValue(property);
  style.setProperty(property, value);
  return () => {
    if (style.getPropertyValue(property) === value) style.setProperty(property, before);
  };
}
