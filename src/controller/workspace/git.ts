import { execFile } from "node:child_process";
import { lstat, realpath } from "node:fs/promises";
import { devNull } from "node:os";
import { join, resolve } from "node:path";
import { lstatIfPresent } from "./paths.ts";

export type GitOptions = {
  env?: Record<string, string>;
  /** What git reads from its standard input. */
  input?: string | Uint8Array;
  /** Exit codes besides 0 that are answers, not failures. */
  codes?: readonly number[];
  timeoutMs?: number;
};

/** Long enough for the largest folders. An agent can make git wait for ever, with a pipe in the place of a file. */
const TIMEOUT_MS = 300_000;

const NO_GIT = "Install Git before opening a repository.";
const TOO_SLOW = "Git took too long to read this folder and was stopped.";
const FAILED = "Git could not inspect this repository. It must have an initial commit and no unresolved merge.";

const SETTINGS = ["--no-pager", "-c", "core.fsmonitor=false", "-c", `core.hooksPath=${devNull}`];
const ENVIRONMENT = {
  GIT_OPTIONAL_LOCKS: "0",
  GIT_TERMINAL_PROMPT: "0",
  // A partial clone would fetch what it lacks, with the programs that the repository names for that.
  GIT_ALLOW_PROTOCOL: "",
};

/**
 * The commands that read files of the working tree, with what keeps them from starting programs meanwhile. A
 * repository's own settings name such programs, and an agent that works in the folder can write those settings.
 */
const FILE_READING_OPTIONS = new Map([
  // A changed submodule would be asked by a git of its own, with the submodule's settings.
  ["status", ["--ignore-submodules=dirty"]],
  ["diff", ["--ignore-submodules=dirty", "--no-ext-diff", "--no-textconv"]],
  ["hash-object", []],
]);

/**
 * Gives the output of a git command that inspects the repository, which `argv` starts with. It starts no program that
 * the repository names, writes nothing and never asks for a password.
 */
export async function git(root: string, argv: readonly string[], options: GitOptions = {}): Promise<string> {
  const [command = "", ...rest] = argv;
  const readingOptions = FILE_READING_OPTIONS.get(command);
  if (!readingOptions) return run(root, argv, options);
  const env = { ...(await withoutOwnFilters(root, options.env)), ...options.env };
  return run(root, [command, ...readingOptions, ...rest], { ...options, env });
}

/** The environment that switches off the filters of the repository's own settings. Those of the person's stay on. */
async function withoutOwnFilters(root: string, env: GitOptions["env"] = {}): Promise<Record<string, string>> {
  const listed = await run(root, ["config", "--show-scope", "--name-only", "-z", "--get-regexp", "^filter\\."], {
    env,
    codes: [1],
  });
  const filters = new Set<string>();
  for (const [, scope, key] of listed.matchAll(/([^\0]*)\0([^\0]*)\0/g))
    if (scope === "local" || scope === "worktree") filters.add(key!.slice(0, key!.lastIndexOf(".")));

  const settings = [...filters].flatMap((filter) => [
    // An empty process also takes the place of the other programs.
    [`${filter}.process`, ""],
    [`${filter}.required`, "false"],
  ]);
  // Not as arguments, where a filter's name could end early with a "=".
  return Object.fromEntries([
    ["GIT_CONFIG_COUNT", String(settings.length)],
    ...settings.flatMap(([key, value], index) => [
      [`GIT_CONFIG_KEY_${index}`, key],
      [`GIT_CONFIG_VALUE_${index}`, value],
    ]),
  ]);
}

function run(
  root: string,
  argv: readonly string[],
  { env, input, codes = [], timeoutMs = TIMEOUT_MS }: GitOptions,
): Promise<string> {
  const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith("GIT_"));
  return new Promise((succeed, fail) => {
    const child = execFile(
      "git",
      ["-C", root, ...SETTINGS, ...argv],
      {
        env: { ...Object.fromEntries(inherited), ...ENVIRONMENT, ...env },
        timeout: timeoutMs,
        // A large repository lists tens of megabytes.
        maxBuffer: Number.POSITIVE_INFINITY,
      },
      (error, stdout, stderr) => {
        if (!error || codes.includes(error.code as number)) succeed(stdout);
        else fail(new Error(error.killed ? TOO_SLOW : isGitMissing(error, stderr) ? NO_GIT : FAILED, { cause: error }));
      },
    );
    // Git may end without reading all of its input; its exit code tells whether that is a failure.
    child.stdin!.on("error", () => {});
    child.stdin!.end(input);
  });
}

/** A Mac without developer tools has a git that only says so. */
function isGitMissing(error: { code?: unknown }, stderr: string): boolean {
  return error.code === "ENOENT" || /^xc(ode-select|run): /.test(stderr);
}

export type RepositoryLayout = {
  root: string;
  /** The checkout's own Git data. */
  gitDir: string;
  /** The Git data that all checkouts of the repository share. */
  commonDir: string;
};

/** Where a checkout keeps its Git data. The folder must be the checkout's top. */
export async function repositoryLayout(folder: string): Promise<RepositoryLayout> {
  const paths = await git(folder, [
    "rev-parse",
    "--path-format=absolute",
    "--show-toplevel",
    "--git-dir",
    "--git-common-dir",
  ]);
  const [root, gitDir, commonDir] = paths.split("\n");
  // A Mac's disk and its git may spell one accented name in two ways.
  if (root?.normalize() !== folder.normalize())
    throw new Error("Choose the top folder of a Git checkout. This folder’s Git data belongs elsewhere.");
  return { root: folder, gitDir: gitDir!, commonDir: commonDir! };
}

/** What a folder is as the source of a project. */
export type SourceRoot = { root: string; source: "git" | "folder" };

/** Looks at a folder that is to be read as a project's source, and refuses one that can't be. */
export async function sourceRoot(path: string): Promise<SourceRoot> {
  if (/^(\\\\|\/\/)/.test(path))
    throw new Error("UNC and WSL network paths are not supported yet. Choose a local drive folder.");
  const root = await realpath(path);
  if (root !== resolve(path) || !(await lstat(root)).isDirectory())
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
