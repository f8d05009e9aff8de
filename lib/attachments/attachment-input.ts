import { z } from "zod";
import { cutText } from "#shared/cut-text.ts";
import {
  isAllowedMediaType,
  MAX_RUN_ATTACHMENT_BYTES,
  MAX_RUN_ATTACHMENTS,
} from "#shared/product/prompt-attachment-limits.ts";
import { Refusal } from "#shared/refusal.ts";
import { parseBase64DataUrl } from "./base64-data-url.ts";

export class AttachmentRefused extends Refusal {}

const MAX_FILENAME = 255;
const MAX_MEDIA_TYPE = 255;

/** A file as it comes with a prompt. */
export const RunAttachmentInputSchema = z.object({
  filename: z.string().min(1).max(MAX_FILENAME),
  /** For a data URL that names none. */
  mediaType: z.string().min(1).max(MAX_MEDIA_TYPE),
  url: z.string().min(1),
  /** Only the sender's claim: the size is measured. */
  byteSize: z.int().min(0).optional(),
});
export type RunAttachmentInput = z.infer<typeof RunAttachmentInputSchema>;

export const RunAttachmentsInputSchema = z.array(RunAttachmentInputSchema).max(MAX_RUN_ATTACHMENTS).default([]);

export type NormalizedAttachment = { filename: string; mediaType: string; byteSize: number; content: Buffer };

/** Decodes a file that came with a prompt, and refuses one that no prompt may carry. */
export function normalizeRunAttachment(input: RunAttachmentInput): NormalizedAttachment {
  const refuse = (reason: string) => new AttachmentRefused(`${input.filename} ${reason}`);

  const data = parseBase64DataUrl(input.url);
  if (!data) throw refuse("must be a base64 data URL.");
  const mediaType = normalizeMediaType(data.mediaType || input.mediaType);
  if (!isAllowedMediaType(mediaType)) throw refuse(`has unsupported media type ${mediaType}.`);
  if (mediaType.length > MAX_MEDIA_TYPE) throw refuse("has an invalid media type.");
  if (!/^[a-z0-9+/]*={0,2}$/i.test(data.payload) || data.payload.length % 4 === 1) throw refuse("is not valid base64.");
  const content = Buffer.from(data.payload, "base64");
  if (content.length > MAX_RUN_ATTACHMENT_BYTES)
    throw refuse(`is too large. Max is ${MAX_RUN_ATTACHMENT_BYTES} bytes.`);
  return { filename: normalizeFilename(input.filename), mediaType, byteSize: content.length, content };
}

export function normalizeMediaType(mediaType: string): string {
  return mediaType.trim().toLowerCase() || "application/octet-stream";
}

/** The name alone of a file that may have come with the folders it lay in. */
export function normalizeFilename(name: string): string {
  return cutText(name.split(/[/\\]/).at(-1)!.trim() || "attachment", MAX_FILENAME);
}
