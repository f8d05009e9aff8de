/** The largest picture that every model takes. */
export const MOST_IMAGE_BYTES = 3.75 * 1_024 * 1_024;

const IMAGE_TYPES: [RegExp, string][] = [
  [/^\x89PNG\r\n/, "image/png"],
  [/^\xff\xd8\xff/, "image/jpeg"],
  [/^GIF8[79]a/, "image/gif"],
  [/^RIFF.{4}WEBP/s, "image/webp"],
];

/** The type of a picture as models take them, which its first bytes tell; undefined for all else. */
export function pictureType(bytes: Uint8Array): string | undefined {
  const start = Buffer.from(bytes.subarray(0, 16)).toString("latin1");
  return IMAGE_TYPES.find(([pattern]) => pattern.test(start))?.[1];
}
