import type { Point, Rect } from "../types.ts";

/** What is known of the person's screen: where the cursor is, what room there is, and who has the focus. */
export class Screen<Window> {
  readonly headless: boolean;
  #cursor: Point = { x: 0, y: 0 };
  /** A test moves the cursor itself; then what pages say of it no longer counts. */
  #steered = false;
  workArea: Rect = { x: 0, y: 0, width: 1920, height: 1080 };
  focused: Window | null = null;

  constructor(headless: boolean) {
    this.headless = headless;
  }

  get cursor(): Point {
    return this.#cursor;
  }

  cursorSeen(point: Point): void {
    if (!this.#steered) this.#cursor = point;
  }

  steerCursor(point: Point): void {
    this.#steered = true;
    this.#cursor = point;
  }
}
