/*
 * Plans the name, path and Markdown of an uploaded image, and finds the images that a page refers
 * to. Both sides use paths that begin with "assets/"; nothing is written here.
 */
import { WIKI_ASSET_MAX_BYTES } from "#shared/wiki/limits.ts";
import { bracketLinks, markdownImages } from "../scan.ts";
import { WikiAssetRefused } from "./refusals.ts";

const WIKI_ASSET_MIME_TYPES = ["image/png", "image/jpeg", "image/gif", "image/webp"];

/** Where an image goes, and the Markdown that shows it. */
export function planWikiAssetUpload(
  { name, mimeType, bytes }: { name: string; mimeType: string; bytes: Uint8Array },
  now = Date.now(),
): { safeName: string; path: string; markdown: string } {
  if (!WIKI_ASSET_MIME_TYPES.includes(mimeType))
    throw new WikiAssetRefused("Only PNG, JPEG, GIF, and WebP images are supported.");
  if (bytes.length > WIKI_ASSET_MAX_BYTES) throw new WikiAssetRefused("Images are limited to 10 MB.");
  // "My Hat.PNG" becomes "my-hat.png". A name of which nothing is left, such as "???", becomes
  // "image".
  const safeName =
    name
      .toLowerCase()
      .replace(/[^a-z0-9._-]+/g, "-")
      .replace(/^-+/, "") || "image";
  const path = `assets/${now}-${safeName}`;
  const description = safeName.replace(/\.[^.]+$/, "").replaceAll("-", " ");
  return { safeName, path, markdown: `![${description}](../${path})` };
}

/** The images of the space that a page shows. */
export function referencedWikiAssets(markdown: string): string[] {
  const paths = [];
  for (const { address } of markdownImages(markdown)) {
    // Takes off the "../" that planWikiAssetUpload puts before the path, and stops at the first
    // blank.
    const path = /^\.\.\/(assets\/[^\s]+)/.exec(address)?.[1];
    if (path) paths.push(path);
  }
  // Embeds in brackets name the path without "../". An image shown twice is listed twice.
  for (const { embed, target } of bracketLinks(markdown))
    if (embed && target.trim().startsWith("assets/")) paths.push(target.trim());
  return paths;
}
