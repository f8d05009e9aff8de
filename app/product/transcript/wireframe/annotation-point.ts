/*
 * Checks and normalises what a wireframe's frame posts to the window. Numbers out of range are
 * pulled into it, not refused, while a bad optional value is dropped alone. The union then turns
 * each accepted message into an object with its own `kind`, so callers can switch on that.
 */
import { z } from "zod";
import type { AnnotationPoint } from "./frame-messages.ts";

/**
 * Clamps to 0 through 1: 1.2 becomes 1 and -0.1 becomes 0.
 */
const fraction = z.number().transform((value) => Math.min(1, Math.max(0, value)));
const pixels = z.number().transform((value) => Math.max(1, Math.round(value)));
/** What is missing or of another kind is left out, and does not make the point useless. */
const optionalFraction = fraction.optional().catch(undefined);
const optionalText = z
  .string()
  .transform((text) => text || undefined)
  .optional()
  .catch(undefined);

export const annotationPointSchema: z.ZodType<AnnotationPoint> = z.object({
  x: fraction,
  y: fraction,
  viewportWidth: pixels,
  viewportHeight: pixels,
  anchorX: optionalFraction,
  anchorY: optionalFraction,
  offsetX: optionalFraction,
  offsetY: optionalFraction,
  selector: optionalText,
  text: optionalText,
});

/**
 * Only a literal true makes a height final. A point is parsed twice because the intersection keeps
 * the marker key, which the second pass strips; clamping and rounding again changes nothing.
 */
export const fromWireframeSchema = z.union([
  z
    .object({ __twireframe: z.unknown().refine(Boolean), height: z.number(), final: z.unknown().optional() })
    .transform(({ height, final }) => ({ kind: "height" as const, height, isFinal: final === true })),
  z
    .object({ __tarnWireframeAnnotationPoint: z.literal(true) })
    .and(annotationPointSchema)
    .transform((point) => ({ kind: "point" as const, point: annotationPointSchema.parse(point) })),
  z
    .object({
      __tarnWireframeAnnotationOpen: z.literal(true),
      id: z.string(),
      anchorX: optionalFraction,
      anchorY: optionalFraction,
    })
    .transform(({ id, anchorX, anchorY }) => ({ kind: "open" as const, id, anchorX, anchorY })),
]);
