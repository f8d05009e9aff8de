import { lstatSync, mkdirSync, statSync } from "node:fs";
import { dirname } from "node:path";
import { isRelativePath } from "#shared/workspace/relative-path.ts";

/**
 * Does the work with the folder below the root as the current one, where names alone lead to its entries. A program in
 * the thread's container may put a link in a folder's place at any moment: by its path, the work could end up anywhere
 * on this machine. It must not wait for anything, since a process has one current folder.
 */
export function inPinnedFolder<Result>(
  root: string,
  folder: string,
  work: () => Result,
  { create = false } = {},
): Result {
  if (folder !== "." && !isRelativePath(folder)) throw new Error(`Unsupported file path: ${folder}`);
  const before = currentFolder() ?? dirname(root);
  try {
    process.chdir(root);
    for (const name of folder === "." ? [] : folder.split("/")) {
      if (create && !lstatSync(name, { throwIfNoEntry: false })) mkdirSync(name);
      enter(name, folder);
    }
    return work();
  } finally {
    process.chdir(before);
  }
}

function enter(name: string, folder: string): void {
  const outer = statSync(".", { bigint: true });
  const isLink = lstatSync(name).isSymbolicLink();
  process.chdir(name);
  const above = statSync("..", { bigint: true });
  // One that came in between shows as well: another folder is above where it leads.
  if (isLink || above.ino !== outer.ino || above.dev !== outer.dev)
    throw new Error(`Symbolic links are not supported: ${folder}`);
}

/** Null when somebody removed it. */
function currentFolder(): string | null {
  try {
    return process.cwd();
  } catch {
    return null;
  }
}
