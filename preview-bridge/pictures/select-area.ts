import type { PageRect } from "#shared/preview-element.ts";
import { ON_TOP, overlay, raise } from "../core/overlay.ts";
import { onPerson, swallow } from "../picker/person-events.ts";
import { type Point, pointOf, rectBetween } from "../picker/points.ts";
import { PressGuard } from "../picker/press-guard.ts";

const SMALLEST = 4;

const presses = new PressGuard();
let current = new AbortController();

/** Lets the person drag out an area of what they see. A new selection ends the one before. */
export function selectArea(signal: AbortSignal): Promise<PageRect> {
  current.abort(new Error("Cancelled"));
  const own = new AbortController();
  current = own;
  const { promise, resolve, reject } = Promise.withResolvers<PageRect>();
  const layer = overlay("__tarnAreaSelect", {
    inset: "0",
    background: "rgb(0 0 0 / 20%)",
    cursor: "crosshair",
    pointerEvents: "auto",
    zIndex: String(ON_TOP - 2),
  });
  const frame = overlay("__tarnAreaSelectFrame", {
    display: "none",
    border: "1px solid white",
    background: "rgb(255 255 255 / 25%)",
  });
  layer.append(frame);
  let start: Point | null = null;
  let area: PageRect | null = null;

  // Not on the layer: an open dialog lets nothing outside of it be touched.
  presses.start((event) => {
    if (event.type === "pointerdown" && (event as PointerEvent).button === 0) start = pointOf(event);
    if (event.type !== "pointerup" || !start) return;
    if (area && area.w >= SMALLEST && area.h >= SMALLEST) resolve(area);
    else reject(new Error("Selection too small"));
  });
  const ended = new AbortController();
  onPerson("pointermove", ended.signal, (event) => {
    const point = start && pointOf(event);
    if (!start || !point) return;
    area = rectBetween(start, point);
    const { x, y, w, h } = area;
    Object.assign(frame.style, { display: "block", left: `${x}px`, top: `${y}px`, width: `${w}px`, height: `${h}px` });
  });
  onPerson("keydown", ended.signal, (event) => {
    if (event.key !== "Escape") return;
    swallow(event);
    reject(new Error("Cancelled"));
  });
  const given = AbortSignal.any([signal, own.signal]);
  given.addEventListener("abort", () => reject(given.reason));

  raise(layer, document.documentElement);
  // The person comes from a button of the window, and Escape has to arrive here.
  window.focus();
  return promise.finally(() => {
    ended.abort();
    if (current === own) presses.stopAfterPress();
    layer.remove();
  });
}
