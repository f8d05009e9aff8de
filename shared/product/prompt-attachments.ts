import { z } from "zod";
import { MAX_RUN_ATTACHMENT_BYTES, MAX_RUN_ATTACHMENTS } from "./prompt-attachment-limits.ts";

const MAX_FILENAME = 255;
const MAX_MEDIA_TYPE = 255;

/** The longest data URL of an attachment: the longest media type, and the largest file in base64. */
export const MAX_ATTACHMENT_DATA_URL_CHARS =
  "data:".length + MAX_MEDIA_TYPE + ";base64,".length + 4 * Math.ceil(MAX_RUN_ATTACHMENT_BYTES / 3);

const filenameSchema = z.string().min(1).max(MAX_FILENAME);
const mediaTypeSchema = z.string().min(1).max(MAX_MEDIA_TYPE);

/** A file sent with a prompt. */
export const promptAttachmentSchema = z.strictObject({
  filename: filenameSchema,
  mediaType: mediaTypeSchema,
  byteSize: z.int().min(0).max(MAX_RUN_ATTACHMENT_BYTES),
  url: z
    .string()
    .max(MAX_ATTACHMENT_DATA_URL_CHARS)
    .regex(/^data:[^,]*;base64,/i, "An attachment must be a base64 data URL."),
});
export type PromptAttachment = z.infer<typeof promptAttachmentSchema>;

export const promptAttachmentsSchema = z.array(promptAttachmentSchema).max(MAX_RUN_ATTACHMENTS);

/** A stored attachment as a window gets it back. */
export const attachmentContentSchema = z.strictObject({
  filename: filenameSchema,
  mediaType: mediaTypeSchema,
  url: z.string().max(MAX_ATTACHMENT_DATA_URL_CHARS).startsWith("data:"),
});
export type AttachmentContent = z.infer<typeof attachmentContentSchema>;
