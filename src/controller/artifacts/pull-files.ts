import { isUtf8 } from "node:buffer";
import { lstatSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { ArtifactRefused } from "#lib/web-artifacts/artifact-refused.ts";
import type { ArtifactFile } from "#lib/web-artifacts/file-rules.ts";
import {
  artifactContentTypeFor,
  artifactExtensionIsBinary,
  MAX_ARTIFACT_FILE_SIZE,
  MAX_ARTIFACT_FILES,
} from "#lib/web-artifacts/file-rules.ts";
import { lstatIfPresent, safePath } from "../base/paths.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import { readPage } from "../workspace/files/artifact-pages.ts";
import { lookInside } from "../workspace/git/file-content.ts";

/** How many files of a folder are looked at. */
const ARTIFACT_PULL_CANDIDATE_LIMIT = 60;

export type PulledFiles =
  | { status: "ok"; files: ArtifactFile[] }
  | { status: "no_sandbox" }
  | { status: "no_dir" }
  | { status: "error"; message: string };

/** Reads the files of an artifact's folder in a workspace, in which an agent may work on meanwhile: all of them or none. */
export async function pullArtifactFilesFromWorkspace(root: string | null, dir: string): Promise<PulledFiles> {
  if (!root) return { status: "no_sandbox" };
  try {
    const folder = await safePath(root, dir);
    if (!(await lstatIfPresent(folder))) return { status: "no_dir" };
    const files: ArtifactFile[] = [];
    for (const path of (await publishable(folder)).toSorted().slice(0, ARTIFACT_PULL_CANDIDATE_LIMIT)) {
      if (files.length === MAX_ARTIFACT_FILES) break;
      const bytes = await read(root, `${dir}/${path}`);
      if (bytes) files.push(artifactFile(path, bytes));
    }
    return { status: "ok", files };
  } catch (error) {
    return { status: "error", message: sentenceOf(error, "The folder could not be read.") };
  }
}

/** The paths of the files that an artifact can hold, links and hidden ones left out. */
async function publishable(folder: string, prefix = ""): Promise<string[]> {
  const entries = await readdir(join(folder, prefix), { withFileTypes: true });
  const paths = entries.map(async (entry) => {
    const path = prefix + entry.name;
    if (entry.name.startsWith(".")) return [];
    if (entry.isDirectory()) return publishable(folder, `${path}/`);
    return entry.isFile() && artifactContentTypeFor(path) ? [path] : [];
  });
  return (await Promise.all(paths)).flat();
}

/** Null for what is gone, too large, or no file any more. */
async function read(root: string, path: string): Promise<Buffer | null> {
  const bytes = await readPage(root, path);
  if (bytes) return bytes;
  const found = lookInside(root, path, (name) => lstatSync(name));
  // Without it the artifact would lack a file that is there.
  if (found?.isFile() && found.size <= MAX_ARTIFACT_FILE_SIZE)
    throw new ArtifactRefused(`The artifact file changed while it was being read: ${path}`);
  return null;
}

function artifactFile(path: string, bytes: Buffer): ArtifactFile {
  const contentType = artifactContentTypeFor(path)!;
  // Text in another encoding keeps its letters only as bytes.
  const isText = !artifactExtensionIsBinary(path) && isUtf8(bytes);
  return isText
    ? { path, content: bytes.toString(), contentType }
    : { path, content: bytes.toString("base64"), contentType, encoding: "base64" };
}
