import type { Stats } from "node:fs";
import { realpath } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import type { FolderPreflight } from "#ipc/projects.ts";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { isDependencyOrBuildFolder, isEnvFile } from "#shared/workspace/global-gitignore.ts";
import { hiddenPath } from "#shared/workspace/reserved-paths.ts";
import { contains, isMissing, lookAt } from "../../base/paths.ts";
import { holdsRepository } from "../folders/layout.ts";
import type { EntryKind } from "../folders/walk.ts";
import { walk } from "../folders/walk.ts";
import { asText, readSmallFile } from "../git/file-content.ts";
import { git } from "../git/git.ts";
import type { FolderLayout, RepoEntry, Skipped } from "../records.ts";
import { workspacePathOf } from "../repo-paths.ts";

const MOST_ENV_FILES = 100;
const MOST_OTHER_FILES = 200;
/** In bytes. */
export const LARGEST_ENV_SOURCE = 262_144;

const LEADS_OUT = "It is a link that leads to no file of this folder.";

/** Folders of logs, caches and build output, besides those that no repository takes in. */
const LEFT_FOLDER = /caches?$|^(?:vendor|bower_components|coverage|logs?|out|te?mp)$/i;
const LEFT_FILE = /cache$|\.(?:log|tsbuildinfo)$/i;

/** A file that Git does not track and a thread's copy gets all the same. */
export type EnvSource = FolderPreflight["envFiles"][number];
/** `problems` tells of the env files that can't be copied. */
export type EnvSources = { files: EnvSource[]; truncated: boolean; problems: Skipped[] };

type Candidates = { files: Pick<EnvSource, "path" | "status">[]; isComplete: boolean };

/** Lists the local files of a project's folder: its env files, and the small texts that its repositories ignore. */
export async function listEnvSources({ root, rootRepo, subRepos }: FolderLayout): Promise<EnvSources> {
  const found = await Promise.all([rootRepo, ...subRepos].map(candidatesOf));
  const candidates = inTurn(found.flatMap(({ files }) => files));
  let truncated = found.some(({ isComplete }) => !isComplete);
  const files: EnvSource[] = [];
  const problems: Skipped[] = [];
  const left = { env: MOST_ENV_FILES, other: MOST_OTHER_FILES };
  const slices = new TimeSlices();
  for (const candidate of candidates) {
    await slices.pause();
    const path = join(root, candidate.path);
    const kind = isEnvFile(basename(path)) ? "env" : "other";
    const stat = await lookThroughLink(root, candidate.path);
    if (kind === "env" && !stat && lookAt(path)) problems.push({ path: candidate.path, reason: LEADS_OUT });
    if (!stat?.isFile() || stat.size > LARGEST_ENV_SOURCE) continue;
    if (left[kind] === 0) truncated = true;
    else if (kind === "env" || isTextFile(path)) {
      left[kind]--;
      files.push({ ...candidate, size: stat.size });
    }
  }
  return { files: files.sort(byPath), truncated, problems };
}

const byPath = (one: { path: string }, other: { path: string }) => (one.path < other.path ? -1 : 1);

/** Puts the files of all folders side by side, the upper folders first: one with thousands must not take all places. */
function inTurn<File extends { path: string }>(files: File[]): File[] {
  const counts = new Map<string, number>();
  const ranked = files.sort(byPath).map((file) => {
    const folder = dirname(file.path);
    const rank = counts.get(folder) ?? 0;
    counts.set(folder, rank + 1);
    return { file, rank, depth: file.path.split("/").length };
  });
  return ranked.sort((one, other) => one.rank - other.rank || one.depth - other.depth).map(({ file }) => file);
}

/** The status of a file of the project, or of the one that a link leads to; null for nothing, and for what lies outside. */
async function lookThroughLink(root: string, path: string): Promise<Stats | null> {
  const stat = lookAt(join(root, path));
  if (!stat?.isSymbolicLink()) return stat;
  const target = await linkedFile(root, path);
  return target === null ? null : lookAt(join(root, target));
}

/** The path of the project's file to which a link leads; null for any other. */
export async function linkedFile(root: string, path: string): Promise<string | null> {
  try {
    const target = await realpath(join(root, path));
    return contains(root, target) ? relative(root, target) : null;
  } catch (error) {
    if (isMissing(error) || (error as NodeJS.ErrnoException).code === "ELOOP") return null;
    throw error;
  }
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
    for (const entry of below.entries) if (isFileOrLink(entry.kind)) addIgnored(join(folder, entry.path));
  }
  return { files, isComplete };
}

/** Without Git nothing tells local files from others but their names. */
async function plainCandidates(root: string): Promise<Candidates> {
  const { entries, isComplete } = await walk(root, (path, isDirectory) => isLeft(root, path, isDirectory));
  const files = entries.filter(({ path, kind }) => isFileOrLink(kind) && isEnvFile(basename(path)));
  return { files: files.map(({ path }) => ({ path, status: "untracked" })), isComplete };
}

const isFileOrLink = (kind: EntryKind) => kind === "file" || kind === "symlink";

function isLeft(root: string, path: string, isDirectory: boolean): boolean {
  return hiddenPath(path) || (isDirectory && (isLeftFolder(basename(path)) || holdsRepository(join(root, path))));
}

function isInLeftFolder(path: string): boolean {
  return dirname(`${path}.`).split("/").some(isLeftFolder);
}

function isLeftFolder(name: string): boolean {
  return isDependencyOrBuildFolder(name) || LEFT_FOLDER.test(name);
}
