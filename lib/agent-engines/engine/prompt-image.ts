/** A picture that a prompt shows to the model. */
export type PromptImage = { mediaType: string; base64: string };

export function parseDataUrl(url: string): PromptImage {
  const [, mediaType, base64] = /^data:([^;,]+)[^,]*;base64,(.*)$/s.exec(url) ?? [];
  if (!mediaType || base64 === undefined) throw new Error("This is not the data URL of a picture.");
  return { mediaType, base64 };
}
