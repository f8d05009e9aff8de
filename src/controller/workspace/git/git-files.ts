import { hash } from "node:crypto";
import { unsupportedPath } from "../exclusions.ts";
import type { Skipped } from "../records.ts";
import { git } from "./git.ts";

const SUBMODULE = 0o160000;
const FILE_MODES = [0o100644, 0o100755, 0o120000];

/** A file as Git stores it, without its path. */
export type GitFile = {
  mode: number;
  /** The id of the object that holds its content. */
  blob: string;
};

/** The files of a commit or an index, by path in their repository. */
export type GitFiles = {
  files: ReadonlyMap<string, GitFile>;
  /** The paths at which other repositories are referred to. */
  submodules: string[];
  /** The files whose paths no copy can have. */
  unsupported: Skipped[];
};

export type GitIndex = GitFiles & {
  /** The SHA-256 of the list: Git rewrites the index itself at a mere look. */
  hash: string;
  /** The files that Git was told not to look at, so that it takes them for unchanged. */
  unwatched: string[];
  /** A file that an unfinished merge left in several versions. */
  conflicted: string | null;
};

/** Reads what a checkout's index holds. */
export async function readIndex(root: string): Promise<GitIndex> {
  const list = new GitFileList();
  const unwatched: string[] = [];
  let conflicted: string | null = null;
  let listing = "";
  // "H 100644 <object id> 0\t<path>"
  for (const record of records(await git(root, ["ls-files", "-s", "-v", "-z"]))) {
    listing += `${record.slice(2)}\0`;
    const tab = record.indexOf("\t");
    const path = record.slice(tab + 1);
    if (record[tab - 1] !== "0") conflicted ??= path;
    else if (list.add(path, record.slice(2, 8), record.slice(9, tab - 2)) && record[0] !== "H") unwatched.push(path);
  }
  return { ...list, hash: hash("sha256", listing), unwatched, conflicted };
}

/** Reads what a commit holds. */
export async function readCommit(root: string, commit: string): Promise<GitFiles> {
  const list = new GitFileList();
  // "100644 blob <object id>\t<path>"
  for (const record of records(await git(root, ["ls-tree", "-r", "-z", "--full-tree", commit]))) {
    const tab = record.indexOf("\t");
    list.add(record.slice(tab + 1), record.slice(0, 6), record.slice(record.lastIndexOf(" ", tab) + 1, tab));
  }
  return { ...list };
}

class GitFileList implements GitFiles {
  readonly files = new Map<string, GitFile>();
  readonly submodules: string[] = [];
  readonly unsupported: Skipped[] = [];

  /** False when the entry is not among the files. */
  add(path: string, octalMode: string, blob: string): boolean {
    const mode = Number.parseInt(octalMode, 8);
    if (mode === SUBMODULE) {
      this.submodules.push(path);
      return false;
    }
    const unsupported = unsupportedPath(path);
    if (unsupported) {
      this.unsupported.push(unsupported);
      return false;
    }
    if (!FILE_MODES.includes(mode)) throw new Error(`Unsupported Git entry: ${path}`);
    this.files.set(path, { mode, blob });
    return true;
  }
}

/** Whether the file says how Git turns objects into files of a folder, and where it gets large ones from. */
export function steersCheckout(path: string): boolean {
  return path === ".lfsconfig" || /(?:^|\/)\.gitattributes$/.test(path);
}

/** The records of output that ends each with a NUL. */
export function* records(output: string): Generator<string> {
  let start = 0;
  for (let end = output.indexOf("\0"); end !== -1; end = output.indexOf("\0", start)) {
    yield output.slice(start, end);
    start = end + 1;
  }
}

/** The input of a command that reads a path from each line. Unquoted, a name in quotation marks would be another one. */
export function pathLines(paths: readonly string[]): string {
  return paths.map((path) => `"${path.replace(/["\\]/g, "\\$&")}"\n`).join("");
}

/** The input of `check-ignore`, which answers with the same paths. Without the dot a colon at their start has a meaning. */
export function dottedPaths(paths: readonly string[]): string {
  return paths.map((path) => `./${path}`).join("\0");
}
