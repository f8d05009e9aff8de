import type { PageRect } from "#shared/preview-element.ts";
import { isTarnOwnedNode } from "../core/owned-nodes.ts";
import { pickerParentOf, pickTargetAt } from "./hit-testing.ts";

export const PICKER_MAX_REGION_ELEMENTS = 12;
/** How much of an element has to lie inside. */
const COVERAGE = 0.75;

/** The elements that a person means with an area, in the page's order and without what lies inside them. */
export function elementsInRegion(area: PageRect): Element[] {
  const found: Element[] = [];
  for (const element of document.body?.querySelectorAll("*") ?? []) {
    if (found.length === PICKER_MAX_REGION_ELEMENTS) break;
    // What lies in an element that was found follows right after it.
    if (found.at(-1)?.contains(element) || isTarnOwnedNode(element)) continue;
    if (element.matches("script, style, template, noscript") || !isCovered(element, area)) continue;
    const { opacity, visibility } = getComputedStyle(element);
    if (visibility !== "hidden" && opacity !== "0") found.push(element);
  }
  return found;
}

/** The nearest element around all of them, or what lies in the middle of an area without any. */
export function containerOf(elements: readonly Element[], { x, y, w, h }: PageRect): Element {
  let container = elements[0] ?? pickTargetAt({ x: x + w / 2, y: y + h / 2 });
  while (container && !elements.every((element) => container?.contains(element))) container = pickerParentOf(container);
  return container ?? document.body;
}

function isCovered(element: Element, { x, y, w, h }: PageRect): boolean {
  const { left, right, top, bottom, width, height } = element.getBoundingClientRect();
  const coveredWidth = Math.min(right, x + w) - Math.max(left, x);
  const coveredHeight = Math.min(bottom, y + h) - Math.max(top, y);
  return coveredWidth > 0 && coveredHeight > 0 && coveredWidth * coveredHeight >= COVERAGE * width * height;
}
