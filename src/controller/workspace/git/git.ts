import { lstat, realpath } from "node:fs/promises";
import { join, resolve } from "node:path";
import { foldedName } from "../../base/folded-name.ts";
import { lstatIfPresent } from "../../base/paths.ts";
import type { GitData } from "./git-data.ts";
import { NoOwnGitData } from "./git-data.ts";
import { gitDataOf, inspectionEnvironment, NO_PROGRAMS, namesFilters } from "./guarded-repository.ts";
import type { GitReading } from "./run-git.ts";
import { readWithGit } from "./run-git.ts";
import type { ThrowawayRepository } from "./throwaway-repository.ts";
import { unfilteredIndex } from "./unfiltered-index.ts";

export type GitOptions = Pick<GitReading, "env" | "input" | "codes" | "timeoutMs" | "signal">;

/** An agent can make git wait for ever, with a pipe in the place of a file. */
const TIMEOUT_MS = 30_000;
/** Long enough to read the files of the largest folders. */
const COMPARING_TIMEOUT_MS = 300_000;

/** The commands that compare files with what Git has, and what keeps them from starting a git in each submodule. */
const COMPARING_OPTIONS = new Map([
  ["status", ["--ignore-submodules=dirty"]],
  ["diff", ["--ignore-submodules=dirty", "--no-ext-diff", "--no-textconv"]],
]);

/** The exit code of git where there is none. */
const NO_REPOSITORY = 128;

/**
 * Gives the output of a git command that inspects the checkout to which the folder belongs. It starts no program, writes
 * nothing and never asks for a password. `env` can name a repository of ours in place of the folder's.
 */
export async function git(root: string, argv: readonly string[], options: GitOptions = {}): Promise<string> {
  const { env = {}, codes } = options;
  let own: Record<string, string>;
  try {
    own = env["GIT_DIR"] ? NO_PROGRAMS : await inspectionEnvironment(root);
  } catch (error) {
    if (error instanceof NoOwnGitData && codes?.includes(NO_REPOSITORY)) return "";
    throw error;
  }
  const call = { timeoutMs: TIMEOUT_MS, ...options, argv, cwd: root, env: { ...own, ...env } };
  const [command = "", ...rest] = argv;
  const comparingOptions = COMPARING_OPTIONS.get(command);
  if (!comparingOptions) return readWithGit(call);

  await using index = env["GIT_DIR"] ? null : await indexToCompare(root);
  if (index) call.env["GIT_INDEX_FILE"] = join(index.path, "index");
  return await readWithGit({
    ...call,
    argv: [command, ...comparingOptions, ...rest],
    timeoutMs: options.timeoutMs ?? COMPARING_TIMEOUT_MS,
  });
}

/**
 * The index with which a git that starts no filter of the folder's sees what changed there, at "index" in the answer's folder.
 * Null where the checkout's own does.
 */
export async function indexToCompare(root: string): Promise<ThrowawayRepository | null> {
  const data = await gitDataOf(root);
  return unfilteredIndex(data, { hasFilters: await namesFilters(root) }, (...reading) => git(data.root, ...reading));
}

/** Where a checkout keeps its Git data. The folder must be the checkout's top. */
export async function repositoryLayout(folder: string): Promise<GitData> {
  const data = await gitDataOf(folder);
  if (data.root !== folder) throw new NoOwnGitData();
  return data;
}

/** What a folder is as the source of a project. */
export type SourceRoot = { root: string; source: "git" | "folder" };

/** Looks at a folder that is to be read as a project's source, and refuses one that can't be. */
export async function sourceRoot(path: string): Promise<SourceRoot> {
  if (/^(\\\\|\/\/)/.test(path))
    throw new Error("UNC and WSL network paths are not supported yet. Choose a local drive folder.");
  const root = await realpath(path);
  // A Mac's disk finds it by any letter case, and gives the name as it is written there.
  if (foldedName(root) !== foldedName(resolve(path)) || !(await lstat(root)).isDirectory())
    throw new Error("Choose an ordinary folder without symbolic-link parents.");
  if (await lstatIfPresent(join(root, ".git"))) {
    await repositoryLayout(root);
    return { root, source: "git" };
  }
  // Told by its files, so that a plain folder opens on a machine without git.
  const bareFiles = await Promise.all(["HEAD", "objects", "refs"].map((name) => lstatIfPresent(join(root, name))));
  if (bareFiles.every((file) => file !== null))
    throw new Error("Bare repositories have no checkout files. Choose a working checkout.");
  return { root, source: "folder" };
}

/** The host that the checkout's `origin` names, in lower case; null without one, or when it is a local folder. */
export async function originHost(root: string): Promise<string | null> {
  const url = (await git(root, ["config", "--get", "remote.origin.url"], { codes: [1] })).trim();
  const host = url.includes("://")
    ? !/^file:/i.test(url) && URL.parse(url)?.hostname
    : // "user@host:path", unless a slash comes first; "name::address" belongs to a remote helper.
      /^(?:[^/@]*@)?(\[[^/\]]+\]|[^/:]+):(?!:)/.exec(url)?.[1];
  return host ? host.toLowerCase() : null;
}

/** Whether the checkout lies on a disk that finds names whatever their letter case. */
export async function ignoresCase(root: string): Promise<boolean> {
  return (await git(root, ["config", "--type=bool", "--get", "core.ignorecase"], { codes: [1] })).trim() === "true";
}
