import type { Dirent } from "node:fs";
import { readdirSync, readFileSync, realpathSync, statSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { isMissing, lookAt } from "../../base/paths.ts";
import { GIT_FAILED } from "./run-git.ts";

/** Where a checkout keeps its Git data. */
export type GitData = {
  /** The checkout's top folder. */
  root: string;
  /** What is the checkout's own. */
  gitDir: string;
  /** What all checkouts of the repository share. */
  commonDir: string;
};

/** The folder has no Git data of its own: another folder's would bring in the files of that one. */
export class NoOwnGitData extends Error {
  constructor(message = "Choose the top folder of a Git checkout. This folder’s Git data belongs elsewhere.") {
    super(message);
  }
}

/** Finds the checkout that a folder belongs to, as git does; null when there is none. */
export function findGitData(folder: string): GitData | null {
  for (let root = folder; basename(root) !== ".git"; root = dirname(root)) {
    const found = gitDataAt(root);
    if (found) return found;
    if (root === dirname(root)) break;
  }
  return null;
}

function gitDataAt(root: string): GitData | null {
  const path = join(root, ".git");
  const found = lookAt(path);
  if (found?.isDirectory()) {
    if (!isGitDir(path)) return null;
    // Only a linked checkout has one.
    if (lookAt(join(path, "commondir"))) throw new NoOwnGitData();
    return { root, gitDir: path, commonDir: path };
  }
  if (found?.isSymbolicLink()) return linkedGitData(root, path);
  if (!found?.isFile()) return null;
  const [, target = ""] = /^gitdir: (.+?)[\r\n]*$/s.exec(readFileSync(path, "utf8")) ?? [];
  return linkedGitData(root, resolve(root, target));
}

function isGitDir(path: string): boolean {
  return ["HEAD", "objects", "refs"].every((name) => lookAt(join(path, name)));
}

/**
 * Git data that lies elsewhere counts only when it names this folder as its checkout: anybody can write a pointer to it.
 * What is no linked checkout says so in its settings, which its reader checks.
 */
function linkedGitData(root: string, target: string): GitData {
  let gitDir: string;
  try {
    gitDir = realpathSync(target);
  } catch (error) {
    if (isMissing(error)) throw new NoOwnGitData(GIT_FAILED);
    throw error;
  }
  const shared = pathIn(gitDir, "commondir");
  if (!shared) {
    if (!isGitDir(gitDir)) throw new NoOwnGitData(GIT_FAILED);
    return { root, gitDir, commonDir: gitDir };
  }
  const commonDir = realpathSync(shared);
  const checkout = pathIn(gitDir, "gitdir");
  if (dirname(gitDir) !== join(commonDir, "worktrees") || !checkout || !isSameFolder(dirname(checkout), root))
    throw new NoOwnGitData();
  return { root, gitDir, commonDir };
}

/** The path that a file of the Git data holds; null without the file. */
function pathIn(gitDir: string, name: string): string | null {
  const file = join(gitDir, name);
  return lookAt(file)?.isFile() ? resolve(gitDir, readFileSync(file, "utf8").trimEnd()) : null;
}

/** Also when the paths spell its name in two ways, which a Mac's disk takes for one. */
export function isSameFolder(one: string, other: string): boolean {
  const [first, second] = [one, other].map((path) => statSync(path, { bigint: true, throwIfNoEntry: false }));
  return first !== undefined && first.ino === second?.ino && first.dev === second.dev;
}

/**
 * Fails when a part of the Git data is a link, which could lead to another repository, or no ordinary file, over which
 * git would wait for ever.
 */
export function assertOrdinary({ gitDir, commonDir }: GitData): void {
  const own = ["HEAD", "index", "ORIG_HEAD", "logs/HEAD"].map((name) => join(gitDir, name));
  const shared = ["packed-refs", "shallow"].map((name) => join(commonDir, name));
  // People share theirs between repositories.
  const rules = ["exclude", "attributes"].map((name) => join(commonDir, "info", name));
  const folders = ["objects", "refs"].map((name) => join(commonDir, name));
  const entries = [
    ...["refs", "logs"].flatMap((name) => entriesOf(join(commonDir, name), true)),
    ...["", "info", "pack"].flatMap((name) => entriesOf(join(commonDir, "objects", name), false)),
  ];
  const isOrdinary =
    [...own, ...shared].every((path) => lookAt(path)?.isFile() ?? true) &&
    rules.every((path) => statSync(path, { throwIfNoEntry: false })?.isFile() ?? true) &&
    folders.every((path) => lookAt(path)?.isDirectory()) &&
    !lookAt(join(commonDir, "logs"))?.isSymbolicLink() &&
    entries.every((entry) => entry.isFile() || entry.isDirectory());
  if (!isOrdinary) throw new NoOwnGitData();
}

function entriesOf(folder: string, recursive: boolean): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true, recursive });
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
}
