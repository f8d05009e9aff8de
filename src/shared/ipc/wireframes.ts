import { z } from "zod";
import { wireframeLocationSchema } from "#shared/comment-location.ts";
import { consultationStatusSchema } from "#shared/comments/model-consultation.ts";
import { uuidSchema } from "#shared/ids.ts";
import { operation } from "./envelope.ts";

const note = z.strictObject({
  id: uuidSchema,
  body: z.string(),
  authorName: z.string().nullable(),
  authorAvatarUrl: z.null(),
  occurredAt: z.string(),
  // There are no other people on this device to mention.
  mentionedUser: z.null(),
  mentionedUsers: z.tuple([]),
});

/** A comment that is pinned to a wireframe, with its replies. */
export const wireframeAnnotationSchema = note.extend({
  location: wireframeLocationSchema,
  replies: z.array(
    note.extend({
      /** Present when a model or a specialist answers. */
      consultation: z
        .strictObject({ status: consultationStatusSchema, kind: z.enum(["model", "bot"]), label: z.string().max(200) })
        .nullable(),
    }),
  ),
});
export type WireframeAnnotation = z.infer<typeof wireframeAnnotationSchema>;

export const wireframes = {
  /** Gives a wireframe the id that comments pin to: the same one whenever the thread shares the same source. */
  "wireframes.share": operation(
    z.strictObject({
      threadId: uuidSchema,
      source: z.string().min(1).max(100_000),
      title: z.string().max(200).optional(),
    }),
    /** A share has no page of its own on this device. */
    z.strictObject({ id: uuidSchema, path: z.literal("") }),
  ),
  "wireframes.annotations": operation(
    z.strictObject({ id: uuidSchema }),
    z.strictObject({ annotations: z.array(wireframeAnnotationSchema).max(5_000) }),
  ),
};
