import { isPicture } from "#shared/product/is-picture.ts";
import { MAX_RUN_ATTACHMENT_BYTES } from "#shared/product/prompt-attachment-limits.ts";
import { isEmbeddableImageMediaType } from "../agent-engines/history/attachment-text.ts";
import type { Log } from "../log.ts";

/** The longest edge, in pixels, that models make use of. */
export const MODEL_IMAGE_MAX_EDGE = 1536;

/** Drawings and animations would lose what they are. */
const KEPT_AS_SENT = new Set(["image/svg+xml", "image/gif"]);

/** A page whose PNG is larger is a photo rather than writing. */
const MAX_PAGE_BYTES = 1_024 * 1_024;

const WITHIN_MAX_EDGE = {
  width: MODEL_IMAGE_MAX_EDGE,
  height: MODEL_IMAGE_MAX_EDGE,
  fit: "inside",
  withoutEnlargement: true,
} as const;
const PHOTO = { quality: 80, mozjpeg: true };
const DRAWING = { compressionLevel: 9 };

export type StoredContent = { content: Buffer; mediaType: string };

/** Turns a picture upright and shrinks it to what models take well. Anything else, and what fails, stays as it is. */
export async function preprocessImageForModel(content: Buffer, mediaType: string, log: Log): Promise<StoredContent> {
  const sent = { content, mediaType };
  if (!mediaType.startsWith("image/") || KEPT_AS_SENT.has(mediaType)) return sent;
  try {
    // Loaded with the first picture, since it would hold up the controller's start.
    const { default: sharp } = await import("sharp");
    const image = sharp(content, { failOn: "none" }).autoOrient();
    const { width, height, format, pages = 1 } = await image.metadata();
    // An animation or a scan of several pages: they are all kept, and `pictureForModel` shows a model the first.
    if (pages > 1) return sent;

    const isTooLarge = Math.max(width, height) > MODEL_IMAGE_MAX_EDGE;
    if (isTooLarge) image.resize(WITHIN_MAX_EDGE);
    const isPhoto = format === "jpeg";
    const encoded = isPhoto ? image.jpeg(PHOTO) : image.png(DRAWING);
    const prepared = { content: await encoded.toBuffer(), mediaType: isPhoto ? "image/jpeg" : "image/png" };
    // It may have grown, and past what a window takes back.
    const mostBytes = isTooLarge ? MAX_RUN_ATTACHMENT_BYTES : content.length - 1;
    return prepared.content.length <= mostBytes ? prepared : sent;
  } catch (error) {
    log(
      "image preprocessing failed — storing the original bytes" +
        ` evt=attachment.image_preprocess_failed mediaType=${mediaType} bytes=${content.length}`,
      error,
    );
    return sent;
  }
}

/** Whether models take files of the type as they are, or can't see them as pictures at all. */
export function isReadByModels(mediaType: string): boolean {
  return !isPicture(mediaType) || isEmbeddableImageMediaType(mediaType);
}

/** A picture in a form that models read, of several pages the first; null when it can't be had. */
export async function pictureForModel(content: Buffer, mediaType: string, log: Log): Promise<StoredContent | null> {
  try {
    const { default: sharp } = await import("sharp");
    const page = sharp(content, { failOn: "none" }).autoOrient().resize(WITHIN_MAX_EDGE);
    const drawing = await page.clone().png(DRAWING).toBuffer();
    if (drawing.length <= MAX_PAGE_BYTES) return { content: drawing, mediaType: "image/png" };
    return { content: await page.jpeg(PHOTO).toBuffer(), mediaType: "image/jpeg" };
  } catch (error) {
    log(`A picture of type ${mediaType} reaches the model as it is.`, error);
    return null;
  }
}
