import { isElement } from "../page/nodes.ts";
import { pickerChildOf, pickerParentOf, pickTargetAt } from "./hit-testing.ts";
import { distance, type Point, pointOf } from "./points.ts";

/** A hand on the mouse is never quite still. */
const STEP_RELEASE = 6;
const WHEEL_STEP = 50;
/** What a wheel's delta counts, by its mode: pixels, lines, pages. */
const WHEEL_UNITS = [1, 16, 400];

/** What the person points at: what they see under the pointer, or where keys and wheel went from there. */
export class PointedElement {
  #element: Element | null = null;
  #point: Point | null = null;
  #eventTarget: Element | null = null;
  /** Whether something else may be under the pointer by now. */
  #isStale = false;
  #isStepped = false;
  #steppedAt: Point | null = null;
  /** The way up, to come down again. */
  #trail: Element[] = [];
  #wheel = 0;

  get element(): Element | null {
    return this.#element?.isConnected ? this.#element : null;
  }

  /** The element, where keys or the wheel chose it. */
  get stepped(): Element | null {
    return this.#isStepped ? this.element : null;
  }

  move(event: Event): void {
    const point = pointOf(event);
    if (!point || !this.#steppedAt || distance(point, this.#steppedAt) >= STEP_RELEASE) this.#isStepped = false;
    this.#point = point;
    this.#eventTarget = isElement(event.target as Node) ? (event.target as Element) : null;
    this.#isStale = true;
  }

  /** The page has moved under the pointer. */
  shift(): void {
    this.#isStale = true;
  }

  update(): void {
    if (!this.#isStale || this.#isStepped) return;
    this.#isStale = false;
    const element = (this.#point && pickTargetAt(this.#point)) ?? this.#eventTarget;
    if (!element || element === this.#element) return;
    this.#element = element;
    this.#trail = [];
  }

  /** Goes to the element around this one, or inside it. False only in a page without anything to point at. */
  step(direction: "up" | "down"): boolean {
    const from = this.element;
    if (!from) {
      this.#trail = [];
      this.#stepTo(document.body);
      return this.#element !== null;
    }
    if (direction === "up") {
      const parent = pickerParentOf(from);
      if (parent) this.#trail.push(from);
      this.#stepTo(parent);
    } else this.#stepTo(this.#trail.pop() ?? pickerChildOf(from, this.#point));
    return true;
  }

  /** Steps in the direction in which the wheel turns. */
  turnWheel({ deltaMode, deltaX, deltaY }: WheelEvent): void {
    const delta = (deltaY || deltaX) * (WHEEL_UNITS[deltaMode] ?? 1);
    this.#wheel = (delta * this.#wheel < 0 ? 0 : this.#wheel) + delta;
    if (Math.abs(this.#wheel) < WHEEL_STEP) return;
    this.step(this.#wheel < 0 ? "up" : "down");
    this.#wheel = 0;
  }

  #stepTo(element: Element | null): void {
    if (!element) return;
    this.#element = element;
    this.#isStepped = true;
    this.#steppedAt = this.#point;
  }
}
