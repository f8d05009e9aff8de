/** A file attached to a prompt that is being written. */
export type PromptFile = {
  id: string;
  type: "file";
  /** An object URL of `file`, or a data URL. */
  url: string;
  /** May be empty, when the system does not know the type. */
  mediaType: string;
  filename: string;
  /** Absent when it came with an earlier prompt and its content could not be read. */
  file?: File | undefined;
};

/** What is sent with files that go without a word. */
export const ONLY_FILES = "Please review the attached file.";

const MARKER = /\{\{attachment:([^}]+)\}\}/g;

/** Stands in a prompt's text where the person placed a file. */
export const attachmentMarker = (id: string): string => `{{attachment:${id}}}`;

/** A text without its files, or without some of them, and without the gaps that they leave. */
export const withoutMarkers = (text: string, isLeftOut = (_id: string): boolean => true): string =>
  text.replace(/^\{\{attachment:([^}]+)\}\} ?| ?\{\{attachment:([^}]+)\}\}/g, (marker, first, later) =>
    isLeftOut(first ?? later) ? "" : marker,
  );

/** The ids of the files that are placed in a text. */
export const markersIn = (text: string): Set<string> => new Set([...text.matchAll(MARKER)].map(([, id]) => id!));

/** What stands between the files of a text, and the files. */
export function splitAtMarkers(text: string): (string | { id: string })[] {
  // Every second piece is what the pattern holds.
  return text.split(MARKER).flatMap((piece, index) => (index % 2 ? { id: piece } : piece || []));
}

type NamedFile = Pick<PromptFile, "id" | "mediaType" | "filename">;

/** "Image 2: shot.png": the second image in the list. */
export function attachmentLabel(file: NamedFile, files: readonly NamedFile[]): string {
  const kind = kindOf(file);
  const number = files.filter((other) => kindOf(other) === kind).findIndex(({ id }) => id === file.id) + 1;
  return `${kind} ${number || 1}: ${file.filename || "attachment"}`;
}

function kindOf(file: NamedFile): "Image" | "Text" | "File" {
  if (file.mediaType.startsWith("image/")) return "Image";
  return isTextFile(file) ? "Text" : "File";
}

/** Whether the person can read and change what is in it. */
export function isTextFile({ mediaType }: Pick<PromptFile, "mediaType">): boolean {
  return mediaType.startsWith("text/") || mediaType === "application/json";
}

/** How a sent prompt names a file: in words that an agent understands as well. */
export const nameInPrompt = (file: NamedFile, files: readonly NamedFile[]): string =>
  `[${attachmentLabel(file, files)}]`;

/** The words of a sent prompt, where its files are shown beside them. */
export const withoutFileNames = (prompt: string, files: readonly NamedFile[]): string =>
  files
    .map((file) => nameInPrompt(file, files))
    .reduce((rest, name) => rest.replaceAll(` ${name}`, "").replaceAll(name, ""), prompt)
    .trim();

/** The text of a prompt as it is sent, with its files named where the person placed them. */
export function textToSend(text: string, files: readonly PromptFile[]): string {
  return text.replace(MARKER, (marker, id) => {
    const file = files.find((candidate) => candidate.id === id);
    return file ? nameInPrompt(file, files) : marker;
  });
}

/** The text of a sent prompt for a composer, with markers for the files at the same places of another list. */
export function remapAttachmentMarkers(
  text: string,
  stored: readonly PromptFile[],
  records: readonly { id: string }[],
): string {
  return stored.reduce(
    (mapped, file, place) => mapped.replaceAll(nameInPrompt(file, stored), () => attachmentMarker(records[place]!.id)),
    text,
  );
}

/** A prompt as it was sent. */
export type StoredPrompt = {
  text: string;
  attachments: readonly { url: string; filename: string; mediaType: string }[];
};

/** An earlier prompt as a composer holds it. */
export function storedPromptFiles({ text, attachments }: StoredPrompt): { text: string; files: PromptFile[] } {
  const files = attachments.map((stored): PromptFile => {
    const { url, filename, mediaType } = stored;
    const file = fileFromDataUrl(url, filename, mediaType);
    return { id: crypto.randomUUID(), type: "file", url, filename, mediaType, file };
  });
  const written = text === ONLY_FILES && files.length > 0 ? "" : text;
  return { text: remapAttachmentMarkers(written, files, files), files };
}

/** The file that a data URL holds, or nothing for any other address. */
function fileFromDataUrl(url: string, filename: string, mediaType: string): File | undefined {
  const comma = url.indexOf(",");
  if (!url.startsWith("data:") || comma < 0) return undefined;
  const content = url.slice(comma + 1);
  const isBase64 = /;base64$/i.test(url.slice(0, comma));
  const data = isBase64 ? Uint8Array.from(atob(content), (char) => char.charCodeAt(0)) : decodeURIComponent(content);
  return new File([data], filename, { type: mediaType });
}

/** Base64 is written in pieces, since a call takes only so many arguments. */
const PIECE = 0x8000;

/** The whole file as a data URL, as it travels with a prompt. */
export async function dataUrlOf(file: Blob): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  let binary = "";
  for (let at = 0; at < bytes.length; at += PIECE) binary += String.fromCharCode(...bytes.subarray(at, at + PIECE));
  return `data:${file.type || "application/octet-stream"};base64,${btoa(binary)}`;
}
