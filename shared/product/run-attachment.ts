import { z } from "zod";

export const runAttachmentKindSchema = z.enum(["screenshot", "video", "generated_image", "document", "web_artifact"]);
export type RunAttachmentKind = z.infer<typeof runAttachmentKindSchema>;

/** Something that a run made for the person to look at. */
export const runAttachmentItemSchema = z.object({
  id: z.string(),
  kind: runAttachmentKindSchema,
  url: z.string(),
  contentType: z.string().nullable(),
  sizeBytes: z.number().nullable(),
  /** The part of the recording session that it shows. */
  segment: z.string().nullable(),
  durationMs: z.number().nullable(),
  /** A still picture of a video. */
  posterUrl: z.string().nullable(),
  title: z.string().nullable(),
  /** What the browsing agent wrote about it. */
  summary: z.string().nullable(),
  checks: z.array(z.object({ ok: z.boolean(), label: z.string() })),
  /** The capture failed, so its picture proves nothing. */
  failed: z.boolean(),
  error: z.string().nullable(),
  narrated: z.boolean(),
  captions: z.array(z.object({ startMs: z.number(), endMs: z.number(), text: z.string() })),
  provider: z.string().nullable(),
  model: z.string().nullable(),
  costUsd: z.number().nullable(),
  createdAt: z.string(),
});
export type RunAttachmentItem = z.infer<typeof runAttachmentItemSchema>;
