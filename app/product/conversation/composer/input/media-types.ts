import { isAllowedMediaType } from "#shared/product/prompt-attachment-limits.ts";
import { workspaceFileExtension, workspaceFilePreviewMimeType } from "#shared/workspace/file-previews.ts";

const SOURCES =
  "txt log diff patch lock ts tsx mts cts js jsx mjs cjs vue svelte astro css scss sass less py rb go rs java kt kts " +
  "scala groovy gradle swift m mm c cc cpp h hpp cs fs dart php pl lua r jl ex exs erl hs clj sh bash zsh fish sql " +
  "graphql gql proto tf toml ini cfg conf env properties jsonl ndjson tex";
/** The files whose names say more than browsers do, which take TypeScript for video. */
const MEDIA_TYPES = new Map(
  Object.entries({
    "application/json": "json har ipynb",
    "application/yaml": "yaml yml",
    "text/plain": SOURCES,
  }).flatMap(([type, extensions]) => extensions.split(" ").map((extension) => [extension, type] as const)),
);

const UNKNOWN = "application/octet-stream";

/** Whether runs can make use of a file of this type: what the controller takes with a prompt. */
export const isAcceptedAttachmentType = isAllowedMediaType;

/** What a file most likely holds, by its name alone. */
export function mediaTypeFromFileName(name: string): string {
  const extension = workspaceFileExtension(name);
  return MEDIA_TYPES.get(extension) ?? workspaceFilePreviewMimeType(extension) ?? UNKNOWN;
}

/** The file with the type under which a prompt carries it. */
export function withMediaType(file: File): File {
  const type = MEDIA_TYPES.get(workspaceFileExtension(file.name)) ?? (file.type || mediaTypeFromFileName(file.name));
  return type === file.type ? file : new File([file], file.name, { type, lastModified: file.lastModified });
}

/** Whether a file chooser with this `accept` list would offer the file; an empty list takes every file. */
export function isOnAcceptList(file: Pick<File, "name" | "type">, accept: string): boolean {
  const entries = accept
    .toLowerCase()
    .split(",")
    .map((entry) => entry.trim())
    .filter(Boolean);
  const name = file.name.toLowerCase();
  const type = file.type.toLowerCase();
  return (
    entries.length === 0 ||
    entries.some((entry) => {
      if (entry.startsWith(".")) return name.endsWith(entry);
      if (entry.endsWith("/*") || entry.endsWith(".*")) return type.startsWith(entry.slice(0, -1));
      return type === entry;
    })
  );
}
