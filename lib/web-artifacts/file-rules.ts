import { foldedName } from "#shared/workspace/folded-name.ts";
import { isRelativePath } from "#shared/workspace/relative-path.ts";

export const MAX_ARTIFACT_FILES = 50;
export const MAX_ARTIFACT_FILE_SIZE = 5_242_880;
const MAX_PATH = 512;

/** A file as an agent hands it in. */
export type ArtifactFile = {
  path: string;
  content: string;
  contentType: string;
  encoding?: "utf8" | "base64" | undefined;
};

/** What an artifact may consist of. */
const ARTIFACT_FILE_EXTENSIONS = new Map([
  [".html", "text/html"],
  [".htm", "text/html"],
  [".css", "text/css"],
  [".js", "text/javascript"],
  [".mjs", "text/javascript"],
  [".svg", "image/svg+xml"],
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".webp", "image/webp"],
  [".gif", "image/gif"],
  [".mp4", "video/mp4"],
  [".webm", "video/webm"],
  [".woff", "font/woff"],
  [".woff2", "font/woff2"],
  [".txt", "text/plain"],
]);
const CONTENT_TYPES = new Set([...ARTIFACT_FILE_EXTENSIONS.values(), "application/javascript"]);

/** The content type by the file's extension; null for one that artifacts don't have. */
export function artifactContentTypeFor(path: string): string | null {
  return ARTIFACT_FILE_EXTENSIONS.get(extensionOf(path) ?? "") ?? null;
}

/** The file's type, in which its extension wins over what the agent says. */
export function canonicalArtifactContentType(path: string, supplied = ""): string {
  return artifactContentTypeFor(path) ?? supplied.trim().toLowerCase();
}

export function artifactExtensionIsBinary(path: string): boolean {
  return /\.(?:png|jpe?g|webp|gif|mp4|webm|woff2?)$/i.test(path);
}

/** Why an artifact can't hold a file of this path, or null. */
export function validateArtifactPath(path: string): string | null {
  if (path.length < 1 || path.length > MAX_PATH) return `Path must be 1-${MAX_PATH} characters, got ${path.length}`;
  if (path.includes("..")) return `Path cannot contain '..': ${path}`;
  if (/^(?:[/\\]|[a-z]:)/i.test(path)) return `Path must be relative: ${path}`;
  const extension = extensionOf(path);
  if (extension !== null && !ARTIFACT_FILE_EXTENSIONS.has(extension))
    return `Disallowed file extension: ${extension}. Allowed: ${[...ARTIFACT_FILE_EXTENSIONS.keys()].join(", ")}`;
  // Such a name could be stored, but not read back on every machine.
  return isRelativePath(path) ? null : `Unsupported file path: ${path}`;
}

/** The first reason why these files can't be published together, or null. Without an entry path none is asked for. */
export function validateArtifactFiles(files: readonly ArtifactFile[], entryPath?: string): string | null {
  const seen = new Set<string>();
  for (const { path, content, contentType, encoding } of files) {
    const reason = validateArtifactPath(path);
    if (reason) return `Invalid path "${path}": ${reason}`;
    // On a Mac's disk names that differ in letter case only are one file.
    if (seen.has(foldedName(path))) return duplicatePath(path);
    seen.add(foldedName(path));
    const size = encoding === "base64" ? Math.floor((content.length * 3) / 4) : Buffer.byteLength(content);
    if (size > MAX_ARTIFACT_FILE_SIZE)
      return `File "${path}" is too large (${size} bytes, max ${MAX_ARTIFACT_FILE_SIZE})`;
    if (!CONTENT_TYPES.has(contentType.toLowerCase())) return `Unsupported content type "${contentType}" for "${path}"`;
  }
  if (entryPath !== undefined && !files.some(({ path }) => path === entryPath))
    return `Entry path "${entryPath}" not found in provided files`;
  return null;
}

export const duplicatePath = (path: string) => `Duplicate path "${path}"`;

/** From the last dot of the whole path on, so that a folder's name counts when the file has no dot. */
function extensionOf(path: string): string | null {
  const dot = path.lastIndexOf(".");
  return dot < 0 ? null : path.slice(dot).toLowerCase();
}
