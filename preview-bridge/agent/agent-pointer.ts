import { drawnParentOf, elementAt, isDrawnInside } from "../page/nodes.ts";
import { DrawnPointer, type Point } from "./drawn-pointer.ts";
import { sleep, within } from "./wait-for.ts";

const TICK_MS = 24;
/** Long enough for the person to see what is about to be used. */
const AIM_PAUSE_MS = 180;
/** A shorter way would look like a twitch. */
const GLIDE_MIN_PX = 8;
const PRESS_HOLD_MS = 90;
const SCROLL_SETTLE_MS = 260;
/** How often the pointer goes after an element that is elsewhere by the time it arrives. */
const REACHES_MAX = 3;
const RESTING_POINT_KEY = "__tarnAgentCursorPos";

/** The agent's mouse. It moves at a person's pace, and the page feels it wherever it passes. */
export class AgentPointer {
  readonly #drawn = new DrawnPointer();
  #at: Point | null = null;
  #over: Element | null = null;
  #glides = 0;

  /** Reaches for the element, also while a dialog slides in or the page changes its size. Null for one without a place. */
  async approach(element: Element): Promise<Point | null> {
    for (let reaches = 1; ; reaches++) {
      if (!isInSight(element)) {
        element.scrollIntoView({ behavior: "instant", block: "center", inline: "center" });
        await sleep(SCROLL_SETTLE_MS);
      }
      const point = middleOf(element);
      if (!point) return null;
      await this.#glideTo(point);
      const now = middleOf(element);
      const isReached = now === null || (isNear(now, point) && now.x < innerWidth && now.y < innerHeight);
      if (isReached || reaches === REACHES_MAX) return now ?? point;
    }
  }

  /**
   * Presses the button and lets it go. Unless the page keeps it from that, the press moves the focus. Whoever asks for it
   * activates the element afterwards.
   */
  async press(element: Element, point: Point | null, moveFocus: (pressed: Element) => void): Promise<void> {
    if (!point) return;
    const pressed = hitTarget(element, point);
    this.#drawn.press(point);
    // Who takes the pointer's event hears nothing of the mouse until it is let go.
    const isForMouse = pressed.dispatchEvent(pointerEvent("pointerdown", point, { buttons: 1 }));
    if (isForMouse && pressed.dispatchEvent(mouseEvent("mousedown", point, { buttons: 1 }))) moveFocus(pressed);
    await sleep(PRESS_HOLD_MS);
    const released = elementAt(point);
    released?.dispatchEvent(pointerEvent("pointerup", point));
    if (isForMouse) released?.dispatchEvent(mouseEvent("mouseup", point));
    this.#drawn.release();
  }

  async #glideTo(target: Point): Promise<void> {
    this.#drawn.show();
    const start = this.#at ?? restingPoint() ?? { x: innerWidth / 2, y: innerHeight - 1 };
    const [dx, dy] = [target.x - start.x, target.y - start.y];
    const distance = Math.hypot(dx, dy);
    // Browsers slow the timers of a page that nobody sees down to one a second.
    if (distance < GLIDE_MIN_PX || document.hidden) this.#place(target);
    else {
      const duration = within(distance * 0.8, { otherwise: 0, min: 240, max: 600 });
      const ticks = Math.round(duration / TICK_MS);
      // A hand moves in a slight bow, to one side and then to the other.
      const bow = Math.min(distance * 0.12, 40) * (this.#glides++ % 2 === 0 ? 1 : -1);
      for (let tick = 1; tick <= ticks; tick++) {
        await sleep(TICK_MS);
        const time = tick / ticks;
        const way = time < 0.5 ? 2 * time ** 2 : 1 - (2 - 2 * time) ** 2 / 2;
        const aside = (Math.sin(Math.PI * time) * bow) / distance;
        this.#place({ x: start.x + dx * way - dy * aside, y: start.y + dy * way + dx * aside });
      }
    }
    keepRestingPoint(target);
    await sleep(AIM_PAUSE_MS);
  }

  #place(point: Point): void {
    this.#at = point;
    this.#drawn.moveTo(point);
    const left = this.#over;
    const entered = elementAt(point);
    if (!entered) return;
    if (entered !== left) {
      this.#over = entered;
      for (const [kind, event] of KINDS) {
        left?.dispatchEvent(event(`${kind}out`, point, { relatedTarget: entered }));
        left?.dispatchEvent(event(`${kind}leave`, point, { relatedTarget: entered, bubbles: false }));
        entered.dispatchEvent(event(`${kind}over`, point, { relatedTarget: left }));
        entered.dispatchEvent(event(`${kind}enter`, point, { relatedTarget: left, bubbles: false }));
      }
    }
    for (const [kind, event] of KINDS) entered.dispatchEvent(event(`${kind}move`, point));
  }
}

/** What a click at the point would reach: the element or something inside it. */
export function hitTarget(element: Element, point: Point | null): Element {
  if (!point) return element;
  const hit = elementAt(point);
  if (hit && isDrawnInside(hit, element)) return hit;
  throw new Error(
    "Target is covered or outside the viewport. Observe the foreground dialog or overlay before retrying.",
  );
}

export function mouseEvent(type: string, point: Point | null, more: MouseEventInit = {}): MouseEvent {
  return new MouseEvent(type, { ...at(point), ...more });
}

function pointerEvent(type: string, point: Point, more: PointerEventInit = {}): PointerEvent {
  return new PointerEvent(type, { ...at(point), pointerId: 1, pointerType: "mouse", isPrimary: true, ...more });
}

/** Pages listen for the one or the other. */
const KINDS = [
  ["pointer", pointerEvent],
  ["mouse", mouseEvent],
] as const;

function at(point: Point | null): MouseEventInit {
  const { x, y } = point ?? { x: 0, y: 0 };
  return {
    bubbles: true,
    cancelable: true,
    composed: true,
    view: window,
    clientX: x,
    clientY: y,
    screenX: x,
    screenY: y,
  };
}

/** The first line of a link that goes over several: the middle of them all may be beside it. */
function boxOf(element: Element): DOMRect | undefined {
  return Array.from(element.getClientRects()).find(({ width, height }) => width > 0 && height > 0);
}

function middleOf(element: Element): Point | null {
  const box = boxOf(element);
  return box ? { x: box.left + box.width / 2, y: box.top + box.height / 2 } : null;
}

const isNear = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y) < 1;

/** Whether the whole of the element shows: nothing that scrolls, nor the window's edge, cuts it off. */
function isInSight(element: Element): boolean {
  const box = boxOf(element);
  if (!box || !isWithin(box, { left: 0, top: 0, right: innerWidth, bottom: innerHeight })) return false;
  for (let around = drawnParentOf(element); around; around = drawnParentOf(around)) {
    const { overflowX, overflowY } = getComputedStyle(around);
    const edges = around.getBoundingClientRect();
    const { left, right } = overflowX === "visible" ? box : edges;
    const { top, bottom } = overflowY === "visible" ? box : edges;
    if (!isWithin(box, { left, top, right, bottom })) return false;
  }
  return true;
}

type Edges = Pick<DOMRect, "left" | "top" | "right" | "bottom">;

const isWithin = (box: Edges, edges: Edges) =>
  box.left >= edges.left && box.top >= edges.top && box.right <= edges.right && box.bottom <= edges.bottom;

/** Where the pointer came to rest on the page before, if that had the same origin. */
function restingPoint(): Point | null {
  try {
    const { x, y } = JSON.parse(sessionStorage.getItem(RESTING_POINT_KEY) ?? "{}");
    return typeof x === "number" && typeof y === "number" ? { x, y } : null;
  } catch {
    return null; // Some pages have no storage.
  }
}

function keepRestingPoint(point: Point): void {
  try {
    sessionStorage.setItem(RESTING_POINT_KEY, JSON.stringify(point));
  } catch {
    // Without it the pointer comes in from the edge again.
  }
}
