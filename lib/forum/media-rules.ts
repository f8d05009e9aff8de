export const FORUM_ATTACHMENT_PATH = "/api/forum/attachments/";

/** Where posts find an attachment: a path of the app origin. */
export function forumAttachmentUrl(id: string): string {
  return FORUM_ATTACHMENT_PATH + id;
}

/** The attachments of the forum that a text shows or links. */
export function forumAttachmentIds(text: string): string[] {
  const addresses = text.matchAll(/\/api\/forum\/attachments\/([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})/gi);
  return [...new Set(Array.from(addresses, ([, id]) => id!.toLowerCase()))];
}

/** An attached page runs its own scripts, but in no origin: it reaches nothing of the application. */
const FORUM_HTML_ATTACHMENT_CSP = [
  "sandbox allow-scripts",
  "default-src 'none'",
  "script-src 'unsafe-inline'",
  "style-src 'unsafe-inline' https:",
  "img-src data: https:",
  "font-src data: https:",
].join("; ");

/** Browsers take text of no named encoding for an old one, and store tables instead of showing them. */
const SHOWN_TYPES: Record<string, string> = {
  "text/plain": "text/plain; charset=utf-8",
  "text/csv": "text/plain; charset=utf-8",
};

/** The headers with which the file of an attachment is served. */
export function forumAttachmentHeaders(
  file: { filename: string; mediaType: string },
  { download }: { download: boolean },
): Record<string, string> {
  return {
    "content-type": (!download && SHOWN_TYPES[file.mediaType]) || file.mediaType,
    "cache-control": "private, max-age=3600, immutable",
    "x-content-type-options": "nosniff",
    ...(download && { "content-disposition": `attachment; filename="${file.filename}"` }),
    ...(file.mediaType === "text/html" && { "content-security-policy": FORUM_HTML_ATTACHMENT_CSP }),
  };
}
