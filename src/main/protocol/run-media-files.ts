/*
 * Serves media of runs from a folder on disk. The URL must parse and its file name must have a
 * known media type, or the answer is null, as it is when no regular file lies inside the folder.
 * The size found then fixes the range arithmetic, and the bytes are streamed later.
 */
import { createReadStream } from "node:fs";
import { join } from "node:path";
import type { ByteRange } from "#ipc/byte-range.ts";
import { parseRunMediaPath, runMediaType } from "#ipc/run-media.ts";
import { fileInside } from "./file-inside.ts";
import { rangeResponse } from "./range-response.ts";

type RunMediaFile = { path: string; size: number; mime: string };

/** The screenshots and recordings of runs, straight from disk. */
export async function serveRunMedia(request: Request, url: URL, mediaDir: string): Promise<Response | null> {
  const file = await resolveRunMediaFile(url, mediaDir);
  return file && runMediaResponse(file, request.headers.get("range"));
}

async function resolveRunMediaFile(url: URL, mediaDir: string): Promise<RunMediaFile | null> {
  const named = parseRunMediaPath(url.pathname);
  const mime = named && runMediaType(named.filename);
  if (!mime) return null;
  // The resolved path replaces the joined one, so the stream opens the file that was checked and
  // not a link to it.
  const file = await fileInside(mediaDir, join(mediaDir, named.threadId, named.runId, named.kind, named.filename));
  return file && { ...file, mime };
}

function runMediaResponse({ path, size, mime }: RunMediaFile, rangeHeader: string | null): Response {
  return rangeResponse(rangeHeader, {
    size,
    headers: { "content-type": mime, "cache-control": "no-cache", "x-content-type-options": "nosniff" },
    read: (range) => ReadableStream.from(readFile(path, range)),
  });
}

/** Opens the file with the first read, since a player often drops an answer before it takes any of it. */
async function* readFile(path: string, range: ByteRange): AsyncGenerator<Uint8Array> {
  // Both ends are inclusive, so a start of 0 and an end of 99 yield 100 bytes.
  yield* createReadStream(path, range);
}
