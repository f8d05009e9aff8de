import { clamp } from "@vueuse/core";

export type Point = { x: number; y: number };
export type Size = { width: number; height: number };
/** Where the top left corner of a picture's element is in its frame, and how much larger it is than when it fits. */
export type Transform = Point & { scale: number };
/** Where the fingers are: the middle between them, and how far apart they are. */
export type Grip = { middle: Point; distance: number };

export const FITTED: Transform = { x: 0, y: 0, scale: 1 };
const MAX_SCALE = 8;

/** Leaves no gap beside a picture that is larger than its frame, and centres one that is smaller. */
export function clampTransform({ x, y, scale }: Transform, frame: Size, picture: Size): Transform {
  const fit = Math.min(1, frame.width / picture.width, frame.height / picture.height);
  const along = (offset: number, room: number, length: number) => {
    // The element is as large as the frame; the picture stands in its middle.
    const margin = ((room - length * fit) / 2) * scale;
    const shown = length * fit * scale;
    return shown <= room ? (room - shown) / 2 - margin : clamp(offset, room - shown - margin, 0 - margin);
  };
  return { x: along(x, frame.width, picture.width), y: along(y, frame.height, picture.height), scale };
}

/** The point of the picture under `point` stays under it. */
export function zoomedAbout(from: Transform, scale: number, point: Point): Transform {
  const held = clamp(scale, 1, MAX_SCALE);
  const ratio = held / from.scale;
  return { x: point.x - (point.x - from.x) * ratio, y: point.y - (point.y - from.y) * ratio, scale: held };
}

export function gripOf([first, second]: readonly Point[]): Grip {
  if (!first || !second) return { middle: first ?? { x: 0, y: 0 }, distance: 0 };
  return {
    middle: { x: (first.x + second.x) / 2, y: (first.y + second.y) / 2 },
    distance: Math.hypot(first.x - second.x, first.y - second.y),
  };
}

/** What was under the fingers at the start stays under them. */
export function pinched(from: Transform, start: Grip, now: Grip): Transform {
  const ratio = start.distance && now.distance ? now.distance / start.distance : 1;
  const { x, y, scale } = zoomedAbout(from, from.scale * ratio, start.middle);
  return { x: x + now.middle.x - start.middle.x, y: y + now.middle.y - start.middle.y, scale };
}

/** By how much a turn of the wheel zooms. */
export function wheelFactor({ deltaY, deltaMode }: Pick<WheelEvent, "deltaY" | "deltaMode">): number {
  const LINES = 1;
  return Math.exp(-clamp(deltaMode === LINES ? deltaY * 16 : deltaY, -50, 50) / 100);
}
