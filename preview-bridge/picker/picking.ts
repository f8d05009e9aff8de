/*
 * Turns moves, presses and keys into a pick: one element, a collection or a dragged area. The
 * start of a press notes its place, moves with the button held may draw out an area, and the first
 * release event decides. Keys act on the pointed element without any press. The collection is not
 * emptied after a pick, so an instance serves for one round of choosing.
 */
import type { PageRect } from "#shared/preview-element.ts";
import { isElement } from "../page/nodes.ts";
import { pickTargetAt } from "./hit-testing.ts";
import { containerOf, elementsInRegion, PICKER_MAX_REGION_ELEMENTS } from "./picked-area.ts";
import { PointedElement } from "./pointed-element.ts";
import { boxContains, distance, type Point, pointOf, rectBetween } from "./points.ts";

/**
 * Limits what Shift collects. A last plain click or Enter still adds its element, so a pick can
 * hold nine.
 */
const PICKER_MAX_SELECTED = 8;
const PICKER_DRAG_THRESHOLD = 8;
/** One press reports up to three releases. */
const SAME_PRESS_MS = 500;
const PRESS_STARTS = ["pointerdown", "mousedown", "touchstart"];
const PRESS_ENDS = ["pointerup", "mouseup", "touchend", "click"];

/** What the person picked. An area has a container: what it lies in. */
export type Pick = {
  elements: readonly Element[];
  area?: { region: PageRect; container: Element };
};

export interface PickingEvents {
  /** The person has added an element to the collection, or taken one out. */
  collected(elements: readonly Element[]): void;
  /**
   * With "press", further events of the same press may still follow; with "key" there are none.
   */
  picked(pick: Pick, how: "press" | "key"): void;
  cancelled(): void;
}

/** From the moment in which the person starts to choose until they have chosen. */
export class Picking {
  readonly pointed = new PointedElement();
  readonly #events: PickingEvents;
  /**
   * Replaced and not changed in place, so a list handed to a listener stays as it was.
   */
  #collection: readonly Element[] = [];
  #pressedAt: Point | null = null;
  #area: PageRect | null = null;
  #releasedAt = 0;

  constructor(events: PickingEvents) {
    this.#events = events;
  }

  /** The area that is being dragged out. */
  get area(): PageRect | null {
    return this.#area;
  }

  get hasCollection(): boolean {
    return this.#collection.length > 0;
  }

  move(event: MouseEvent): void {
    this.pointed.move(event);
    if (!this.#pressedAt) return;
    const point = pointOf(event);
    if (!point || (event.buttons & 1) === 0) {
      // The button was let go somewhere else.
      this.#pressedAt = null;
      this.#area = null;
    } else if (this.#area || distance(point, this.#pressedAt) >= PICKER_DRAG_THRESHOLD) {
      // Once there is an area it follows the pointer, even back to within the threshold of the
      // start.
      this.#area = rectBetween(this.#pressedAt, point);
    }
  }

  press(event: Event): void {
    // Other buttons than the main one are ignored. Touch events have no button, and undefined > 0
    // is false, so they pass.
    if ((event as MouseEvent).button > 0) return;
    if (PRESS_STARTS.includes(event.type)) {
      // A mousedown that follows a pointerdown keeps the place noted first.
      if (event.type !== "mousedown" || !this.#pressedAt) this.#pressedAt = pointOf(event);
      // Lets a quick second press count: without it, a release 200 ms after the last one would be
      // taken for the same press.
      this.#releasedAt = 0;
    } else if (PRESS_ENDS.includes(event.type) && Date.now() - this.#releasedAt >= SAME_PRESS_MS) {
      // If pointerup comes at 0 ms, the mouseup and click a few milliseconds later fall within the
      // 500 and are dropped.
      this.#releasedAt = Date.now();
      this.#release(event as MouseEvent);
    }
  }

  /** Whether the key meant something here. */
  pressKey(key: string): boolean {
    const { element } = this.pointed;
    switch (key) {
      case "Escape":
        this.#events.cancelled();
        return true;
      case "ArrowUp":
        return this.pointed.step("up");
      case "ArrowDown":
        return this.pointed.step("down");
      case "Shift+Enter":
        if (element) this.#toggle(element);
        return element !== null;
      case "Enter":
        return this.#finish(element);
      case "Finish":
        // Takes the collection alone, where Enter would add the pointed element to it.
        return this.#finish(this.hasCollection ? null : element);
      default:
        return false;
    }
  }

  #finish(last: Element | null): boolean {
    const elements = this.#with(last ? [last] : []);
    if (elements.length > 0) this.#events.picked({ elements }, "key");
    // With nothing to pick the key counts as unhandled, and the picker stays on.
    return elements.length > 0;
  }

  #release(event: MouseEvent): void {
    const region = this.#area;
    this.#pressedAt = null;
    this.#area = null;
    if (region) {
      const found = elementsInRegion(region);
      // The collection comes first and survives the cut: with 8 collected and 12 others found, the
      // 8 and the first 4 found remain.
      const elements = this.#with(found).slice(0, PICKER_MAX_REGION_ELEMENTS);
      this.#events.picked({ elements, area: { region, container: containerOf(found, region) } }, "press");
      return;
    }
    const element = this.#pressedElement(event);
    if (event.shiftKey) {
      if (element) this.#toggle(element);
    } else this.#events.picked({ elements: this.#with(element ? [element] : []) }, "press");
  }

  /** A click by keyboard or script has a place of its own, the page's corner: only one inside its target counts. */
  #pressedElement(event: Event): Element | null {
    const point = pointOf(event);
    const { element, stepped } = this.pointed;
    // What keys or the wheel chose wins over what lies under the pointer, as long as the press
    // falls inside its box.
    if (stepped && (!point || boxContains(stepped, point))) return stepped;
    const target = isElement(event.target as Node) ? (event.target as Element) : null;
    const hit = point && (!target || boxContains(target, point)) ? pickTargetAt(point) : null;
    return hit ?? target ?? element;
  }

  #toggle(element: Element): void {
    if (element === document.documentElement) return;
    if (this.#collection.includes(element)) this.#collection = this.#collection.filter((other) => other !== element);
    else if (this.#collection.length < PICKER_MAX_SELECTED) this.#collection = [...this.#collection, element];
    // Also called when the collection is full and a ninth element was refused; the count then
    // stays at 8.
    this.#events.collected(this.#collection);
  }

  #with(elements: readonly Element[]): Element[] {
    // The set drops duplicates and keeps the first place of each: a and b with a again gives a, b.
    return Array.from(new Set([...this.#collection, ...elements]));
  }
}
