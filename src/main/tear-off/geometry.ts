import type { Point, Rect, Size } from "#platform/types.ts";

/** Where the cursor holds a torn-off window, measured from its top left corner. */
const TAB_GRAB: Point = { x: 140, y: 20 };

/** The bounds of a window held by the cursor, as large as its source and within the screen's work area. */
export function detachedBounds(cursor: Point, size: Size, workArea: Rect): Rect {
  const width = Math.min(size.width, workArea.width);
  const height = Math.min(size.height, workArea.height);
  return {
    x: Math.round(clamp(cursor.x - TAB_GRAB.x, workArea.x, workArea.x + workArea.width - width)),
    y: Math.round(clamp(cursor.y - TAB_GRAB.y, workArea.y, workArea.y + workArea.height - height)),
    width,
    height,
  };
}

export function containsPoint({ x, y, width, height }: Rect, point: Point): boolean {
  return point.x >= x && point.x < x + width && point.y >= y && point.y < y + height;
}

function clamp(value: number, low: number, high: number): number {
  return Math.min(Math.max(value, low), high);
}
