import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { operation } from "./envelope.ts";

const coordinate = z.number().min(-100_000).max(100_000);
const extent = z.number().positive().max(100_000);

export const previewCaptureRequest = z.strictObject({
  /** Marks the frame of the preview in the window's page. */
  frameKey: uuidSchema,
  format: z.enum(["jpg", "png"]),
  /** The picture is for an agent. */
  agent: z.boolean().optional(),
  /** A part of the frame. */
  rect: z.strictObject({ x: coordinate, y: coordinate, w: extent, h: extent }).optional(),
});
export type PreviewCaptureRequest = z.infer<typeof previewCaptureRequest>;

/**
 * What the window's page holds under this name for main, which cannot tell the pixels of the frame from others: where the
 * frame alone is seen, and whether that still held after the picture. Null where it does not.
 */
export const FRAME_WATCH = "tarnFrameWatch";
export type FrameWatch = {
  begin(request: PreviewCaptureRequest): PageArea | null;
  end(request: PreviewCaptureRequest): PageArea | null;
};
/** In pixels of the window's page. */
export type PageArea = { x: number; y: number; width: number; height: number };

export const previewCapture = {
  "app.capturePreview": operation(previewCaptureRequest, z.strictObject({ base64: z.string().min(1).max(12_000_000) })),
};
