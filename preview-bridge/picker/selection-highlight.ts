/*
 * Draws dashed frames over chosen elements and over a region. Calling show sets what is marked and
 * puts the boxes into the page; draw reads the places of the elements afresh and has to run again
 * whenever the page may have moved.
 */
import type { PageRect } from "#shared/preview-element.ts";
import { ON_TOP, overlay, raise } from "../core/overlay.ts";
import { isTarnOwnedNode } from "../core/owned-nodes.ts";
import { rectOf } from "./points.ts";

const BADGE = 18;
/** As close to the viewport's edge, a badge on the corner would be cut off. */
const BADGE_EDGE = 10;

/** The numbered frames around what the person has chosen. They follow their elements. */
export class SelectionHighlight {
  #elements: Element[] = [];
  /** In page coordinates. */
  #region: PageRect | null = null;
  /**
   * Only grows. Boxes beyond the current elements are hidden and used again later.
   */
  readonly #boxes: HTMLElement[] = [];
  readonly #regionBox = highlightBox("__tarnHighlightRegion");

  get isShown(): boolean {
    return this.#elements.length > 0 || this.#region !== null;
  }

  show(elements: readonly Element[], region: PageRect | null): void {
    this.#elements = elements.filter((element) => element !== document.documentElement && !isTarnOwnedNode(element));
    this.#region = region;
    // Inside of the body, so that pictures of the page have them.
    const parent = document.body ?? document.documentElement;
    this.#elements.forEach((_element, index) => {
      this.#boxes[index] ??= highlightBox(`__tarnHighlightOverlay${index === 0 ? "" : `-${index}`}`);
      raise(this.#boxes[index], parent);
    });
    if (region) raise(this.#regionBox, parent);
    this.draw();
  }

  draw(): void {
    // An element that left the page loses its frame, and those after it move up: without the
    // second of three, the third gets number 2.
    this.#elements = this.#elements.filter((element) => element.isConnected);
    const rects = this.#elements.map(rectOf);
    this.#boxes.forEach((box, index) => {
      // Without a rect the box is hidden, and a single element gets no number.
      place(box, rects[index], rects.length > 1 ? index + 1 : undefined);
    });
    const region = this.#region;
    // A region at y 900 in a page scrolled by 700 is placed at 200.
    place(this.#regionBox, region ? { ...region, x: region.x - scrollX, y: region.y - scrollY } : undefined);
  }
}

function highlightBox(id: string): HTMLElement {
  const box = overlay(id, {
    display: "none",
    overflow: "visible",
    outline: "2px dashed oklch(0.62 0.08 158)",
    outlineOffset: "-2px",
    background: "oklch(0.62 0.08 158 / 10%)",
    zIndex: String(ON_TOP - 1),
  });
  const badge = overlay(`${id}-number`, {
    position: "absolute",
    width: `${BADGE}px`,
    height: `${BADGE}px`,
    borderRadius: "50%",
    background: "oklch(0.44 0.092 156)",
    color: "white",
    font: `bold 11px/${BADGE}px Arial, sans-serif`,
    textAlign: "center",
  });
  box.append(badge);
  return box;
}

function place(box: HTMLElement, rect?: PageRect, number?: number): void {
  // The badge is the first child because highlightBox appends it to the new box.
  const badge = box.firstElementChild as HTMLElement;
  // Nothing hidden is left in the page's text.
  badge.textContent = rect && number ? String(number) : "";
  badge.style.display = badge.textContent ? "block" : "none";
  box.style.display = rect ? "block" : "none";
  if (!rect) return;
  const { x, y, w, h } = rect;
  Object.assign(box.style, { left: `${x}px`, top: `${y}px`, width: `${w}px`, height: `${h}px` });
  // At an edge of 10 or more the badge is centred on the corner, at -9px. At 9 it moves inside, to
  // 2px.
  const offset = (edge: number) => `${edge < BADGE_EDGE ? 2 : -BADGE / 2}px`;
  Object.assign(badge.style, { left: offset(x), top: offset(y) });
}
