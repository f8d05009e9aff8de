import { WORKSPACE_MEDIA_FILE_LIMIT, WORKSPACE_TEXT_FILE_LIMIT } from "./file-limits.ts";

/** Drawn by the window from the file's text. The other kinds are media, which a page loads by their bytes. */
export const TEXT_PREVIEW_KINDS = ["markdown", "table", "html"] as const;
export type WorkspaceFilePreviewKind = (typeof TEXT_PREVIEW_KINDS)[number] | "image" | "video" | "audio" | "pdf";

const MIME_TYPES: Record<WorkspaceFilePreviewKind, Record<string, string>> = {
  markdown: { md: "text/markdown", markdown: "text/markdown", mdx: "text/markdown" },
  table: {
    csv: "text/csv",
    tsv: "text/tab-separated-values",
    jsonl: "application/jsonl",
    ndjson: "application/x-ndjson",
  },
  html: { html: "text/html", htm: "text/html" },
  image: {
    png: "image/png",
    apng: "image/apng",
    jpg: "image/jpeg",
    jpeg: "image/jpeg",
    jfif: "image/jpeg",
    gif: "image/gif",
    webp: "image/webp",
    svg: "image/svg+xml",
    ico: "image/x-icon",
    avif: "image/avif",
    bmp: "image/bmp",
  },
  video: {
    mp4: "video/mp4",
    webm: "video/webm",
    ogv: "video/ogg",
    mov: "video/quicktime",
    m4v: "video/x-m4v",
  },
  audio: {
    mp3: "audio/mpeg",
    wav: "audio/wav",
    ogg: "audio/ogg",
    oga: "audio/ogg",
    opus: "audio/ogg",
    weba: "audio/webm",
    m4a: "audio/mp4",
    aac: "audio/aac",
    flac: "audio/flac",
  },
  pdf: { pdf: "application/pdf" },
};

export type WorkspaceFilePreview = { kind: WorkspaceFilePreviewKind; mimeType: string };

/** The files that have a preview, by their extension in lower case. */
export const WORKSPACE_FILE_PREVIEWS: ReadonlyMap<string, WorkspaceFilePreview> = new Map(
  (Object.keys(MIME_TYPES) as WorkspaceFilePreviewKind[]).flatMap((kind) =>
    Object.entries(MIME_TYPES[kind]).map(([extension, mimeType]) => [extension, { kind, mimeType }] as const),
  ),
);

/** No preview depends on more of an extension than this. */
export const WORKSPACE_FILE_EXTENSION_MAX = 64;

/** What follows the last dot of a file's name, in lower case; empty for "Makefile" and ".env". */
export function workspaceFileExtension(path: string): string {
  const name = path.slice(path.lastIndexOf("/") + 1);
  const dot = name.lastIndexOf(".");
  const extension = dot > 0 ? name.slice(dot + 1).toLowerCase() : "";
  return extension.slice(0, WORKSPACE_FILE_EXTENSION_MAX);
}

export function workspaceFilePreviewKind(extension: string): WorkspaceFilePreviewKind | null {
  return WORKSPACE_FILE_PREVIEWS.get(extension.toLowerCase())?.kind ?? null;
}

export function workspaceFilePreviewMimeType(extension: string): string | null {
  return WORKSPACE_FILE_PREVIEWS.get(extension.toLowerCase())?.mimeType ?? null;
}

export function workspaceFilePreviewIsText(kind: WorkspaceFilePreviewKind | null): boolean {
  return TEXT_PREVIEW_KINDS.some((text) => text === kind);
}

/** The largest file with this extension that is read, in bytes. */
export function workspaceFileReadLimit(extension: string): number {
  const kind = workspaceFilePreviewKind(extension);
  return kind && !workspaceFilePreviewIsText(kind) ? WORKSPACE_MEDIA_FILE_LIMIT : WORKSPACE_TEXT_FILE_LIMIT;
}
