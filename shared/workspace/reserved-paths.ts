import { withoutInvisible } from "./relative-path.ts";

// A Mac's disk finds all of these by any letter case.
const SCAFFOLD =
  /^\.tarn\/(?:(?:run-inputs|explorations|patches|logs|bin|ide|worktrees|set-aside|supabase)(?:\/|$)|[^/]*\.sh$|supabase-bindings\.json$)/i;

/** Whether a workspace path belongs to what the application itself puts into a workspace to run an agent in it. */
export function isTarnScaffoldPath(path: string): boolean {
  return SCAFFOLD.test(path);
}

/** Whether a workspace path is the folder of web artifacts or lies in it. */
export function isArtifactsPath(path: string): boolean {
  return /^\.artifacts(?:\/|$)/i.test(path);
}

/** Whether the application keeps the path for itself. Temporary files have names of their own in any folder. */
export function reservedPath(path: string): boolean {
  return isArtifactsPath(path) || isTarnScaffoldPath(path) || /(?:^|\/)\.tarn-/i.test(path);
}

/** Whether the path is not shown among a workspace's files. */
export function hiddenPath(path: string): boolean {
  return isGitData(path) || reservedPath(path);
}

/** Whether the path is Git's own folder or lies in it. Settings there can make Git start programs. */
export function isGitData(path: string): boolean {
  return /(?:^|\/)\.git(?:\/|$)/i.test(withoutInvisible(path));
}
