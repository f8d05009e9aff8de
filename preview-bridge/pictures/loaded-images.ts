let own = window.Image;
let drawing = 0;

/**
 * The library waits until its images are decoded, which may never happen in a page that the browser does not show. Those that
 * are loaded can be drawn as well.
 */
export async function withLoadedImages<Result>(draw: () => Promise<Result>): Promise<Result> {
  if (drawing++ === 0) {
    own = window.Image;
    window.Image = LoadedImage as unknown as typeof Image;
  }
  try {
    return await draw();
  } finally {
    if (--drawing === 0) window.Image = own;
  }
}

function LoadedImage(width?: number, height?: number): HTMLImageElement {
  const image = new own(width, height);
  image.decode = () =>
    new Promise((resolve, reject) => {
      const fail = () => reject(new Error("An image could not be loaded."));
      if (image.complete) return image.naturalWidth > 0 ? resolve() : fail();
      image.addEventListener("load", () => resolve());
      image.addEventListener("error", fail);
    });
  return image;
}
