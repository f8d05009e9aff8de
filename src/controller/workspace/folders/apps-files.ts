/*
 * Finds the apps file of a folder or repository under a fixed list of names and gives back the
 * parsed document or a failure with its reason. Files on disk are tried name by name, while those
 * of a commit are looked up in one Git listing. Either way the first name that exists decides,
 * even when its file can't be used, so a broken file is reported and not passed over for a later
 * one. For a repository the commit wins, and the copy on disk only adds a note about what doesn't
 * count.
 */
import { dirname, join } from "node:path";
import { sameYamlDocument } from "#sandbox/definition/same-document.ts";
import type { AppsYamlFailure, AppsYamlRead } from "#sandbox/definition/workspace-apps-yaml.ts";
import {
  APPS_YAML_CANDIDATES,
  appsYamlPath,
  MAX_APPS_YAML_BYTES,
  parseAppsYamlDocument,
} from "#sandbox/definition/workspace-apps-yaml.ts";
import { lstatIfPresent, readBounded, safePath } from "../../base/paths.ts";
import { openInside } from "../git/file-content.ts";
import { git, sourceRoot } from "../git/git.ts";
import { records } from "../git/git-files.ts";

/** Reads the apps file that lies in a repository's folder below the root, or in the root itself. It never fails. */
export async function readRepoAppsYaml(root: string | null, dir: string | null): Promise<AppsYamlRead> {
  if (root === null) return failure("missing", null, "No project apps.yml available.");
  for (const candidate of APPS_YAML_CANDIDATES) {
    // A failure is an object too and ends the loop like a success; only null moves on to the next
    // name.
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
    // The reason hangs on the wording of the error alone: without "symbolic link" in its message,
    // a link would be reported as unreadable.
    return failure(/symbolic link/i.test(message) ? "symlink" : "unreadable", path, `${path}: ${message}`);
  }

  const found = await lstatIfPresent(full);
  if (!found) return null;
  if (!found.isFile()) return failure("unreadable", path, `${path} is not a regular file.`);
  let opened: Awaited<ReturnType<typeof openInside>>;
  try {
    // Goes by root and path again, not by the full path checked above, since the entry may change
    // between the check and the opening.
    opened = await openInside(root, path);
  } catch (error) {
    return failure("unreadable", path, `${path} could not be opened: ${(error as Error).message}`);
  }
  if (!opened) return failure("unreadable", path, `${path} was replaced while it was opened.`);
  await using file = opened.file;
  try {
    // No bytes means more than the limit; exactly 262,144 still pass. Bytes that aren't UTF-8
    // become U+FFFD in toString and raise no error.
    const bytes = await readBounded(file, MAX_APPS_YAML_BYTES);
    return bytes ? parseAppsYamlDocument(path, bytes.toString()) : tooLarge(path);
  } catch (error) {
    return failure("unreadable", path, `${path} could not be read: ${(error as Error).message}`);
  }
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
    // The await matters: without it, a rejected read would leave this function past the catch
    // below.
    return await (source === "git" ? readCommitted(folder, dir) : readRepoAppsYaml(root, dir));
  } catch (error) {
    return failure("unreadable", null, (error as Error).message);
  }
}

/** Reads the apps file that a commit of a repository in the project's folder has. It never fails. */
export async function readCommitAppsYaml(
  root: string | null,
  dir: string | null,
  commit: string,
): Promise<AppsYamlRead> {
  try {
    if (root === null) throw new Error("The project folder is unavailable.");
    const found = await findCommitted(dir === null ? root : await safePath(root, dir), dir, commit);
    return found ?? failure("missing", null, "That commit has no apps.yml.");
  } catch (error) {
    return failure("unreadable", null, (error as Error).message);
  }
}

/**
 * Lets the commit decide and reads the copy on disk just to tell the person what is left out.
 */
async function readCommitted(repository: string, dir: string | null): Promise<AppsYamlRead> {
  const committed = await findCommitted(repository, dir, "HEAD");
  // The folder is the repository already, so dir is null and own.path counts from there. The
  // messages put dir back: "tarn.apps.yml" in "api" becomes "api/tarn.apps.yml".
  const own = await readRepoAppsYaml(repository, null);
  if (!committed) {
    const missing = failure("missing", null, "No committed apps.yml found in this repository.");
    // A broken or linked file still has a path, so it too is reported as uncommitted; no path
    // means that no candidate lies there.
    if (own.path === null) return missing;
    const message = `${appsYamlPath(dir, own.path)} is not committed yet, so it does not count. Commit it to use it.`;
    return { ...missing, message, ignored: message };
  }
  // Without both texts there is nothing to compare, as when the copy on disk was deleted or the
  // committed one is too large, so no note is added.
  if (committed.source === undefined || own.source === undefined) return committed;
  if (sameYamlDocument(own.source, committed.source)) return committed;
  const ignored = `${appsYamlPath(dir, own.path!)} has changes that are not committed yet, so they do not count. Commit them to use them.`;
  return { ...committed, ignored };
}

/** Null when the commit has no such file. */
async function findCommitted(repository: string, dir: string | null, commit: string): Promise<AppsYamlRead | null> {
  // With -z the paths come unquoted, and with -l the size is known before any content is loaded.
  const listing = await git(repository, ["ls-tree", "-l", "-z", "--full-tree", commit, "--", ...APPS_YAML_CANDIDATES]);
  // "100644 blob <object id>     123\t<path>"
  const entries = new Map(
    Array.from(records(listing), (record) => {
      const [entry = "", path = ""] = record.split("\t");
      // Git pads the size with spaces, so a run of them counts as one gap and the size is always
      // the fourth part.
      return [path, entry.split(/ +/)];
    }),
  );
  const candidate = APPS_YAML_CANDIDATES.find((name) => entries.has(name));
  if (candidate === undefined) return null;
  const path = appsYamlPath(dir, candidate);
  const [mode = "", , blob = "", size] = entries.get(candidate)!;
  // Links (120000), folders (040000) and submodules (160000) all end here with the reason
  // "symlink".
  if (!["100644", "100755"].includes(mode)) return failure("symlink", path, `${path} is not a regular committed file.`);
  if (Number(size) > MAX_APPS_YAML_BYTES) return tooLarge(path);
  // Read by object id, so the content is that of the very entry whose mode and size were checked.
  return parseAppsYamlDocument(path, await git(repository, ["cat-file", "blob", blob]));
}

function tooLarge(path: string): AppsYamlFailure {
  // The size is spelled out, so it has to change together with MAX_APPS_YAML_BYTES.
  return failure("too_large", path, `${path} is larger than 256 KiB.`);
}

function failure(reason: AppsYamlFailure["reason"], path: string | null, message: string): AppsYamlFailure {
  return { ok: false, reason, path, message };
}
