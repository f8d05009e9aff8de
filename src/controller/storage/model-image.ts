import type { Log } from "#lib/log.ts";
import { MAX_RUN_ATTACHMENT_BYTES } from "#shared/product/prompt-attachment-limits.ts";

/** The longest edge, in pixels, that models make use of. */
export const MODEL_IMAGE_MAX_EDGE = 1536;

/** Drawings and animations would lose what they are. */
const KEPT_AS_SENT = new Set(["image/svg+xml", "image/gif"]);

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
    // An animation or a scan of several pages, of which only the first would be left.
    if (pages > 1) return sent;

    const isTooLarge = Math.max(width, height) > MODEL_IMAGE_MAX_EDGE;
    if (isTooLarge)
      image.resize({
        width: MODEL_IMAGE_MAX_EDGE,
        height: MODEL_IMAGE_MAX_EDGE,
        fit: "inside",
        withoutEnlargement: true,
      });
    const isPhoto = format === "jpeg";
    const encoded = isPhoto ? image.jpeg({ quality: 80, mozjpeg: true }) : image.png({ compressionLevel: 9 });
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
