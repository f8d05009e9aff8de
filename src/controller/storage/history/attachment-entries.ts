import type { HistoryEntry } from "#lib/agent-engines/history/history-entries.ts";
import { chunkHistoryEntry } from "#lib/agent-engines/history/history-entries.ts";
import type { AttachmentFile } from "../attachments.ts";

/** The entry of a prompt's file: its text, or where its contents are to be had. */
export function attachmentEntries({ id, filename, mediaType, url }: AttachmentFile): HistoryEntry[] {
  const text = isSearchable(mediaType)
    ? textOf(url)
    : "Use view_attachment or the original thread attachment for this binary file.";
  return chunkHistoryEntry(`attachment:${id}`, "user", `Attachment: ${filename} (${mediaType})\n${text}`);
}

function isSearchable(mediaType: string): boolean {
  return /^(text\/|application\/(json|xml)\b)/i.test(mediaType);
}

function textOf(url: string): string {
  const comma = url.indexOf(",");
  const content = url.slice(comma + 1);
  if (/;base64$/i.test(url.slice(0, comma))) return Buffer.from(content, "base64").toString("utf8");
  try {
    return decodeURIComponent(content);
  } catch {
    return content; // a lone "%" is text like any other
  }
}
