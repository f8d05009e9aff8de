import type { ElementPicker } from "./parts.ts";
import type { WindowLink } from "./window-link.ts";

/** Lets a right-click open the window's own menu, and closes it as soon as the person goes on in the page. */
export function offerInspectMenu(link: WindowLink, picker: Pick<ElementPicker, "inspectedAt">): void {
  let isOpen = false;
  window.addEventListener("contextmenu", (click) => {
    const inspected = picker.inspectedAt(click);
    if (!inspected) return;
    click.preventDefault();
    isOpen = true;
    link.post({ type: "tarn:context-menu", ...inspected });
  });
  const dismiss = (event: Event) => {
    if (!isOpen || (event instanceof KeyboardEvent && event.key !== "Escape")) return;
    isOpen = false;
    link.post({ type: "tarn:context-menu-dismiss" });
  };
  for (const type of ["pointerdown", "keydown", "scroll"]) document.addEventListener(type, dismiss, { capture: true });
}
