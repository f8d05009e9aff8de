import { createHash, randomUUID } from "node:crypto";
import { z } from "zod";
import { foldedName } from "#shared/workspace/folded-name.ts";
import { ArtifactRefused } from "./artifact-refused.ts";
import type { ArtifactFile } from "./file-rules.ts";
import { canonicalArtifactContentType, duplicatePath, MAX_ARTIFACT_FILES } from "./file-rules.ts";

/** A file of a revision, as the revision lists it. */
export const revisionFileSchema = z.object({
  path: z.string(),
  contentType: z.string(),
  /** Where its bytes are. Revisions share the files that did not change. */
  storageKey: z.string(),
  contentHash: z.string(),
  sizeBytes: z.int().min(0),
  /** The artifact opens with it. */
  isEntry: z.boolean(),
});
export type RevisionFile = z.infer<typeof revisionFileSchema>;

function artifactFileBytes({ content, encoding = "utf8" }: Pick<ArtifactFile, "content" | "encoding">): Buffer {
  return Buffer.from(content, encoding);
}

/** What a new revision stores of the files handed in, each with its bytes. */
export function prepareArtifactRevision(
  storagePrefix: string,
  entryPath: string,
  files: readonly ArtifactFile[],
  revisionId: string = randomUUID(),
): (RevisionFile & { body: Buffer })[] {
  return files.map((file) => {
    const body = artifactFileBytes(file);
    return {
      path: file.path,
      contentType: canonicalArtifactContentType(file.path, file.contentType),
      storageKey: `${storagePrefix}/revisions/${revisionId}/${file.path}`,
      contentHash: createHash("sha256").update(body).digest("hex"),
      sizeBytes: body.length,
      isEntry: file.path === entryPath,
      body,
    };
  });
}

type Merge = {
  preserveFiles: boolean;
  /** The files of the revision before. */
  prior: readonly RevisionFile[] | null;
  replacements: readonly RevisionFile[];
  entryPath: string;
};

/** The files of a new revision: what was handed in, and with `preserveFiles` all others of the revision before. */
export function mergeRevisionFiles({ preserveFiles, prior, replacements, entryPath }: Merge): RevisionFile[] {
  if (preserveFiles && !prior) throw new ArtifactRefused("The base artifact revision is unavailable.");
  const replaced = new Set(replacements.map(({ path }) => path));
  const kept = preserveFiles ? prior!.filter(({ path }) => !replaced.has(path)) : [];
  const files = [...kept, ...replacements].map((file) => ({ ...file, isEntry: file.path === entryPath }));
  if (files.length > MAX_ARTIFACT_FILES)
    throw new ArtifactRefused(`Too many files to publish (max ${MAX_ARTIFACT_FILES}).`);
  const keptNames = new Set(kept.map(({ path }) => foldedName(path)));
  const respelled = replacements.find(({ path }) => keptNames.has(foldedName(path)));
  if (respelled) throw new ArtifactRefused(duplicatePath(respelled.path));
  if (!files.some(({ isEntry }) => isEntry))
    throw new ArtifactRefused(`Entry path "${entryPath}" not found in artifact files.`);
  return files;
}
