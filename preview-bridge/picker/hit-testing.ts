import { isTarnOwnedNode } from "../core/owned-nodes.ts";
import { childElementsOf, isText, outerElementOf } from "../page/nodes.ts";
import { isTransparentColor } from "../page/visibility.ts";
import { boxContains, hasBox, type Point } from "./points.ts";

const SHADOW_DEPTH = 8;
const TRANSPARENT_DEPTH = 40;
const PICKER_SELF_PAINTED =
  "img, svg, canvas, video, audio, iframe, input, textarea, select, button, picture, object, embed";

/**
 * The element that a person sees at the point. That is often not the one which the browser would tell of a click: layers
 * without anything on them catch clicks, and disabled controls let them through.
 */
export function pickTargetAt(point: Point): Element | null {
  let root: DocumentOrShadowRoot = document;
  let target: Element | null = null;
  for (let depth = 0; depth < SHADOW_DEPTH; depth++) {
    const hit = firstPaintedHit(root.elementsFromPoint(point.x, point.y));
    if (!hit || hit === target) break;
    target = hit;
    if (!hit.shadowRoot) break;
    root = hit.shadowRoot;
  }
  return target && wholeDrawing(passedThrough(target, point));
}

function firstPaintedHit(stack: readonly Element[]): Element | undefined {
  const page = stack.filter((element) => !isTarnOwnedNode(element));
  return page.find((element, index) => !isSeeThroughLayer(element, page.slice(index + 1))) ?? page[0];
}

/** Whether the element draws nothing itself and lies over something that it has no part in. */
function isSeeThroughLayer(element: Element, beneath: readonly Element[]): boolean {
  if (beneath.every((other) => other.contains(element))) return false;
  const style = getComputedStyle(element);
  if (style.opacity === "0" || style.visibility === "hidden") return true;
  if (element.matches(PICKER_SELF_PAINTED) || hasOwnText(element)) return false;
  const hasBorder = (["Top", "Right", "Bottom", "Left"] as const).some(
    (side) =>
      Number.parseFloat(style[`border${side}Width`]) > 0 &&
      style[`border${side}Style`] !== "none" &&
      !isTransparentColor(style[`border${side}Color`]),
  );
  const isBare = style.backgroundImage === "none" && style.boxShadow === "none";
  return isTransparentColor(style.backgroundColor) && !hasBorder && isBare;
}

const hasOwnText = (element: Element) =>
  Array.from(element.childNodes).some((node) => isText(node) && node.data.trim() !== "");

/** The innermost element at the point among those that the pointer passes through. */
function passedThrough(element: Element, point: Point): Element {
  let target = element;
  for (let depth = 0; depth < TRANSPARENT_DEPTH; depth++) {
    const child = childElementsOf(target).findLast((candidate) => isPassedThrough(candidate, point));
    if (!child) break;
    target = child;
  }
  return target;
}

function isPassedThrough(element: Element, point: Point): boolean {
  if (isTarnOwnedNode(element) || !hasBox(element) || !boxContains(element, point)) return false;
  const { opacity, pointerEvents, visibility } = getComputedStyle(element);
  return pointerEvents === "none" && visibility !== "hidden" && opacity !== "0";
}

/** People mean an icon, not one of its lines. */
function wholeDrawing(element: Element): Element {
  let drawing = element;
  for (let at: Element | null = element; at; at = at.parentElement) if (at.localName === "svg") drawing = at;
  return drawing;
}

/** The element around this one; null for the page's body. */
export function pickerParentOf(element: Element): Element | null {
  if (element === document.body || element === document.documentElement) return null;
  const parent = outerElementOf(element);
  return parent === document.documentElement ? null : parent;
}

/** The element inside this one that lies under the pointer, or else the first one. */
export function pickerChildOf(element: Element, point: Point | null): Element | null {
  const children = childElementsOf(element.shadowRoot ?? element).filter(
    (child) => !isTarnOwnedNode(child) && hasBox(child),
  );
  return (point && children.findLast((child) => boxContains(child, point))) ?? children[0] ?? null;
}
