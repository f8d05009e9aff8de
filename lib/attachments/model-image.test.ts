/*
 * Draws plain pictures with sharp and runs them through the real encoders, with nothing mocked.
 * `drawn` makes the input and `prepared` boils the outcome down to a small record, which the tests
 * compare. The last test also takes a scan through `materializeAttachmentForModel`, to show that
 * storing keeps what the model's copy leaves out.
 */
import sharp from "sharp";
import { expect, test } from "vitest";
import { base64DataUrl, parseBase64DataUrl } from "./base64-data-url.ts";
import { materializeAttachmentForModel } from "./model-attachment.ts";
import { preprocessImageForModel } from "./model-image.ts";

const drawn = (width: number, height: number, background = "#b33") =>
  sharp({ create: { width, height, channels: 3, background } });

async function prepared(content: Buffer, mediaType: string) {
  // Gains one element for each call of the log, so its length tells a picture kept on purpose from
  // one kept after a failure.
  const logged: unknown[] = [];
  const stored = await preprocessImageForModel(content, mediaType, (...line) => logged.push(line));
  // Compares identity, not bytes: what is kept comes back as the very buffer that was sent.
  if (stored.content === content) return { kept: stored.mediaType, logged: logged.length };
  const { width, height, format, orientation, exif } = await sharp(stored.content).metadata();
  // Undefined only if both the orientation tag and the EXIF block are gone.
  return { mediaType: stored.mediaType, width, height, format, about: orientation ?? exif };
}

test("a large photo is turned upright, shrunk and stays a photo", async () => {
  // Orientation 6 is a quarter turn, so upright it measures 1000 × 2000, and 1536 / 2000 shrinks
  // that to 768 × 1536. For a picture over the edge the result may outgrow its source, which
  // quality 1 makes small.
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
  const picture = await drawn(80, 60).tiff({ compression: "none" }).toBuffer();
  expect(await prepared(picture, "image/tiff")).toMatchObject({ mediaType: "image/png", width: 80, format: "png" });
  // Already packed at level 9. A new PNG would have to be at least one byte smaller to take its
  // place.
  const small = await drawn(80, 60).png({ compressionLevel: 9 }).toBuffer();
  expect(await prepared(small, "image/png")).toEqual({ kept: "image/png", logged: 0 });
});

test("what is no picture, no still one or not readable stays as it was sent", async () => {
  // Wider than 1536, so a still picture of this size would be shrunk. The page count has to be
  // looked at first.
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
  // The only one here that gets as far as sharp and fails there, hence the one logged line.
  expect(await prepared(Buffer.from("no picture"), "image/png")).toEqual({ kept: "image/png", logged: 1 });
});

test("a scan of several pages is kept whole, and a model sees its first page", async () => {
  const page = (color: string) => drawn(2_000, 1_000, color).png().toBuffer();
  const scan = await sharp(await Promise.all(["#b33", "#33b"].map(page)), { join: { animated: true } })
    .tiff()
    .toBuffer();
  expect(await prepared(scan, "image/tiff")).toEqual({ kept: "image/tiff", logged: 0 });

  const file = { filename: "contract.tiff", mediaType: "image/tiff", byteSize: scan.length };
  const seen = await materializeAttachmentForModel({ ...file, url: base64DataUrl("image/tiff", scan) }, () => {});
  const content = Buffer.from(parseBase64DataUrl(seen.url)!.payload, "base64");
  expect(seen).toMatchObject({ filename: "contract.tiff", mediaType: "image/png", byteSize: content.length });
  expect(await sharp(content).metadata()).toMatchObject({ format: "png", width: 1_536, height: 768 });
  // The first pixel is #b33, the colour of the first page; the second page would give 0x33, 0x33,
  // 0xbb.
  expect([...(await sharp(content).raw().toBuffer()).subarray(0, 3)]).toEqual([0xbb, 0x33, 0x33]);
});
