/*
 * Draws a frame over an element or a free area, with a label that tells its name and size. Both
 * ways of showing pass through one private method, which places the box and then the label inside
 * it. The element last marked is remembered, so that its name is worked out again only when the
 * mark changes. Hiding and showing an area both clear that mark.
 */
import type { PageRect } from "#shared/preview-element.ts";
import { ON_TOP, overlay, raise } from "../core/overlay.ts";
import { idOf, tagOf } from "../page/nodes.ts";
import { sourceStackFor } from "../page/source-components.ts";
import { rectOf } from "./points.ts";

const DETAIL_MAX = 28;
const LABEL_HEIGHT = 20;
const LABEL_MAX = 360;
const EDGE = 4;
const BORDER = 2;
const BLUE = "oklch(0.56 0.165 258)";

/** The frame around what a click would pick, with its name and size. */
export class HoverOutline {
  #marked: Element | null = null;
  #name = "";
  readonly #box = overlay("__tarnPickerOverlay", {
    display: "none",
    border: `${BORDER}px solid ${BLUE}`,
    background: "oklch(0.56 0.165 258 / 12%)",
    transition: "left 60ms ease-out, top 60ms ease-out, width 60ms ease-out, height 60ms ease-out",
    zIndex: String(ON_TOP),
  });
  readonly #label = overlay("__tarnPickerLabel", {
    position: "absolute",
    height: `${LABEL_HEIGHT}px`,
    padding: "0 6px",
    overflow: "hidden",
    textOverflow: "ellipsis",
    whiteSpace: "pre",
    background: "oklch(0.46 0.13 258)",
    color: "white",
    font: `11px/${LABEL_HEIGHT}px Arial, sans-serif`,
  });

  constructor() {
    this.#box.append(this.#label);
  }

  showElement(element: Element): void {
    // Looking up the component can mean a walk up the tree, so repeated calls for one element
    // reuse the name; its place and size are measured anew each time.
    if (element !== this.#marked) this.#name = pickerLabelName(element);
    this.#show(element, rectOf(element), "solid");
  }

  showArea(area: PageRect): void {
    this.#name = "Area";
    this.#show(null, area, "dashed");
  }

  hide(): void {
    this.#marked = null;
    this.#box.style.display = "none";
  }

  #show(element: Element | null, { x, y, w, h }: PageRect, borderStyle: "solid" | "dashed"): void {
    // Outside of the body, so that pictures of the page leave it out.
    if (element !== this.#marked || this.#box.style.display === "none") raise(this.#box, document.documentElement);
    this.#marked = element;
    const place = { left: `${x}px`, top: `${y}px`, width: `${w}px`, height: `${h}px` };
    Object.assign(this.#box.style, { display: "block", borderStyle, ...place });
    this.#label.textContent = `${this.#name}  ${Math.round(w)} × ${Math.round(h)}`;
    // Comes last: the label's width can be measured only once the box is displayed and the text is
    // set.
    this.#placeLabel(x, y);
  }

  #placeLabel(x: number, y: number): void {
    const { style } = this.#label;
    style.maxWidth = `${Math.min(LABEL_MAX, innerWidth - 2 * EDGE)}px`;
    // Keeps the label within the window. At a width of 1000, a label of 100 for x = 950 starts at
    // 896, which is -56 counted from inside the frame.
    const left = Math.max(EDGE, Math.min(x - BORDER, innerWidth - EDGE - this.#label.offsetWidth));
    const above = LABEL_HEIGHT + BORDER;
    // Counted from inside the frame.
    style.left = `${left - x - BORDER}px`;
    // From y = 22 on the label fits above: -24 puts its top at y - 22. Nearer to the window's top
    // it sits inside the frame.
    style.top = `${y >= above ? -above - BORDER : 0}px`;
  }
}

function pickerLabelName(element: Element): string {
  const [firstClass] = element.classList;
  const detail = idOf(element) ? `#${idOf(element)}` : firstClass ? `.${firstClass}` : "";
  // The sign in front counts too: a detail of 40 characters keeps 27 and gets the ellipsis as its
  // 28th.
  const short = detail.length > DETAIL_MAX ? `${detail.slice(0, DETAIL_MAX - 1)}…` : detail;
  const component = componentOf(element);
  return `${component && `${component} · `}${tagOf(element)}${short}`;
}

function componentOf(element: Element): string {
  try {
    return sourceStackFor(element)[0]?.component ?? "";
  } catch {
    return ""; // These are the insides of the page's framework, and the label can do without them.
  }
}
