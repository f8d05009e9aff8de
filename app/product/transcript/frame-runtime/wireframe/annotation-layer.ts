/*
 * Draws numbered pins over a wireframe's page and, while picking is on, turns a click on the page
 * into a message about the place that was hit. A call of show replaces the pins and the picking
 * state together and redraws; a change of the body's size redraws too, since places are worked out
 * from the present layout. A click adds no pin here: it is only told, and the pins change with the
 * next call of show.
 */
import type { AnnotationPin, FromWireframe } from "../../wireframe/frame-messages.ts";

const STYLES = `
  button {
    position: absolute; width: 24px; height: 24px; margin: -12px; padding: 0; z-index: 2147483647;
    border: 2px solid #fff; border-radius: 50% 50% 50% 0; background: #b42318; color: #fff;
    font: 600 12px/1 system-ui; cursor: pointer; box-shadow: 0 1px 3px #0006;
  }
  button:focus-visible { outline: 2px solid #b42318; outline-offset: 2px; }
`;
const LONGEST_TEXT = 500;

/** The comments that are pinned to a wireframe, and the choice of a place for the next. */
export class AnnotationLayer {
  readonly #tell: (message: FromWireframe) => void;
  // Outside the body and its styles, so that the wireframe neither moves nor redraws it.
  readonly #host = document.createElement("div");
  /**
   * The page's selectors do not reach into the shadow tree, and the plain button rule of STYLES
   * does not reach out to the page's own buttons.
   */
  readonly #shadow = this.#host.attachShadow({ mode: "open" });
  #pins: readonly AnnotationPin[] = [];
  #picking = false;

  constructor(tell: (message: FromWireframe) => void) {
    this.#tell = tell;
    document.documentElement.append(this.#host);
    new ResizeObserver(() => this.#draw()).observe(document.body);
    for (const type of ["pointerdown", "mousedown", "click"]) {
      // Capturing at the window comes before handlers on the page's elements, so a press while
      // picking does not set them off.
      addEventListener(type, (event) => this.#pick(event as MouseEvent), { capture: true });
    }
  }

  show(pins: readonly AnnotationPin[], picking: boolean): void {
    this.#pins = pins;
    this.#picking = picking;
    document.documentElement.style.cursor = picking ? "crosshair" : "";
    this.#draw();
  }

  #draw(): void {
    const style = document.createElement("style");
    style.textContent = STYLES;
    this.#shadow.replaceChildren(style, ...this.#pins.map((pin, index) => this.#button(pin, index)));
  }

  #button(pin: AnnotationPin, index: number): HTMLButtonElement {
    const { x, y } = placeOf(pin);
    const button = document.createElement("button");
    button.type = "button";
    button.textContent = String(index + 1);
    button.ariaLabel = pin.label;
    Object.assign(button.style, { left: `${x}px`, top: `${y}px` });
    button.onclick = () =>
      this.#tell({
        __tarnWireframeAnnotationOpen: true,
        id: pin.id,
        anchorX: x / innerWidth,
        anchorY: y / innerHeight,
      });
    return button;
  }

  #pick(event: MouseEvent): void {
    const { target, clientX, clientY } = event;
    // An event from a pin arrives here with the host as its target, so pins can still be opened
    // while picking.
    if (!this.#picking || !(target instanceof Element) || target === this.#host) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    // The two earlier events of a press are only held back; the click alone tells, so one press
    // gives one message.
    if (event.type !== "click") return;
    const box = target.getBoundingClientRect();
    const place = { x: clientX / innerWidth, y: clientY / innerHeight };
    this.#tell({
      __tarnWireframeAnnotationPoint: true,
      ...place,
      viewportWidth: innerWidth,
      viewportHeight: innerHeight,
      anchorX: place.x,
      anchorY: place.y,
      offsetX: (clientX - box.left) / (box.width || 1),
      offsetY: (clientY - box.top) / (box.height || 1),
      selector: selectorOf(target),
      text: (target.textContent ?? "").replace(/\s+/g, " ").trim().slice(0, LONGEST_TEXT),
    });
  }
}

/** A pin stays with its element where that can still be found. */
function placeOf({ x, y, selector, offsetX = 0.5, offsetY = 0.5 }: AnnotationPin): { x: number; y: number } {
  const box = selector ? find(selector)?.getBoundingClientRect() : undefined;
  // Undoes the offsets that a pick measured: a click at 150 on an element with left 100 and width
  // 200 gives 0.25, and 100 + 0.25 * 200 is 150 again. An element that is gone or has no width
  // leaves the fractions of the window to decide.
  return box && box.width > 0
    ? { x: box.left + offsetX * box.width + scrollX, y: box.top + offsetY * box.height + scrollY }
    : { x: x * innerWidth, y: y * innerHeight };
}

function find(selector: string): Element | null {
  try {
    return document.querySelector(selector);
  } catch {
    // A saved selector is text like any other.
    return null;
  }
}

/** Leads to the element from the nearest one that has a key or an id. */
function selectorOf(element: Element): string {
  const key = element.getAttribute("data-tw-key");
  if (key) return `[data-tw-key="${CSS.escape(key)}"]`;
  if (element.id) return `#${CSS.escape(element.id)}`;
  const { parentElement } = element;
  if (!parentElement || element === document.body) return "body";
  // nth-child counts from 1 and counts all element siblings, as children does. The third child of
  // an element with the id form becomes #form > :nth-child(3).
  const place = [...parentElement.children].indexOf(element) + 1;
  return `${selectorOf(parentElement)} > :nth-child(${place})`;
}
