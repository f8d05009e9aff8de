/*
 * Turns pointer, tap and wheel events on a container into one transform, handed out as a style for
 * the picture. Handlers work out a wanted transform with the helpers of pan-zoom-math and pass it
 * to `apply`, which bounds it by the present sizes before storing it; `reset` stores the fitted
 * one directly. A drag or pinch is measured from `start`, so `grip` has to run whenever a tracked
 * pointer joins or leaves. Taps are followed separately, since a mouse on a fitted picture can
 * double click without being captured.
 */
import { useElementSize, useEventListener } from "@vueuse/core";
import { computed, type Ref, ref, shallowRef, watch } from "vue";
import {
  clampTransform,
  FITTED,
  type Grip,
  gripOf,
  type Point,
  pinched,
  type Transform,
  wheelFactor,
  zoomedAbout,
} from "./pan-zoom-math.ts";

const DOUBLE_TAP_SCALE = 2.5;
/** A picture that is let go at about its own size fits again. */
const RESET_BELOW = 1.05;
const TAP = { px: 8, ms: 300 };
const DOUBLE_TAP = { px: 30, ms: 350 };

type Press = Point & { at: number };

const isNear = (one: Point, other: Point, px: number) => Math.hypot(one.x - other.x, one.y - other.y) <= px;

/**
 * Lets the person look closer at a picture that fills its frame: with two fingers, with Control and the wheel, or with a
 * double click. The picture takes `imageStyle`.
 */
export function usePanZoom(
  container: Readonly<Ref<HTMLElement | null>>,
  image: Readonly<Ref<HTMLImageElement | null>>,
) {
  const transform = shallowRef(FITTED);
  const zoomed = computed(() => transform.value.scale > 1);
  const { width, height } = useElementSize(container);

  const pointers = new Map<number, Point>();
  const gesturing = ref(false);
  // Moves are computed from this fixed beginning and not from the previous move, so rounding and
  // clamping do not add up during a gesture.
  let start: { from: Transform; grip: Grip } | null = null;
  let tap: (Press & { id: number }) | null = null;
  let lastTap: Press | null = null;

  function apply(wanted: Transform): void {
    const frame = { width: width.value, height: height.value };
    if (!frame.width || !frame.height) return;
    const { naturalWidth, naturalHeight } = image.value ?? {};
    // Until the image has loaded its natural size is 0 or absent, and the frame's size stands in;
    // the "load" listener clamps again with the real one.
    const picture = naturalWidth && naturalHeight ? { width: naturalWidth, height: naturalHeight } : frame;
    transform.value = clampTransform(wanted, frame, picture);
  }
  function reset(): void {
    transform.value = FITTED;
  }
  const fitAgain = () => {
    if (zoomed.value) apply(transform.value);
  };
  watch([width, height], fitAgain);
  useEventListener(image, "load", fitAgain);

  function pointOf({ clientX, clientY }: MouseEvent): Point {
    const { left, top } = container.value!.getBoundingClientRect();
    return { x: clientX - left, y: clientY - top };
  }
  function grip(): void {
    gesturing.value = pointers.size > 0;
    start = gesturing.value ? { from: transform.value, grip: gripOf([...pointers.values()]) } : null;
  }

  useEventListener(container, "pointerdown", (event) => {
    if (event.button !== 0 || (event.target as Element).closest("button")) return;
    const point = pointOf(event);
    // A second finger makes this a pinch, so the tap that the first one began is dropped.
    tap = pointers.size === 0 ? { ...point, id: event.pointerId, at: event.timeStamp } : null;
    // A mouse has nothing to drag while the picture fits, but its tap is already noted above.
    if (event.pointerType !== "touch" && !zoomed.value) return;
    event.preventDefault();
    container.value!.setPointerCapture(event.pointerId);
    pointers.set(event.pointerId, point);
    grip();
  });
  useEventListener(container, "pointermove", (event) => {
    const point = pointOf(event);
    if (tap?.id === event.pointerId && !isNear(tap, point, TAP.px)) tap = null;
    if (!start || !pointers.has(event.pointerId)) return;
    pointers.set(event.pointerId, point);
    apply(pinched(start.from, start.grip, gripOf([...pointers.values()])));
  });
  useEventListener(container, ["pointerup", "pointercancel"], (event) => {
    if (tap?.id === event.pointerId) {
      if (event.type === "pointerup" && event.timeStamp - tap.at <= TAP.ms) tapAt({ ...tap, at: event.timeStamp });
      tap = null;
    }
    // False for a pointer that was never captured, which leaves the transform alone.
    if (!pointers.delete(event.pointerId)) return;
    grip();
    if (pointers.size === 0 && transform.value.scale < RESET_BELOW) reset();
  });

  function tapAt(press: Press): void {
    // Releases at 1,000 and 1,300 ms within 30 px make a pair. `lastTap` is then cleared, so a
    // third tap begins a new pair.
    const isSecond = lastTap && press.at - lastTap.at <= DOUBLE_TAP.ms && isNear(lastTap, press, DOUBLE_TAP.px);
    lastTap = isSecond ? null : press;
    if (!isSecond) return;
    if (zoomed.value) reset();
    else apply(zoomedAbout(transform.value, DOUBLE_TAP_SCALE, press));
  }

  useEventListener(
    container,
    "wheel",
    (event) => {
      const { x, y, scale } = transform.value;
      if (event.ctrlKey) {
        event.preventDefault();
        apply(zoomedAbout(transform.value, scale * wheelFactor(event), pointOf(event)));
      } else if (zoomed.value) {
        event.preventDefault();
        apply({ x: x - event.deltaX, y: y - event.deltaY, scale });
      }
    },
    { passive: false },
  );

  return {
    zoomed,
    gesturing,
    zoomPercent: computed(() => Math.round(transform.value.scale * 100)),
    imageStyle: computed(() => {
      const { x, y, scale } = transform.value;
      return zoomed.value
        ? { transform: `translate(${x}px, ${y}px) scale(${scale})`, transformOrigin: "0 0" }
        : undefined;
    }),
    reset,
  };
}
