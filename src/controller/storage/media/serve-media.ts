/*
 * Turns a request path into the answer for one stored file. The id from the path leads to the row,
 * and the row either answers alone, when metadata is asked for, or leads to the bytes, which are
 * sent whole or as the range asked for. A failure at any of these steps becomes a plain 404
 * instead of an exception.
 */
import { answerByteRange } from "#ipc/byte-range.ts";
import type { RunMedia, StoredMedia } from "./run-media.ts";

/**
 * Exactly one segment may follow, so deeper paths don't match.
 */
const ROUTE = /^\/api\/artifacts\/([^/]+)$/;
/**
 * Opened as a document of its own, a file runs no scripts and has no access to the application's
 * origin.
 */
const MEDIA_CSP = "sandbox; default-src 'none'; img-src 'self' data:; media-src 'self'; style-src 'unsafe-inline'";
const UNKNOWN_TYPE = "application/octet-stream";
const RECORDING = /^seg(\d+)\.(mp4|webm)$/;

export type MediaRequest = { path: string; search: string; range?: string | undefined };
export type MediaAnswer = { status: number; headers: Record<string, string>; body: string | Uint8Array };

/** Answers a request for what a run or a comment keeps as a file, by its id. */
export async function serveMedia(
  media: Pick<RunMedia, "get" | "readBytes">,
  { path, search, range }: MediaRequest,
): Promise<MediaAnswer> {
  const [, id] = ROUTE.exec(path) ?? [];
  if (!id) return text(404, "Not found");
  const stored = media.get(id);
  if (!stored) return text(404, "artifact not found");
  const query = new URLSearchParams(search);
  const type = stored.contentType ?? UNKNOWN_TYPE;
  // Answered before the bytes are read, so it works even when the file is gone.
  if (query.get("metadata") === "1") {
    const filename = textOf(stored.meta["filename"]) ?? textOf(stored.meta["label"]) ?? "Artifact";
    const metadata = { mediaType: type, filename, byteSize: String(stored.sizeBytes) };
    return { status: 200, headers: headersOf("application/json"), body: JSON.stringify(metadata) };
  }

  // A read that fails is told the same way as a file that is gone.
  const bytes = await media.readBytes(stored).catch(() => null);
  if (!bytes) return text(404, "artifact bytes missing");
  // The range is measured against the bytes just read, not the size in the row. Its end is
  // inclusive, hence the `+ 1` below: 1 to 2 becomes `subarray(1, 3)`. Without a part, as for a
  // range that can't be met, the body is empty.
  const { status, headers, part } = answerByteRange(range, bytes.length);
  return {
    status,
    headers: {
      ...headersOf(type),
      ...headers,
      "x-content-type-options": "nosniff",
      "content-security-policy": MEDIA_CSP,
      ...(query.get("download") === "1" && {
        "content-disposition": `attachment; filename="${downloadName(stored)}"`,
      }),
    },
    body: part ? bytes.subarray(part.start, part.end + 1) : "",
  };
}

/** What the file is called on the person's disk. A part of a recording is named after what it shows. */
export function downloadName({ meta, storageKey }: Pick<StoredMedia, "meta" | "storageKey">): string {
  const named = textOf(meta["filename"]);
  const stored = storageKey.split("/").at(-1)!;
  // A name given in the meta wins, so the pattern is tried only without one.
  const [, part, extension] = (!named && RECORDING.exec(stored)) || [];
  // `part` is text, so "0" passes this test. A segment that leaves nothing after `slug` falls back
  // to the number: `seg0.webm` becomes `tarn-recording-1.webm`.
  if (part) return `${slug(textOf(meta["segment"]) ?? "") || `tarn-recording-${Number(part) + 1}`}.${extension}`;
  // Only ASCII letters, digits, underscores, dots and dashes stay, so no quote can end the name
  // early in the header.
  return (named || stored || "artifact").replaceAll(/[^\w.-]/g, "-").slice(0, 200);
}

/**
 * Runs of other characters become one dash, so one at each end is all there is to trim. The cut to
 * 100 can leave a dash last again, hence the second trim.
 */
const slug = (text: string) =>
  text
    .replaceAll(/[^a-z\d]+/gi, "-")
    .replaceAll(/^-|-$/g, "")
    .slice(0, 100)
    .replace(/-+$/, "");

/**
 * An empty text counts as missing, so that `??` moves on to the next choice.
 */
const textOf = (value: unknown) => (typeof value === "string" && value ? value : undefined);
const headersOf = (type: string) => ({ "content-type": type, "cache-control": "no-store" });
const text = (status: number, body: string): MediaAnswer => ({
  status,
  headers: headersOf("text/plain; charset=utf-8"),
  body,
});
