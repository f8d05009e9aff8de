import type { FileHandle } from "node:fs/promises";
import { open } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { AppsYamlFailure, AppsYamlRead } from "#sandbox/definition/workspace-apps-yaml.ts";
import {
  APPS_YAML_CANDIDATES,
  appsYamlPath,
  MAX_APPS_YAML_BYTES,
  parseAppsYamlDocument,
} from "#sandbox/definition/workspace-apps-yaml.ts";
import { isMissing, lstatIfPresent, READ_ORDINARY, readBounded, safePath } from "../../base/paths.ts";
import { git, sourceRoot } from "../git/git.ts";
import { records } from "../git/git-files.ts";

/** Reads the apps file that lies in a repository's folder below the root, or in the root itself. It never fails. */
export async function readRepoAppsYaml(root: string | null, dir: string | null): Promise<AppsYamlRead> {
  if (root === null) return failure("missing", null, "No project apps.yml available.");
  for (const candidate of APPS_YAML_CANDIDATES) {
    const read = await readCandidate(root, appsYamlPath(dir, candidate));
    if (read) return read;
  }
  return failure("missing", null, `No apps.yml found (looked for ${APPS_YAML_CANDIDATES.join(", ")}).`);
}

/** Null when there is no such file. */
async function readCandidate(root: string, path: string): Promise<AppsYamlRead | null> {
  let full: string;
  try {
    // A program may well be called "tarn".
    if ((await lstatIfPresent(dirname(join(root, path))))?.isFile()) return null;
    full = await safePath(root, path);
  } catch (error) {
    const { message } = error as Error;
    return failure(/symbolic link/i.test(message) ? "symlink" : "unreadable", path, `${path}: ${message}`);
  }

  let file: FileHandle;
  try {
    file = await open(full, READ_ORDINARY);
  } catch (error) {
    if (isMissing(error)) return null;
    const { code, message } = error as NodeJS.ErrnoException;
    if (code === "ELOOP") return failure("symlink", path, `${path}: Symbolic links are not supported.`);
    return failure("unreadable", path, `${path} could not be opened: ${message}`);
  }

  let bytes: Buffer | null;
  try {
    if (!(await file.stat()).isFile()) return failure("unreadable", path, `${path} is not a regular file.`);
    bytes = await readBounded(file, MAX_APPS_YAML_BYTES);
  } catch (error) {
    return failure("unreadable", path, `${path} could not be read: ${(error as Error).message}`);
  } finally {
    await file.close();
  }
  return bytes ? parseAppsYamlDocument(path, bytes.toString()) : tooLarge(path);
}

/**
 * Reads the apps file that a repository of the project's folder goes by while none is stored for it: the committed one,
 * or the one that lies in a folder without Git. `root` is null when the folder can't be read.
 */
export async function readFolderBaseline(root: string | null, dir: string | null): Promise<AppsYamlRead> {
  if (root === null)
    return failure("unreadable", null, "The project folder is unavailable, so its fallback config cannot be read.");
  try {
    const folder = dir === null ? root : await safePath(root, dir);
    const { source } = await sourceRoot(folder);
    return await (source === "git" ? readCommitted(folder, dir) : readRepoAppsYaml(root, dir));
  } catch (error) {
    return failure("unreadable", null, (error as Error).message);
  }
}

async function readCommitted(repository: string, dir: string | null): Promise<AppsYamlRead> {
  const listing = await git(repository, ["ls-tree", "-l", "-z", "--full-tree", "HEAD", "--", ...APPS_YAML_CANDIDATES]);
  // "100644 blob <object id>     123\t<path>"
  const entries = new Map(
    Array.from(records(listing), (record) => {
      const [entry = "", path = ""] = record.split("\t");
      return [path, entry.split(/ +/)];
    }),
  );
  const candidate = APPS_YAML_CANDIDATES.find((name) => entries.has(name));
  if (candidate === undefined) return failure("missing", null, "No committed apps.yml found in this repository.");
  const path = appsYamlPath(dir, candidate);
  const [mode = "", , blob = "", size] = entries.get(candidate)!;
  if (!["100644", "100755"].includes(mode)) return failure("symlink", path, `${path} is not a regular committed file.`);
  if (Number(size) > MAX_APPS_YAML_BYTES) return tooLarge(path);
  return parseAppsYamlDocument(path, await git(repository, ["cat-file", "blob", blob]));
}

function tooLarge(path: string): AppsYamlFailure {
  return failure("too_large", path, `${path} is larger than 256 KiB.`);
}

function failure(reason: AppsYamlFailure["reason"], path: string | null, message: string): AppsYamlFailure {
  return { ok: false, reason, path, message };
}
