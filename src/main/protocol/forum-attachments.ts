/*
 * Answers requests for forum attachments, with a JSON description or with the stored bytes, from a
 * source that is passed in. The URL is taken apart first: an address of another shape gives null
 * and leaves the request unanswered, while an absent source or file gives a 404. Only the bytes
 * honour a range.
 */
import { FORUM_ATTACHMENT_PATH, forumAttachmentHeaders } from "#lib/forum/media-rules.ts";
import { uuidSchema } from "#shared/ids.ts";
import { notFound } from "./plain-answers.ts";
import { rangeOfBytes } from "./range-response.ts";

/** The stored files of forum posts. What cannot be had is null, for whatever reason. */
export interface ForumAttachmentSource {
  metadata(id: string): Promise<{ mediaType: string; filename: string; byteSize: number } | null>;
  file(id: string): Promise<{ filename: string; mediaType: string; bytes: Uint8Array<ArrayBuffer> } | null>;
}

export async function serveForumAttachment(
  request: Request,
  url: URL,
  source: ForumAttachmentSource | null,
): Promise<Response | null> {
  const asked = forumAttachmentRequest(url);
  if (!asked) return null;
  if (asked.metadata) {
    const metadata = await source?.metadata(asked.id);
    return metadata ? Response.json(metadata) : notFound();
  }
  const file = await source?.file(asked.id);
  if (!file) return notFound();
  return rangeOfBytes(request.headers.get("range"), file.bytes, forumAttachmentHeaders(file, asked));
}

function forumAttachmentRequest(url: URL): { id: string; metadata: boolean; download: boolean } | null {
  if (!url.pathname.startsWith(FORUM_ATTACHMENT_PATH)) return null;
  // The whole rest of the path has to pass as a UUID, so a further segment after it fails. Lower
  // case gives both spellings one id.
  const id = uuidSchema.safeParse(url.pathname.slice(FORUM_ATTACHMENT_PATH.length)).data?.toLowerCase();
  if (!id) return null;
  const { searchParams } = url;
  return { id, metadata: searchParams.get("metadata") === "1", download: searchParams.get("download") === "1" };
}
