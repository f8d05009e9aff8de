import { FRAME_WATCH, type PreviewCaptureRequest } from "#ipc/preview-capture.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { inTime } from "#shared/waiting.ts";
import { callOperation } from "../../../shell/base/call-operation.ts";
import { createFrameWatch } from "./frame-watch.ts";

/** Takes the picture of a frame, in base64. */
export type CaptureFrame = (
  frame: HTMLIFrameElement,
  request: Omit<PreviewCaptureRequest, "frameKey">,
) => Promise<string>;

/** The system may never draw a window that others cover. The page is then asked for its picture. */
const CAPTURE_MS = 1_000;

/** Has the desktop take the pixels of the frame as the person sees them. */
export function createFrameCapture(bridge: Pick<WindowBridge, "invoke">): CaptureFrame {
  Object.assign(window, { [FRAME_WATCH]: createFrameWatch() });
  return async (frame, request) => {
    const frameKey = crypto.randomUUID();
    frame.dataset["previewCapture"] = frameKey;
    try {
      const capture = callOperation(bridge, "app.capturePreview", { frameKey, ...request });
      const { base64 } = await inTime(capture, CAPTURE_MS, () => {
        throw new Error("The window's picture took too long.");
      });
      return base64;
    } finally {
      if (frame.dataset["previewCapture"] === frameKey) delete frame.dataset["previewCapture"];
    }
  };
}

export function fileOfPicture(base64: string, format: "jpg" | "png"): File {
  const stamp = new Date().toISOString().replace(/[:.]/g, "-");
  const type = format === "jpg" ? "image/jpeg" : "image/png";
  return new File([Uint8Array.from(atob(base64), (char) => char.charCodeAt(0))], `preview-${stamp}.${format}`, {
    type,
  });
}
