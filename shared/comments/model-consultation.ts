import { z } from "zod";
import { uuidSchema } from "../ids.ts";
import { mentionHandleSchema } from "./comment-input.ts";

export const consultationStatusSchema = z.enum(["thinking", "answered", "error", "cancelled"]);
export type ConsultationStatus = z.infer<typeof consultationStatusSchema>;

/** A model or specialist that answers a comment. It is kept with the reply. */
export const modelConsultationSchema = z.strictObject({
  version: z.literal(1),
  /** The run that answers; the reply has the same id. */
  runId: uuidSchema,
  triggerCommentId: uuidSchema,
  engineId: z.string().min(1).max(200),
  handle: mentionHandleSchema,
  /** The name that the reply is shown under. */
  label: z.string().min(1).max(200),
  status: consultationStatusSchema,
  costLabel: z.string().max(200).nullable(),
  costUsd: z.number().min(0).optional(),
});
export type ModelConsultation = z.infer<typeof modelConsultationSchema>;

/** The record of a consultation whose cost is not known yet. */
export function modelConsultationMetadata({
  runId,
  triggerCommentId,
  engineId,
  handle,
  label,
  costLabel,
  status = "thinking",
}: Omit<ModelConsultation, "version" | "status" | "costUsd"> & { status?: ConsultationStatus }): ModelConsultation {
  return { version: 1, runId, triggerCommentId, engineId, handle, label, status, costLabel };
}
