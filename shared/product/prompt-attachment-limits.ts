/** How many files one prompt may carry. */
export const MAX_RUN_ATTACHMENTS = 5;
/** The largest file that a prompt may carry, in bytes. */
export const MAX_RUN_ATTACHMENT_BYTES = 5 * 1_024 * 1_024;

const ALLOWED_FAMILIES = /^(?:image\/|text\/|application\/vnd\.)/;
const ALLOWED_TYPES = new Set([
  "application/pdf",
  "application/json",
  "application/xml",
  "application/yaml",
  "application/x-yaml",
  "application/javascript",
  "application/typescript",
  "application/octet-stream",
  // Recordings of previews.
  "video/webm",
]);

/** Office and other vendors' formats pass: a model that can't read one says so when it runs. */
export function isAllowedMediaType(mediaType: string): boolean {
  return ALLOWED_FAMILIES.test(mediaType) || ALLOWED_TYPES.has(mediaType);
}
