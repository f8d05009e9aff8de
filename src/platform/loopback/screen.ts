import type { Point, Rect, Size } from "../types.ts";

/** What is known of the person's screen: where the cursor is, what room there is, and who has the focus. */
export class Screen<Window> {
  readonly headless: boolean;
  #cursor: Point = { x: 0, y: 0 };
  /** A test moves the cursor itself; then what pages say of it no longer counts. */
  #steered = false;
  #workArea: Rect | null = null;
  focused: Window | null = null;

  constructor(headless: boolean) {
    this.headless = headless;
  }

  get cursor(): Point {
    return this.#cursor;
  }

  /** Null until a page has told it. */
  get measuredArea(): Rect | null {
    return this.#workArea;
  }

  /** What Chromium is told to pretend without a screen, until a page says otherwise. */
  get workArea(): Rect {
    return this.#workArea ?? { x: 0, y: 0, width: 1920, height: 1080 };
  }

  set workArea(area: Rect) {
    this.#workArea = area;
  }

  /** The place of a new window: in the middle, and no larger than there is room. */
  middle(size: Size): Rect {
    const { x, y, ...room } = this.workArea;
    const width = Math.min(size.width, room.width);
    const height = Math.min(size.height, room.height);
    return {
      x: x + Math.round((room.width - width) / 2),
      y: y + Math.round((room.height - height) / 2),
      width,
      height,
    };
  }

  cursorSeen(point: Point): void {
    if (!this.#steered) this.#cursor = point;
  }

  steerCursor(point: Point): void {
    this.#steered = true;
    this.#cursor = point;
  }
}
