/*
 * Asks the page where the preview frame is seen, captures that area of the window and asks again,
 * so that a frame that moved or was covered meanwhile yields an error instead of a picture.
 */
import type { OperationReply } from "#ipc/operations.ts";
import { FRAME_WATCH, type FrameWatch, type PageArea, type PreviewCaptureRequest } from "#ipc/preview-capture.ts";
import type { AppWindow, Rect, Size } from "#platform/types.ts";

/**
 * Counted before base64, which adds a third.
 */
const PICTURE_MAX = 8 * 1_024 * 1_024;

/** Takes a picture of the previewed page in a window, once it is certain that it shows nothing else. */
export async function capturePreview(
  window: AppWindow,
  request: PreviewCaptureRequest,
): Promise<OperationReply<"app.capturePreview">> {
  const ask = (moment: keyof FrameWatch) =>
    window.run<PageArea | null>(`${FRAME_WATCH}.${moment}(${JSON.stringify(request)})`);
  requireInView(window);
  const before = await ask("begin");
  if (!before) throw new Error("Preview frame is hidden or covered.");
  // The answer took time, and the person may have left the window.
  requireInView(window);
  const { zoom, content } = window.state();
  const picture = await window.capture(captureDipRect(before, zoom, content));
  requireInView(window);
  const after = await ask("end");
  // The zoom is compared on its own, because the area is in page units and can stay equal while
  // its pixels move.
  const isSame = JSON.stringify(after) === JSON.stringify(before) && window.state().zoom === zoom;
  if (!isSame || picture.empty) throw new Error("Preview changed during capture.");
  const bytes = request.format === "png" ? picture.png() : await picture.jpeg(request.agent ? 60 : 85);
  if (bytes.length === 0 || bytes.length > PICTURE_MAX) throw new Error("Preview screenshot is too large.");
  return { base64: Buffer.from(bytes).toString("base64") };
}

function requireInView(window: AppWindow): void {
  const { destroyed, visible, minimised, focused } = window.state();
  if (destroyed || !visible || minimised || !focused) throw new Error("Preview window is not visible.");
}

/** The whole pixels of the window within an area of its page. */
export function captureDipRect({ x, y, width, height }: PageArea, zoom: number, content: Size): Rect {
  // Edges round inwards, so that no pixel reaches outside the area. With x 0.5, width 10 and zoom
  // 1.5, the span 0.75 to 15.75 becomes 1 to 15, a width of 14.
  const left = Math.ceil(x * zoom);
  const top = Math.ceil(y * zoom);
  return {
    x: left,
    y: top,
    width: Math.max(0, Math.min(content.width, Math.floor((x + width) * zoom)) - left),
    height: Math.max(0, Math.min(content.height, Math.floor((y + height) * zoom)) - top),
  };
}
