/** A prompt's file with its contents, as the attachment store gives it. */
export type ModelAttachment = {
  filename: string;
  /** May carry parameters. */
  mediaType: string;
  byteSize: number;
  /** Holds the contents in base64. */
  url: string;
};

export type ImagePart = { type: "image"; image: string; mediaType: string };

const MAX_INLINE_IMAGE_BYTES = 3_932_160;
const MAX_INLINE_ATTACHMENT_BYTES = 32_768;
/** Hosted models refuse a whole prompt over a picture of any other type. */
const INLINE_IMAGE_MEDIA_TYPES = ["image/png", "image/jpeg", "image/jpg", "image/gif", "image/webp"];
const TEXT_MEDIA_TYPES = [
  "application/json",
  "application/ld+json",
  "application/xml",
  "application/yaml",
  "application/x-yaml",
  "application/javascript",
  "application/typescript",
];
const SEGMENT_MAX = 160;
const DATA_URL = /^data:[^,]*;base64,([a-z0-9+/=\s]*)$/i;

export function isTextLikeMediaType(mediaType: string): boolean {
  const type = bareType(mediaType);
  return type.startsWith("text/") || /\+(json|xml)$/.test(type) || TEXT_MEDIA_TYPES.includes(type);
}

/** Whether models see files of the type as pictures. Drawings are text to them. */
export function isEmbeddableImageMediaType(mediaType: string): boolean {
  return INLINE_IMAGE_MEDIA_TYPES.includes(bareType(mediaType));
}

/** Whether the file is too large to stand in a message, so that an agent reads it in the workspace. */
export function shouldInspectAttachmentAsFile({ mediaType, byteSize }: ModelAttachment): boolean {
  return byteSize > (isEmbeddableImageMediaType(mediaType) ? MAX_INLINE_IMAGE_BYTES : MAX_INLINE_ATTACHMENT_BYTES);
}

/** Whether the workspace of the prompt's run gets the file. The others stand in the prompt itself. */
export function liesInWorkspace(attachment: ModelAttachment): boolean {
  return shouldInspectAttachmentAsFile(attachment) || !isTextLikeMediaType(attachment.mediaType);
}

/** Where a run's workspace has the file; `index` is its place in the order of upload. */
export function workspaceAttachmentRelativePath(runId: string, index: number, filename: string): string {
  const position = String(index + 1).padStart(2, "0");
  const name = safePathSegment(filename.split(/[/\\]/).at(-1)!, "attachment");
  return `.tarn/run-inputs/${safePathSegment(runId, "run")}/attachments/${position}-${name}`;
}

function safePathSegment(text: string, fallback: string): string {
  const safe = text.normalize("NFKD").replace(/[^A-Za-z0-9_.-]+/g, "-");
  return safe.replace(/^[.-]+|[.-]+$/g, "").slice(0, SEGMENT_MAX) || fallback;
}

/** The text of a file's contents, or null when its address holds none. */
export function decodeDataUrlText(url: string): string | null {
  const encoded = DATA_URL.exec(url)?.[1];
  return encoded === undefined ? null : Buffer.from(encoded, "base64").toString("utf8");
}

export function attachmentToImagePart({ url, mediaType }: ModelAttachment): ImagePart {
  return { type: "image", image: url, mediaType };
}

/** Stands in the text of a message that shows the image. */
export function embeddedImageMarker({ filename, mediaType }: ModelAttachment): string {
  return `\n\n[Attachment: ${filename} (${mediaType}) — image included in this message]`;
}

/** Points an agent to a file that is too large for a message. */
export function fileInspectionMarker({ filename, mediaType, byteSize }: ModelAttachment, path: string): string {
  return (
    `\n\n[Large attachment: ${filename} (${mediaType}, ${byteSize} bytes). It is available as workspace file ${path}. ` +
    "Inspect only the relevant ranges or records with file tools; do not load the entire file into model context.]"
  );
}

/** What stands for a file in a message: its whole text, or how an agent gets to see it. */
export function renderAttachmentAsText(
  attachment: ModelAttachment,
  { workspaceRelativePath }: { workspaceRelativePath: string },
): string {
  const { filename, mediaType, byteSize } = attachment;
  if (shouldInspectAttachmentAsFile(attachment)) return fileInspectionMarker(attachment, workspaceRelativePath);
  const text = inlineText(attachment);
  if (text !== null)
    return (
      `\n\n[Inline text attachment: ${filename}. The complete contents are included below as message content, not as ` +
      "a workspace file. Read them directly; do not search the filesystem or call file/attachment tools to retrieve " +
      `them.]\n${text}\n[End inline text attachment: ${filename}]`
    );
  if (isEmbeddableImageMediaType(mediaType))
    return `\n\n[Attachment: ${filename} (${mediaType}) — not shown inline; call the \`view_attachment\` tool with filename "${filename}" to see this image.]`;
  // A text that could not be read out of its address lies nowhere else.
  const place = isTextLikeMediaType(mediaType) ? "" : `; available as workspace file ${workspaceRelativePath}`;
  return `\n\n[Attachment: ${filename} (${mediaType}, ${byteSize} bytes) — not shown inline${place}]`;
}

/** Says in a prompt's own references to its text files where an agent finds them. */
export function clarifyInlineTextAttachmentReferences(prompt: string, attachments: readonly ModelAttachment[]): string {
  let clarified = prompt;
  for (const attachment of attachments) {
    if (inlineText(attachment) === null) continue;
    const { filename } = attachment;
    const isLarge = shouldInspectAttachmentAsFile(attachment);
    const place = isLarge
      ? "large attachment available at the path in <run-input-files>; inspect incrementally"
      : "complete contents included below; not a workspace file";
    const reference = new RegExp(`\\[(Text|File)\\s+(\\d+):\\s*${RegExp.escape(filename)}\\]`, "g");
    clarified = clarified.replace(reference, (_, kind, number) => `[${kind} ${number}: ${filename} — ${place}]`);
    const pasted = isLarge
      ? `Pasted context "${filename}" is a large attachment available at the path in <run-input-files>; inspect it incrementally.`
      : `Pasted context "${filename}" is included in full below; it is not a workspace file.`;
    clarified = clarified.replaceAll(`See attached pasted context: ${filename}`, () => pasted);
  }
  return clarified;
}

function inlineText({ mediaType, url }: ModelAttachment): string | null {
  return isTextLikeMediaType(mediaType) ? decodeDataUrlText(url) : null;
}

function bareType(mediaType: string): string {
  return mediaType.split(";")[0]!.trim().toLowerCase();
}
