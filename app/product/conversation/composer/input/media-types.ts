import { isAllowedMediaType } from "#shared/product/prompt-attachment-limits.ts";
import { workspaceFileExtension, workspaceFilePreviewMimeType } from "#shared/workspace/file-previews.ts";

/** Beside the files that have a preview, whose types are known. */
const MEDIA_TYPES = new Map(
  Object.entries({
    "application/json": ["json", "har"],
    "application/yaml": ["yaml", "yml"],
    "text/plain": ["txt", "ts", "tsx", "js", "jsx", "vue", "css", "py", "rb", "go", "rs", "java", "c", "cpp", "h"],
  }).flatMap(([type, extensions]) => extensions.map((extension) => [extension, type] as const)),
);

const UNKNOWN = "application/octet-stream";

/** Whether runs can make use of a file of this type: what the controller takes with a prompt. */
export const isAcceptedAttachmentType = isAllowedMediaType;

/** What a file most likely holds, by its name alone. */
export function mediaTypeFromFileName(name: string): string {
  const extension = workspaceFileExtension(name);
  return workspaceFilePreviewMimeType(extension) ?? MEDIA_TYPES.get(extension) ?? UNKNOWN;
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
