import { excludedFromImage } from "#shared/sandbox/excluded-from-image.ts";
import { isGitData } from "#shared/workspace/reserved-paths.ts";

/** Whether the path is one of Git's settings or hooks, which a setup may well make. */
export function setupGitSetting(path: string): boolean {
  return /(?:^|\/)\.git\/(?:config$|hooks\/.)/i.test(path) && !isInDependencies(path);
}

/** Whether the folder may hold such settings. */
export function holdsGitSettings(folder: string): boolean {
  return /(?:^|\/)\.git(?:\/hooks)?$/i.test(folder) && !isInDependencies(folder);
}

/** Whether nobody minds what a setup does there, although no image carries it. */
export function notCounted(path: string): boolean {
  return (isGitData(path) && !setupGitSetting(path)) || (excludedFromImage(path) && isInDependencies(path));
}

function isInDependencies(path: string): boolean {
  return /(?:^|\/)(?:node_modules|vendor)\//i.test(path);
}
