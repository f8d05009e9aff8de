/*
 * Adds pictures and recordings that a thread already stores to the files of an artifact about to
 * be published. Each reference is resolved to a stored item, checked against the thread, the type
 * and the size, and then read and carried as base64. The first problem throws `ArtifactRefused`,
 * so the caller gets the full list or none.
 */
import { ArtifactRefused } from "#lib/web-artifacts/artifact-refused.ts";
import type { ArtifactFile } from "#lib/web-artifacts/file-rules.ts";
import {
  artifactContentTypeFor,
  MAX_ARTIFACT_FILE_SIZE,
  MAX_ARTIFACT_FILES,
  validateArtifactPath,
} from "#lib/web-artifacts/file-rules.ts";
import type { RunMedia } from "../storage/media/run-media.ts";

const ID = "[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}";
/**
 * Takes a bare id, or an address with `/artifacts/<id>` in it that ends there or goes on with `/`,
 * `?` or `#`. The lookahead keeps an id with more letters behind it from matching.
 */
const REFERENCE = new RegExp(`^(${ID})$|/artifacts/(${ID})(?=[/?#]|$)`, "i");
const NOT_FOUND = "Media attachment not found in this thread.";

/** A picture or recording of the thread by its id or address, and where it goes in the artifact. */
export type ArtifactMedia = { artifact: string; path: string };

/** The files with the pictures and recordings of the thread that the agent chose. */
export async function appendArtifactMedia(
  runMedia: Pick<RunMedia, "get" | "readBytes">,
  threadId: string,
  files: readonly ArtifactFile[],
  media: readonly ArtifactMedia[],
): Promise<ArtifactFile[]> {
  // Counted before anything is read: 50 files and one picture are refused without touching the
  // disk.
  if (files.length + media.length > MAX_ARTIFACT_FILES)
    throw new ArtifactRefused(`At most ${MAX_ARTIFACT_FILES} files can be published.`);
  // A copy, so the caller's list stays as it was.
  const all = [...files];
  for (const { artifact, path } of media) {
    const reason = validateArtifactPath(path);
    if (reason) throw new ArtifactRefused(reason);
    // `all` grows with each round, so two media with the same path collide as well as a medium and
    // a file.
    if (all.some((file) => file.path === path)) throw new ArtifactRefused(`Duplicate media path: ${path}`);
    const contentType = artifactContentTypeFor(path);
    // The lookahead shuts out SVG, which would otherwise pass as an image.
    if (!contentType || !/^(?:image\/(?!svg)|video\/)/.test(contentType))
      throw new ArtifactRefused("Media paths must end in .png, .jpg, .jpeg, .webp, .gif, .mp4 or .webm.");
    const bytes = await readMedia(runMedia, { threadId, artifact, path, contentType });
    all.push({ path, contentType, content: bytes.toString("base64"), encoding: "base64" });
  }
  return all;
}

async function readMedia(
  runMedia: Pick<RunMedia, "get" | "readBytes">,
  { threadId, artifact, path, contentType }: ArtifactMedia & { threadId: string; contentType: string },
): Promise<Buffer> {
  const [, id, addressed] = REFERENCE.exec(artifact) ?? [];
  // A reference that doesn't match gives an empty id, and the lookup then ends in the same refusal
  // as an unknown one.
  const stored = runMedia.get((id ?? addressed ?? "").toLowerCase());
  // An unknown id and one from another thread get the same answer, so the agent can't tell that
  // the other exists.
  if (stored?.threadId !== threadId) throw new ArtifactRefused(NOT_FOUND);
  // The path's ending decides how the file is served, so a stored PNG can't go in as `a.jpg`.
  if (stored.contentType !== contentType) throw new ArtifactRefused(`Media type does not match path: ${path}`);
  const tooLarge = () => new ArtifactRefused(`Media file too large: ${path} (max 5 MB).`);
  // The recorded size spares reading a file that is too large; the bytes are measured again below,
  // since the file may differ from its record.
  if (stored.sizeBytes > MAX_ARTIFACT_FILE_SIZE) throw tooLarge();
  const bytes = await runMedia.readBytes(stored);
  if (!bytes) throw new ArtifactRefused(NOT_FOUND);
  if (bytes.length > MAX_ARTIFACT_FILE_SIZE) throw tooLarge();
  return bytes;
}
