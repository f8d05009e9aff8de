/*
 * Exercises ForumAttachments with real files in a temporary data directory: what it stores, how a
 * post shows it, what it refuses and what it clears away. The tests upload through one helper,
 * then compare what the store answers with what lies in its folder. Some write to that folder
 * directly, to bring about states that an upload doesn't leave.
 */
import { mkdir, readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { MAX_FORUM_MEDIA_BYTES } from "#shared/forum-media.ts";
import { temporaryThreads } from "#test/threads.ts";
import { ForumAttachments } from "./attachments.ts";

async function attachments() {
  const { database, project } = await temporaryThreads();
  const store = new ForumAttachments(database, () => {});
  return {
    store,
    folder: join(database.dataDir, "forum-attachments"),
    upload: (filename: string, mediaType: string, bytes: string | Buffer) =>
      store.upload({ projectId: project.id, filename, mediaType, bytes: Buffer.from(bytes), userId: "me" }),
  };
}

// Names become lower case, and a run of other characters becomes one hyphen, which is dropped at
// the start: " (" gives "-", while "###" gives nothing. The cut at 200 characters can take the
// extension along, as with the 254 characters of the last name.
test.each([
  ["Q3 Report (final).pdf", "application/pdf", "%PDF-1.7", "q3-report-final-.pdf"],
  ["###.txt", "text/plain", "x", ".txt"],
  [`${"é".repeat(9)}.MP4`, "video/mp4", "\0\0\0\u0018ftypmp42", ".mp4"],
  [`${"x".repeat(250)}.csv`, "text/csv", "a,b", "x".repeat(200)],
])("%s is stored under a plain name and shown under its own", async (filename, mediaType, bytes, stored) => {
  const { store, upload } = await attachments();
  const { id, url, markdown } = await upload(filename, mediaType, bytes);
  // The texts are plain ASCII, so their length in characters is also their size in bytes.
  expect(store.metadata(id)).toEqual({ filename: stored, mediaType, byteSize: bytes.length });
  expect(await store.read(id)).toEqual({ filename: stored, mediaType, bytes: Buffer.from(bytes) });
  expect(JSON.parse(markdown.split("\n")[1]!)).toMatchObject({ url, title: filename.slice(0, 200) });
});

test("a picture is shrunk, and stands in the post by its name", async () => {
  const { store, upload } = await attachments();
  const picture = await sharp({ create: { width: 2_000, height: 10, channels: 3, background: "red" } })
    .webp()
    .toBuffer();
  const { id, url, markdown } = await upload("My screen-shot.webp", "image/webp", picture);
  // The text of the picture has no extension, and its hyphen became a space, unlike in the stored
  // name.
  expect(markdown).toBe(`![my screen shot](${url})`);
  expect(store.metadata(id)).toMatchObject({ filename: "my-screen-shot.webp", mediaType: "image/png" });
  expect(await sharp((await store.read(id))!.bytes).metadata()).toMatchObject({ width: 1_536 });
});

// The sizes are one byte over their limits: 5 MB is 5 × 1,048,576 = 5,242,880 bytes. "ftyp" alone
// fails because an MP4 file has four bytes of length before it.
test.each([
  ["application/zip", "x", /^Unsupported attachment type\. /],
  ["text/plain", "", /^Attachments must contain data and be no larger than 50 MB\.$/],
  ["text/plain", Buffer.alloc(MAX_FORUM_MEDIA_BYTES + 1), /no larger than 50 MB/],
  ["image/png", Buffer.alloc(5_242_881), /^Images are limited to 5 MB\.$/],
  ["video/mp4", "ftyp", /^The attachment content does not match its file type\.$/],
  ["video/webm", "E\u00df\u00a3", /does not match/],
])("refuses a file of type %s that it cannot show", async (mediaType, bytes, refusal) => {
  const { folder, upload } = await attachments();
  await expect(upload("a", mediaType, bytes)).rejects.toThrow(refusal);
  // The folder doesn't even exist, so a refusal comes before anything is written.
  await expect(readdir(folder)).rejects.toThrow("ENOENT");
});

test("a damaged file is not served, and what no row names goes at the next start", async () => {
  const { folder, store, upload } = await attachments();
  expect(await store.reconcile()).toBe(0);
  const { id } = await upload("a.txt", "text/plain", "right");
  await mkdir(join(folder, "stray", "deep"), { recursive: true });
  await writeFile(join(folder, crypto.randomUUID()), "left");
  // The stray folder counts once with all it holds, and the loose file is the second.
  expect(await store.reconcile()).toBe(2);
  expect(await readdir(folder)).toEqual([id]);
  // "wrong" has five bytes like "right", so the size alone can't give the damage away. The
  // metadata still answers as before.
  await writeFile(join(folder, id), "wrong");
  expect([await store.read(id), store.metadata(id)?.byteSize]).toEqual([null, 5]);
  expect(await store.read("../local.sqlite")).toBeNull();
});
