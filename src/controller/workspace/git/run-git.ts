import { saysNoGit, ToolMissing } from "../../base/tool-process.ts";
import type { GitCall } from "./git-runner.ts";
import { createGitRunner } from "./git-runner.ts";

export type GitReading = Omit<GitCall, "unasked" | "whole"> & {
  /** Exit codes besides 0 that are answers, not failures. */
  codes?: readonly number[];
};

const NO_GIT = "Install Git before opening a repository.";
const TOO_SLOW = "Git took too long to read this folder and was stopped.";
export const GIT_FAILED =
  "Git could not inspect this repository. It must have an initial commit and no unresolved merge.";

const runGit = createGitRunner();

/** Gives the whole output of a git that only reads. Where it fails, a sentence tells the person why. */
export async function readWithGit({ codes = [], ...call }: GitReading): Promise<string> {
  const { signal } = call;
  try {
    const { exitCode, stdout, stderr } = await runGit({ ...call, whole: true, unasked: true });
    if (exitCode === 0 || (exitCode !== null && codes.includes(exitCode))) return stdout;
    throw new Error(exitCode === null ? TOO_SLOW : saysNoGit(stderr) ? NO_GIT : GIT_FAILED, { cause: stderr });
  } catch (error) {
    if (error instanceof ToolMissing) throw new Error(NO_GIT, { cause: error });
    // The folder is gone.
    if (!signal?.aborted && (error as NodeJS.ErrnoException).code) throw new Error(GIT_FAILED, { cause: error });
    throw error;
  }
}
