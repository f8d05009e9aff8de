import { clamp } from "@vueuse/core";

export type Box = { x: number; y: number; width: number; height: number };
/** What of a pane is free for a floating window. */
export type Room = { width: number; height: number; left: number; right: number; bottom: number };
export type Corner = "nw" | "ne" | "sw" | "se";

const LEAST = { width: 320, height: 192 };
const START = { width: 544, height: 360 };
const MARGIN = 8;
const ABOVE_COMPOSER = 112;

/** Where there is no room at all, the lower bound counts. */
const held = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));

function limitsOf({ width, height, left, right }: Room) {
  return {
    width: Math.max(LEAST.width, width - left - right - 24),
    height: Math.max(LEAST.height, Math.floor(height * 0.9)),
    left: left + MARGIN,
    right: width - right - MARGIN,
  };
}

/** The same window within its bounds. */
export function heldBox(box: Box, room: Room): Box {
  const limits = limitsOf(room);
  const width = clamp(box.width, LEAST.width, limits.width);
  const height = clamp(box.height, LEAST.height, limits.height);
  return {
    width,
    height,
    x: held(box.x, limits.left, limits.right - width),
    y: held(box.y, MARGIN, room.height - height - MARGIN),
  };
}

/** Beside the end of the talk, above the composer. */
export function startBox(room: Room): Box {
  const x = room.width - room.right - START.width - 2 * MARGIN;
  const y = room.height - START.height - Math.max(ABOVE_COMPOSER, room.bottom + MARGIN);
  return heldBox({ ...START, x, y }, room);
}

/** The window after one of its corners moved. The opposite corner stays. */
export function resizedBox(start: Box, corner: Corner, { dx, dy }: { dx: number; dy: number }, room: Room): Box {
  const limits = limitsOf(room);
  const movesLeft = corner.endsWith("w");
  const movesTop = corner.startsWith("n");
  const fixed = movesLeft
    ? held(start.x + start.width, limits.left + LEAST.width, limits.right)
    : held(start.x, limits.left, limits.right - LEAST.width);
  const widest = Math.max(LEAST.width, movesLeft ? fixed - limits.left : limits.right - fixed);
  const width = clamp(start.width + (movesLeft ? -dx : dx), LEAST.width, widest);
  const bottom = start.y + start.height;
  // Its head has to stay in reach.
  const highest = Math.max(LEAST.height, movesTop ? Math.min(limits.height, bottom - MARGIN) : limits.height);
  const height = clamp(start.height + (movesTop ? -dy : dy), LEAST.height, highest);
  return {
    width,
    height,
    x: held(movesLeft ? fixed - width : fixed, limits.left, limits.right - width),
    y: movesTop ? bottom - height : start.y,
  };
}
