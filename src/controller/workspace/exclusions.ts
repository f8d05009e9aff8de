import { isEnvFile, isGeneratedFolder } from "#shared/workspace/global-gitignore.ts";
import { isArtifactsPath, isGitData, reservedPath } from "#shared/workspace/reserved-paths.ts";
import { relativePath } from "../base/paths.ts";
import type { Skipped } from "./records.ts";
import { isAtOrBelow } from "./repo-paths.ts";

export type RuleExclusion = "artifacts" | "tarn-scaffolding" | "dependencies-or-git" | "ignored" | "nested-repository";

/** What the rules need to know of a repository's starting point. */
export type StartingFiles = { files: FilesByPath; excludedRoots: readonly string[] };

/** Only the paths count here. */
type FilesByPath = Readonly<Record<string, unknown>>;

/** Why a file is left out of copies, and of a thread's work; null when it is not. What the copy started with may stay. */
export function ruleExclusion(path: string, checkpoint: StartingFiles): RuleExclusion | null {
  return fixedExclusion(path, checkpoint) ?? (inCheckpoint(checkpoint, path) ? null : usualExclusion(path));
}

/** Why a file never counts as a thread's work, whatever the project's own rules say. */
export function fixedExclusion(path: string, { excludedRoots }: Pick<StartingFiles, "excludedRoots">) {
  if (isArtifactsPath(path)) return "artifacts";
  if (reservedPath(path)) return "tarn-scaffolding";
  if (isGitData(path)) return "dependencies-or-git";
  return excludedRoots.some((root) => isAtOrBelow(path, root)) ? "nested-repository" : null;
}

/** Why a new file is left out while the project's own ignore rules don't take it in. */
export function usualExclusion(path: string): "dependencies-or-git" | "ignored" | null {
  const folders = path.split("/");
  const name = folders.pop()!;
  if (folders.some(isGeneratedFolder)) return "dependencies-or-git";
  return isEnvFile(name) ? "ignored" : null;
}

/** The reason why no copy can hold a file of this path; null when it can. */
export function unsupportedPath(path: string): Skipped | null {
  try {
    relativePath(path);
    return null;
  } catch (error) {
    return { path, reason: (error as Error).message };
  }
}

/** Whether the copy started with the file, or should have: Git may track a file that was not there. */
export function inCheckpoint({ files }: { files: FilesByPath }, path: string): boolean {
  return Object.hasOwn(files, path);
}
