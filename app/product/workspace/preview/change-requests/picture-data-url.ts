/** The picture as a comment can carry it, drawn again with less detail until it fits. */
export async function pictureDataUrl(picture: Blob, max = 1_500_000): Promise<string | null> {
  const image = await createImageBitmap(picture);
  const canvas = document.createElement("canvas");
  canvas.width = image.width;
  canvas.height = image.height;
  canvas.getContext("2d")!.drawImage(image, 0, 0);
  image.close();
  for (const quality of [0.9, 0.7, 0.5, 0.3]) {
    const url = canvas.toDataURL("image/jpeg", quality);
    if (url.length <= max) return url;
  }
  return null;
}
