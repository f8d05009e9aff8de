import { mkdir, mkdtempDisposable, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { gitScratch } from "./git-scratch.ts";

/** A Git directory of our own, for looking at files whose own one must not be used. It has no settings and no history. */
export type ThrowawayRepository = AsyncDisposable & {
  /** The folder; other files that git is to read or write may lie in it. */
  path: string;
  /** What makes git take it for the repository of a folder. */
  environmentFor(workTree: string): Record<string, string>;
};

export async function throwawayRepository(): Promise<ThrowawayRepository> {
  const { path, remove } = await mkdtempDisposable(join(gitScratch(), "repository-"));
  try {
    for (const folder of ["objects", "refs"]) await mkdir(join(path, folder));
    await writeFile(join(path, "HEAD"), "ref: refs/heads/main\n");
  } catch (error) {
    await remove();
    throw error;
  }
  return {
    path,
    environmentFor: (workTree) => ({ GIT_DIR: path, GIT_WORK_TREE: workTree }),
    [Symbol.asyncDispose]: remove,
  };
}
