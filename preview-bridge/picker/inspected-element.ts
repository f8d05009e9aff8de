/*
 * Turns a right-click into a description of the element under it and a rounded point in the
 * viewport. The checks run before the description, so a click left to another menu costs little.
 */
import type { PreviewElement } from "#shared/preview-element.ts";
import { isTarnOwnedNode } from "../core/owned-nodes.ts";
import { describeElement } from "../page/element-description.ts";
import { isElement } from "../page/nodes.ts";

/** What a right-click asks the window's menu for; null where the page or the browser has a menu of its own. */
export function inspectedElementAt(click: MouseEvent): { element: PreviewElement; x: number; y: number } | null {
  // The path begins inside open shadow trees, where the event's target may name only the host. It
  // is empty once the event has been dispatched.
  const target = click.composedPath()[0] as Node;
  const element = isElement(target) ? target : target.parentElement;
  if (click.defaultPrevented || click.shiftKey || !element || isTarnOwnedNode(element)) return null;
  if (isEditableTarget(element) || hasSelectedText()) return null;
  return { element: describeElement(element), x: Math.round(click.clientX), y: Math.round(click.clientY) };
}

const isEditableTarget = (element: Element) =>
  (element as HTMLElement).isContentEditable ||
  element.closest('input, textarea, select, [contenteditable]:not([contenteditable="false"])') !== null;

function hasSelectedText(): boolean {
  const selection = getSelection();
  // A selection of nothing but white space does not count.
  return selection !== null && !selection.isCollapsed && selection.toString().trim() !== "";
}
