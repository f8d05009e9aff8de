/** The highest that browsers know. */
export const ON_TOP = 2_147_483_647;

/**
 * Something that the bridge draws over the page, out of reach of the pointer. It is styled by properties, since a page's
 * security policy may refuse rules of our own, and first freed of what the page's rules say about such elements.
 */
export function overlay(id: string, style: Partial<CSSStyleDeclaration>): HTMLElement {
  // No kind that a page has: its selectors count on as if nothing of ours stood among its elements.
  const element = document.createElement("tarn-overlay");
  element.id = id;
  element.ariaHidden = "true";
  element.style.all = "initial";
  Object.assign(element.style, { position: "fixed", boxSizing: "border-box", pointerEvents: "none", ...style });
  return element;
}

/** Brings an overlay into the page and above everything, open dialogs included. */
export function raise(element: HTMLElement, parent: Element): void {
  if (element.parentNode !== parent) parent.append(element);
  element.popover = "manual";
  if (element.matches(":popover-open")) element.hidePopover();
  element.showPopover();
}
