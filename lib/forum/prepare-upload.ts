import { FORUM_MEDIA_TYPES, forumEmbedMarkdown, forumMediaKind, MAX_FORUM_MEDIA_BYTES } from "#shared/forum-media.ts";
import { Refusal } from "#shared/refusal.ts";
import { preprocessImageForModel } from "../attachments/model-image.ts";
import type { Log } from "../log.ts";

/** Declines a file for the forum, with the sentence for whoever attaches it. */
export class ForumAttachmentError extends Refusal {}

const MAX_FORUM_IMAGE_BYTES = 5 * 1_024 * 1_024;

type File = { filename: string; mediaType: string; bytes: Buffer };

/** A file in the form in which it is stored. */
export type PreparedForumUpload = File & {
  /** What shows it in a post, once it has an address. */
  markdown(url: string): string;
};

export async function prepareForumUpload(file: File, log: Log): Promise<PreparedForumUpload> {
  const { filename, mediaType, bytes } = file;
  checkForumMedia(mediaType, bytes);
  if (mediaType.startsWith("image/")) return prepareForumImage(file, log);
  return {
    bytes,
    mediaType,
    filename: plainFilename(filename).slice(0, 200) || "attachment",
    markdown: (url) => forumEmbedMarkdown({ url, kind: forumMediaKind(mediaType), title: filename }),
  };
}

async function prepareForumImage({ filename, mediaType, bytes }: File, log: Log): Promise<PreparedForumUpload> {
  if (bytes.length > MAX_FORUM_IMAGE_BYTES) throw new ForumAttachmentError("Images are limited to 5 MB.");
  const picture = await preprocessImageForModel(bytes, mediaType, log);
  const name = plainFilename(filename) || "image";
  return {
    bytes: picture.content,
    mediaType: picture.mediaType,
    filename: name,
    markdown: (url) =>
      `![${name
        .replace(/\.[^.]*$/, "")
        .replaceAll("-", " ")
        .trim()}](${url})`,
  };
}

function checkForumMedia(mediaType: string, bytes: Buffer): void {
  if (!FORUM_MEDIA_TYPES.some((known) => known === mediaType))
    throw new ForumAttachmentError(
      "Unsupported attachment type. Use an image, MP4/WebM video, PDF, HTML, text, CSV, or JSON file.",
    );
  if (bytes.length === 0 || bytes.length > MAX_FORUM_MEDIA_BYTES)
    throw new ForumAttachmentError("Attachments must contain data and be no larger than 50 MB.");
  const mark = FILE_MARKS[mediaType];
  if (mark && bytes.toString("latin1", mark.at, mark.at + mark.text.length) !== mark.text)
    throw new ForumAttachmentError("The attachment content does not match its file type.");
}

/** What files of a type have in a fixed place. */
const FILE_MARKS: Record<string, { at: number; text: string }> = {
  "video/mp4": { at: 4, text: "ftyp" },
  "video/webm": { at: 0, text: "\u001aE\u00df\u00a3" },
  "application/pdf": { at: 0, text: "%PDF-" },
};

const EXTENSION_TYPES: Record<string, string> = {
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
  mp4: "video/mp4",
  webm: "video/webm",
  pdf: "application/pdf",
  txt: "text/plain",
  csv: "text/csv",
  json: "application/json",
  html: "text/html",
  htm: "text/html",
};

/** The media type that a file's name tells, or null. */
export function forumMediaTypeForFilename(name: string): string | null {
  const extension = name.slice(name.lastIndexOf(".") + 1).toLowerCase();
  return Object.hasOwn(EXTENSION_TYPES, extension) ? EXTENSION_TYPES[extension]! : null;
}

/** A name that is safe in a header and in Markdown. */
function plainFilename(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9._-]+/g, "-")
    .replace(/^-+/, "");
}
