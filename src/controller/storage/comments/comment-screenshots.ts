/*
 * Moves the JPEG that a preview comment carries as a data URL into a file with a row in artifacts.
 * This has to happen before the comment is stored, because ThreadComments refuses a location that
 * still holds its screenshot.
 */
import { randomUUID } from "node:crypto";
import type { CommentLocation } from "#shared/comment-location.ts";
import type { Database } from "../database.ts";
import { hashId } from "../hash-id.ts";
import { ArtifactFiles } from "../media/artifact-files.ts";
import { CommentRefused } from "./comment-record.ts";

const COMMENT_SCREENSHOT_MAX_BYTES = 1_125_000;
const COMMENT_SCREENSHOT_FILENAME = "comment-screenshot.jpg";
const JPEG_START = Buffer.from([0xff, 0xd8]);

/** Keeps the picture that comes with a comment on a preview, and leaves its id in its place. */
export async function withStoredScreenshot(
  database: Database,
  threadId: string,
  location: CommentLocation | undefined,
): Promise<CommentLocation | undefined> {
  if (location?.kind !== "preview" || !location.screenshot) return location;
  const { screenshot, ...rest } = location;
  return { ...rest, screenshotId: await storeScreenshot(database, threadId, screenshot) };
}

/** The same picture of the same thread is kept once, however often its comment is sent. */
async function storeScreenshot(database: Database, threadId: string, dataUrl: string): Promise<string> {
  const { dataDir, sqlite } = database;
  // The id follows from the thread and the picture, so a repeated send returns here before
  // anything is decoded or written.
  const id = hashId(threadId + dataUrl);
  if (sqlite.prepare("SELECT 1 FROM artifacts WHERE id = ?").get(id)) return id;
  if (!sqlite.prepare("SELECT 1 FROM threads WHERE id = ?").get(threadId)) throw new Error("Thread not found.");
  // Without a comma indexOf gives -1, the slice starts at 0, and the whole text is read as base64.
  const bytes = Buffer.from(dataUrl.slice(dataUrl.indexOf(",") + 1), "base64");
  if (bytes.length > COMMENT_SCREENSHOT_MAX_BYTES || !bytes.subarray(0, 2).equals(JPEG_START))
    throw new CommentRefused("Invalid JPEG screenshot.");
  // A random name keeps two overlapping sends from writing to one file; the first insert wins and
  // the other does nothing.
  const key = `comments/${threadId}/${randomUUID()}.jpg`;
  // The file comes before its row, so a failed write leaves no row that points to nothing.
  await new ArtifactFiles(dataDir).put(key, bytes);
  sqlite
    .prepare(
      `INSERT INTO artifacts (id, thread_id, kind, storage_key, content_type, size_bytes, meta_json, created_at)
       VALUES (?, ?, 'screenshot', ?, 'image/jpeg', ?, ?, ?) ON CONFLICT (id) DO NOTHING`,
    )
    .run(
      id,
      threadId,
      key,
      bytes.length,
      JSON.stringify({ filename: COMMENT_SCREENSHOT_FILENAME }),
      new Date().toISOString(),
    );
  return id;
}
