/**
 * Collects the pictures of an answer within limits of type, size and number. Each file is checked
 * in that order before it is read, and a refused one is skipped while the rest go on, until the
 * answer is full. A later problem replaces the message of an earlier one.
 */
export type AnswerImage = { filename: string; mediaType: string; byteSize: number; url: string };

const TYPES = ["image/png", "image/jpeg", "image/webp", "image/gif"];
const MOST_BYTES = 5_242_880;
const MOST_IMAGES = 4;

/** Adds pictures to an answer, and says what is wrong with the last one that could not be added. */
export async function addAnswerImages(
  attached: readonly AnswerImage[],
  files: Iterable<File>,
  read: (file: File) => Promise<string>,
): Promise<{ images: AnswerImage[]; message: string }> {
  // A copy, so the caller's list stays unchanged.
  const images = [...attached];
  let message = "";
  for (const file of files) {
    if (!TYPES.includes(file.type)) {
      message = "You can attach PNG, JPEG, WebP or GIF images only.";
    } else if (file.size > MOST_BYTES) {
      message = `${file.name || "This image"} is larger than 5 MB.`;
    } else if (images.length >= MOST_IMAGES) {
      message = "An answer can include up to 4 images.";
      // No later file could be added either.
      break;
    } else {
      try {
        const url = await read(file);
        images.push({ filename: file.name || "image.png", mediaType: file.type, byteSize: file.size, url });
      } catch {
        message = `Could not read ${file.name || "the image"}.`;
      }
    }
  }
  return { images, message };
}
