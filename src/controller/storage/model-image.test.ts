/*
 * Feeds generated pictures and other bytes to `preprocessImageForModel` and checks what would be
 * stored. `prepared` boils each outcome down to either the kept media type with the number of log
 * calls, or the metadata of the new picture.
 */
import sharp from "sharp";
import { expect, test } from "vitest";
import { preprocessImageForModel } from "./model-image.ts";

const drawn = (width: number, height: number, background = "#b33") =>
  sharp({ create: { width, height, channels: 3, background } });

async function prepared(content: Buffer, mediaType: string) {
  const logged: unknown[] = [];
  const stored = await preprocessImageForModel(content, mediaType, (...line) => logged.push(line));
  // What is left alone comes back as the very same buffer, so identity tells it from a picture
  // that was encoded anew.
  if (stored.content === content) return { kept: stored.mediaType, logged: logged.length };
  const { width, height, format, orientation, exif } = await sharp(stored.content).metadata();
  return { mediaType: stored.mediaType, width, height, format, about: orientation ?? exif };
}

test("a large photo is turned upright, shrunk and stays a photo", async () => {
  // Orientation 6 means a quarter turn: 2,000 × 1,000 becomes 1,000 × 2,000, and the factor 1,536
  // / 2,000 = 0.768 gives 768 × 1,536. A source of quality 1 is tiny, but a shrunk picture may be
  // larger than what was sent.
  const photo = await drawn(2_000, 1_000).withMetadata({ orientation: 6 }).jpeg({ quality: 1 }).toBuffer();
  expect(await prepared(photo, "image/jpeg")).toEqual({
    mediaType: "image/jpeg",
    format: "jpeg",
    width: 768,
    height: 1_536,
    about: undefined,
  });
});

test("another picture becomes a PNG where that is smaller", async () => {
  // The raw pixels take 80 × 60 × 3 = 14,400 bytes, which a PNG of one colour easily undercuts.
  const picture = await drawn(80, 60).tiff({ compression: "none" }).toBuffer();
  expect(await prepared(picture, "image/tiff")).toMatchObject({ mediaType: "image/png", width: 80, format: "png" });
  // Already packed as tightly as the function would do it, so encoding gains no byte and the
  // original stays.
  const small = await drawn(80, 60).png({ compressionLevel: 9 }).toBuffer();
  expect(await prepared(small, "image/png")).toEqual({ kept: "image/png", logged: 0 });
});

test("what is no picture, no still one or not readable stays as it was sent", async () => {
  // Wider than the longest edge allowed, so the animation would be resized if its pages weren't
  // counted first.
  const frames = await Promise.all(["#b33", "#33b"].map((color) => drawn(2_000, 10, color).png().toBuffer()));
  const animation = await sharp(frames, { join: { animated: true } })
    .webp()
    .toBuffer();
  expect(await prepared(animation, "image/webp")).toEqual({ kept: "image/webp", logged: 0 });
  expect(await prepared(await drawn(2_000, 10).gif().toBuffer(), "image/gif")).toEqual({
    kept: "image/gif",
    logged: 0,
  });
  expect(await prepared(Buffer.from("<svg/>"), "image/svg+xml")).toEqual({ kept: "image/svg+xml", logged: 0 });
  expect(await prepared(Buffer.from("text"), "text/plain")).toEqual({ kept: "text/plain", logged: 0 });
  // Only here does reading fail, hence the one log call; plain text is turned away by its type
  // before that.
  expect(await prepared(Buffer.from("no picture"), "image/png")).toEqual({ kept: "image/png", logged: 1 });
});
