import { basename, dirname, join } from "node:path";
import type { FolderPreflight } from "#ipc/projects.ts";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { isDependencyOrBuildFolder, isEnvFile } from "#shared/workspace/global-gitignore.ts";
import { hiddenPath } from "#shared/workspace/reserved-paths.ts";
import { lookAt } from "../../base/paths.ts";
import { holdsRepository } from "../folders/layout.ts";
import { walk } from "../folders/walk.ts";
import { asText, readSmallFile } from "../git/file-content.ts";
import { git } from "../git/git.ts";
import type { FolderLayout, RepoEntry } from "../records.ts";
import { workspacePathOf } from "../repo-paths.ts";

const MOST_ENV_FILES = 100;
const MOST_OTHER_FILES = 200;
/** In bytes. */
export const LARGEST_ENV_SOURCE = 262_144;

/** Folders of logs, caches and build output, besides those that no repository takes in. */
const LEFT_FOLDER = /caches?$|^(?:vendor|bower_components|coverage|logs?|out|te?mp)$/i;
const LEFT_FILE = /cache$|\.(?:log|tsbuildinfo)$/i;

/** A file that Git does not track and a thread's copy gets all the same. */
export type EnvSource = FolderPreflight["envFiles"][number];
export type EnvSources = { files: EnvSource[]; truncated: boolean };

type Candidates = { files: Pick<EnvSource, "path" | "status">[]; isComplete: boolean };

/** Lists the local files of a project's folder: its env files, and the small texts that its repositories ignore. */
export async function listEnvSources({ root, rootRepo, subRepos }: FolderLayout): Promise<EnvSources> {
  const found = await Promise.all([rootRepo, ...subRepos].map(candidatesOf));
  const candidates = found.flatMap(({ files }) => files).sort((a, b) => (a.path < b.path ? -1 : 1));
  let truncated = found.some(({ isComplete }) => !isComplete);
  const files: EnvSource[] = [];
  const left = { env: MOST_ENV_FILES, other: MOST_OTHER_FILES };
  const slices = new TimeSlices();
  for (const candidate of candidates) {
    await slices.pause();
    const path = join(root, candidate.path);
    const kind = isEnvFile(basename(path)) ? "env" : "other";
    const stat = lookAt(path);
    if (!stat?.isFile() || stat.size > LARGEST_ENV_SOURCE) continue;
    if (left[kind] === 0) truncated = true;
    else if (kind === "env" || isTextFile(path)) {
      left[kind]--;
      files.push({ ...candidate, size: stat.size });
    }
  }
  return { files, truncated };
}

function isTextFile(path: string): boolean {
  try {
    const bytes = readSmallFile(path);
    return bytes !== null && asText(bytes) !== null;
  } catch {
    // Gone since it was listed, or closed to us: then it stays behind too.
    return false;
  }
}

async function candidatesOf(repo: RepoEntry): Promise<Candidates> {
  try {
    const { files, isComplete } =
      repo.kind === "git" ? await gitCandidates(repo.path) : await plainCandidates(repo.path);
    return { files: files.map((file) => ({ ...file, path: workspacePathOf(repo.dir, file.path) })), isComplete };
  } catch (error) {
    const reason = (error instanceof Error && error.message) || "Git could not list its local files.";
    throw new Error(`${repo.name}: ${reason}`, { cause: error });
  }
}

async function gitCandidates(root: string): Promise<Candidates> {
  const [untracked, ignored] = await Promise.all([
    git(root, ["ls-files", "-z", "--others", "--exclude-standard"]),
    git(root, ["ls-files", "-z", "--others", "--ignored", "--exclude-standard", "--directory"]),
  ]);
  const files: Candidates["files"] = [];
  for (const path of untracked.split("\0"))
    if (isEnvFile(basename(path)) && !isInLeftFolder(path)) files.push({ path, status: "untracked" });

  let isComplete = true;
  const addIgnored = (path: string) => {
    const name = basename(path);
    if (isEnvFile(name) || !LEFT_FILE.test(name)) files.push({ path, status: "ignored" });
  };
  let walked: string | null = null;
  for (const path of ignored.split("\0")) {
    if (path === "" || hiddenPath(path) || isInLeftFolder(path)) continue;
    // Git names a folder, and once more those in it that are ignored by themselves.
    if (walked && path.startsWith(walked)) continue;
    if (!path.endsWith("/")) {
      addIgnored(path);
      continue;
    }
    walked = path;
    const folder = path.slice(0, -1);
    if (holdsRepository(join(root, folder))) continue;
    const below = await walk(join(root, folder), (inside, isDirectory) =>
      isLeft(root, join(folder, inside), isDirectory),
    );
    isComplete &&= below.isComplete;
    for (const entry of below.entries) if (entry.kind === "file") addIgnored(join(folder, entry.path));
  }
  return { files, isComplete };
}

/** Without Git nothing tells local files from others but their names. */
async function plainCandidates(root: string): Promise<Candidates> {
  const { entries, isComplete } = await walk(root, (path, isDirectory) => isLeft(root, path, isDirectory));
  const files = entries.filter(({ path, kind }) => kind === "file" && isEnvFile(basename(path)));
  return { files: files.map(({ path }) => ({ path, status: "untracked" })), isComplete };
}

function isLeft(root: string, path: string, isDirectory: boolean): boolean {
  return hiddenPath(path) || (isDirectory && (isLeftFolder(basename(path)) || holdsRepository(join(root, path))));
}

function isInLeftFolder(path: string): boolean {
  return dirname(`${path}.`).split("/").some(isLeftFolder);
}

function isLeftFolder(name: string): boolean {
  return isDependencyOrBuildFolder(name) || LEFT_FOLDER.test(name);
}
