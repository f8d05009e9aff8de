import type { FrameWatch, PageArea, PreviewCaptureRequest } from "#ipc/preview-capture.ts";

type Edges = { left: number; top: number; right: number; bottom: number };

/** No picture takes longer. A watch that nobody ends goes by itself. */
const WATCH_MS = 2_000;

/** Tells where a frame is seen by itself, so that a picture of the window shows nothing but the frame. */
export function createFrameWatch(): FrameWatch {
  const watches = new Map<string, () => boolean>();
  return {
    begin(request) {
      watches.get(request.frameKey)?.();
      watches.set(
        request.frameKey,
        watchPage(() => watches.delete(request.frameKey)),
      );
      return visibleArea(request);
    },
    end(request) {
      const area = visibleArea(request);
      return watches.get(request.frameKey)?.() ? area : null;
    },
  };
}

/** The returned function ends the watch, and answers whether everything stood still. */
function watchPage(onEnd: () => void): () => boolean {
  let changed = false;
  const change = () => {
    changed = true;
  };
  const observer = new MutationObserver(change);
  observer.observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
  const life = new AbortController();
  const { signal } = life;
  addEventListener("scroll", change, { capture: true, signal });
  addEventListener("resize", change, { signal });
  const end = () => {
    if (observer.takeRecords().length > 0) change();
    observer.disconnect();
    life.abort();
    clearTimeout(timer);
    onEnd();
    return !changed;
  };
  const timer = setTimeout(end, WATCH_MS);
  return end;
}

/** The part of a frame, or of a selection in it, that the person sees as it is. Null when that is not certain. */
export function visibleArea({ frameKey, rect }: Pick<PreviewCaptureRequest, "frameKey" | "rect">): PageArea | null {
  if (document.visibilityState !== "visible" || (visualViewport && visualViewport.scale !== 1)) return null;
  const frame = document.querySelector<HTMLIFrameElement>(
    `iframe[data-testid="live-preview-iframe"][data-preview-capture="${CSS.escape(frameKey)}"]`,
  );
  if (!frame?.clientWidth || !frame.clientHeight) return null;
  const [scaleX, scaleY] = scaleOf(frame);
  if (!isScale(scaleX) || !isScale(scaleY)) return null;
  const box = frame.getBoundingClientRect();
  const x = box.left + frame.clientLeft * scaleX;
  const y = box.top + frame.clientTop * scaleY;
  const { x: left, y: top, w, h } = rect ?? { x: 0, y: 0, w: frame.clientWidth, h: frame.clientHeight };
  const area: Edges = {
    left: Math.max(x, x + left * scaleX),
    top: Math.max(y, y + top * scaleY),
    right: Math.min(x + frame.clientWidth * scaleX, x + (left + w) * scaleX),
    bottom: Math.min(y + frame.clientHeight * scaleY, y + (top + h) * scaleY),
  };
  for (let element: HTMLElement | null = frame; element; element = element.parentElement) {
    if (!clipTo(area, element, element === frame)) return null;
  }
  const isInside = area.left >= 0 && area.top >= 0 && area.right <= innerWidth && area.bottom <= innerHeight;
  if (!isInside || area.right <= area.left || area.bottom <= area.top || isCovered(area, frame)) return null;
  return { x: area.left, y: area.top, width: area.right - area.left, height: area.bottom - area.top };
}

const isScale = (scale: number) => Number.isFinite(scale) && scale > 0;

function scaleOf(element: HTMLElement): [number, number] {
  const { width, height } = element.getBoundingClientRect();
  return [width / element.offsetWidth, height / element.offsetHeight];
}

/** Leaves of the area what the element lets through. False when the element draws it other than it is. */
function clipTo(area: Edges, element: HTMLElement, isFrame: boolean): boolean {
  const style = getComputedStyle(element);
  if (isAltered(style)) return false;
  if (isFrame && [style.paddingTop, style.paddingRight, style.paddingBottom, style.paddingLeft].some(isLength))
    return false;
  const corners = [
    style.borderTopLeftRadius,
    style.borderTopRightRadius,
    style.borderBottomRightRadius,
    style.borderBottomLeftRadius,
  ];
  const radius = Math.max(
    ...corners.flatMap((corner) => corner.split(" ").map((part) => Number.parseFloat(part) || 0)),
  );
  if (radius > 0 && corners.some((corner) => corner.includes("%"))) return false;

  const clipsX = isFrame || CLIPS.test(style.overflowX);
  const clipsY = isFrame || CLIPS.test(style.overflowY);
  if (!clipsX && !clipsY) return true;
  const [scaleX, scaleY] = scaleOf(element);
  if (!isScale(scaleX) || !isScale(scaleY)) return false;
  const { left, top } = element.getBoundingClientRect();
  if (clipsX) {
    area.left = Math.max(area.left, left + (element.clientLeft + radius) * scaleX);
    area.right = Math.min(area.right, left + (element.clientLeft + element.clientWidth - radius) * scaleX);
  }
  if (clipsY) {
    area.top = Math.max(area.top, top + (element.clientTop + radius) * scaleY);
    area.bottom = Math.min(area.bottom, top + (element.clientTop + element.clientHeight - radius) * scaleY);
  }
  return true;
}

const CLIPS = /^(?:hidden|clip|scroll|auto)$/;
const isLength = (length: string) => Number.parseFloat(length) > 0;
const isSet = (value: string) => value !== "" && value !== "none";

function isAltered(style: CSSStyleDeclaration): boolean {
  const { display, visibility, opacity, clipPath, filter, perspective, rotate, maskImage, mixBlendMode } = style;
  if (display === "none" || visibility !== "visible" || Number(opacity) < 1 || mixBlendMode !== "normal") return true;
  if ([clipPath, filter, perspective, rotate, maskImage].some(isSet)) return true;
  if (isSet(style.scale) && style.scale.split(" ").some((scale) => !(Number.parseFloat(scale) > 0))) return true;
  if (!isSet(style.transform)) return false;
  const { is2D, a, b, c, d } = new DOMMatrixReadOnly(style.transform);
  return !is2D || b !== 0 || c !== 0 || a <= 0 || d <= 0;
}

/** What changes no colour by a single step is not seen. */
const FAINTEST = 1 / 255;

/** The talk reaches below the tools, so what has a place there has to be told from what lies above the frame. */
function isCovered(area: Edges, frame: HTMLElement): boolean {
  return Array.from(document.body.querySelectorAll("*")).some((element) => {
    if (element.contains(frame)) return false;
    const box = element.getBoundingClientRect();
    const left = Math.max(box.left, area.left);
    const right = Math.min(box.right, area.right);
    const top = Math.max(box.top, area.top);
    const bottom = Math.min(box.bottom, area.bottom);
    if (right <= left || bottom <= top) return false;
    const { display, visibility, opacity } = getComputedStyle(element);
    if (display === "none" || visibility !== "visible" || Number(opacity) < FAINTEST) return false;
    // Elements that let the pointer through are not in this list: for all that is known, they lie above.
    const fromTop = document.elementsFromPoint((left + right) / 2, (top + bottom) / 2);
    return !fromTop.includes(frame) || fromTop.indexOf(element) < fromTop.indexOf(frame);
  });
}
