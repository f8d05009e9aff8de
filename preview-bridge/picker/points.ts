/*
 * Small helpers for places in the viewport: they read them from events, measure between them and
 * compare them with the boxes of elements.
 */
import type { PageRect } from "#shared/preview-element.ts";

/** In the viewport. */
export type Point = { x: number; y: number };

/**
 * Adds up both axes instead of taking the straight line: from 0, 0 to 5, 3 it is 8.
 */
export const distance = (a: Point, b: Point): number => Math.abs(a.x - b.x) + Math.abs(a.y - b.y);

/** Where an event happened; null for one without a place. */
export function pointOf(event: Event): Point | null {
  // At touchend the lifted finger is no longer in touches, only in changedTouches.
  const { clientX: x, clientY: y } = (event as TouchEvent).changedTouches?.[0] ?? (event as MouseEvent);
  return typeof x === "number" ? { x, y } : null;
}

export const rectBetween = (a: Point, b: Point): PageRect => ({
  x: Math.min(a.x, b.x),
  y: Math.min(a.y, b.y),
  w: Math.abs(a.x - b.x),
  h: Math.abs(a.y - b.y),
});

/** The element's place in the viewport. */
export function rectOf(element: Element): PageRect {
  const { x, y, width: w, height: h } = element.getBoundingClientRect();
  return { x, y, w, h };
}

export function boxContains(element: Element, { x, y }: Point): boolean {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  // The edges belong to the box.
  return x >= left && x <= right && y >= top && y <= bottom;
}

export function hasBox(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  return width > 0 && height > 0;
}
