/*
 * Turns a file on disk into a web `Response`, with the content type taken from the name's ending
 * and the body read as it is consumed, so that a large file need not fit in memory.
 */
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { extname } from "node:path";
import { Readable } from "node:stream";

/**
 * The keys are in lower case with their dot, as the lookup needs them: `Photo.PNG` becomes `.png`,
 * while an ending not listed here is sent as plain bytes.
 */
const TYPES: Record<string, string> = {
  ".css": "text/css; charset=utf-8",
  ".gif": "image/gif",
  ".html": "text/html; charset=utf-8",
  ".ico": "image/x-icon",
  ".jpeg": "image/jpeg",
  ".jpg": "image/jpeg",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json",
  ".map": "application/json",
  ".md": "text/markdown; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".mp4": "video/mp4",
  ".pdf": "application/pdf",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".ttf": "font/ttf",
  ".txt": "text/plain; charset=utf-8",
  ".wasm": "application/wasm",
  ".webm": "video/webm",
  ".webp": "image/webp",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
};

/** The file as a response that streams. Fails when there is none. */
export async function loadFile(path: string): Promise<Response> {
  // Asking for the size first makes a missing file reject here; the stream alone would fail only
  // after the response was handed out.
  const { size } = await stat(path);
  return new Response(Readable.toWeb(createReadStream(path)) as unknown as ReadableStream, {
    headers: {
      "content-type": TYPES[extname(path).toLowerCase()] ?? "application/octet-stream",
      "content-length": String(size),
    },
  });
}
