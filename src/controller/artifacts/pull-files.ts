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

const MOST_NAMES = 20;

export type PulledFiles =
  /** `others` can't be part of an artifact. */
  | { status: "ok"; files: ArtifactFile[]; others: string[] }
  /** With only some of its files a page would be broken. */
  | { status: "refused"; message: string }
  | { status: "no_sandbox" }
  | { status: "no_dir" }
  | { status: "error"; message: string };

/** Reads the files of an artifact's folder in a workspace, in which an agent may work on meanwhile: all of them or none. */
export async function pullArtifactFilesFromWorkspace(root: string | null, dir: string): Promise<PulledFiles> {
  if (!root) return { status: "no_sandbox" };
  try {
    const folder = await safePath(root, dir);
    if (!(await lstatIfPresent(folder))) return { status: "no_dir" };
    const all = (await filesIn(folder)).toSorted((one, other) => (one.path < other.path ? -1 : 1));
    const pathsOf = (isPart: boolean) => all.filter((file) => file.isPart === isPart).map(({ path }) => path);
    const paths = pathsOf(true);
    if (paths.length > MAX_ARTIFACT_FILES) {
      const most = `An artifact holds at most ${MAX_ARTIFACT_FILES} files, and ${dir} has ${paths.length}`;
      return { status: "refused", message: `${most}: ${namesOf(paths)}. Nothing was published.` };
    }
    const files: ArtifactFile[] = [];
    const large: string[] = [];
    for (const path of paths) {
      const bytes = await read(root, `${dir}/${path}`);
      if (bytes === "too large") large.push(path);
      else if (bytes) files.push(artifactFile(path, bytes));
    }
    if (large.length === 0) return { status: "ok", files, others: pathsOf(false) };
    const most = `A file of an artifact has at most ${MAX_ARTIFACT_FILE_SIZE} bytes`;
    return { status: "refused", message: `${most}. Too large: ${namesOf(large)}. Nothing was published.` };
  } catch (error) {
    return { status: "error", message: sentenceOf(error, "The folder could not be read.") };
  }
}

export function namesOf(paths: readonly string[]): string {
  const more = paths.length - MOST_NAMES;
  return paths.slice(0, MOST_NAMES).join(", ") + (more > 0 ? ` and ${more} more` : "");
}

/** All but the hidden ones. Links and files of some kinds can't be part of an artifact. */
async function filesIn(folder: string, prefix = ""): Promise<{ path: string; isPart: boolean }[]> {
  const entries = await readdir(join(folder, prefix), { withFileTypes: true });
  const paths = entries.map(async (entry) => {
    const path = prefix + entry.name;
    if (entry.name.startsWith(".")) return [];
    if (entry.isDirectory()) return filesIn(folder, `${path}/`);
    return [{ path, isPart: entry.isFile() && artifactContentTypeFor(path) !== null }];
  });
  return (await Promise.all(paths)).flat();
}

/** Null for what is gone, or no file any more. */
async function read(root: string, path: string): Promise<Buffer | "too large" | null> {
  const bytes = await readPage(root, path);
  if (bytes) return bytes;
  const found = lookInside(root, path, (name) => lstatSync(name));
  if (!found?.isFile()) return null;
  if (found.size > MAX_ARTIFACT_FILE_SIZE) return "too large";
  // Without it the artifact would lack a file that is there.
  throw new ArtifactRefused(`The artifact file changed while it was being read: ${path}`);
}

function artifactFile(path: string, bytes: Buffer): ArtifactFile {
  const contentType = artifactContentTypeFor(path)!;
  // Text in another encoding keeps its letters only as bytes.
  const isText = !artifactExtensionIsBinary(path) && isUtf8(bytes);
  return isText
    ? { path, content: bytes.toString(), contentType }
    : { path, content: bytes.toString("base64"), contentType, encoding: "base64" };
}
