/** Whether models can see files of the type as pictures, if need be in another form. Drawings are text to them. */
export function isPicture(mediaType: string): boolean {
  const [type = ""] = mediaType.toLowerCase().split(";", 1);
  return type.startsWith("image/") && type !== "image/svg+xml";
}
