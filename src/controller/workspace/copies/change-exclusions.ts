import type { ExclusionReason } from "#ipc/workspace.ts";
import { fixedExclusion, unsupportedPath, usualExclusion } from "../exclusions.ts";
import type { Ignores } from "../folders/ignores.ts";
import type { Checkpoint } from "../records.ts";
import { pathInRepo, repoDirOf } from "../repo-paths.ts";

/** Tells why a change of a copy is no work of the thread's; null when it is. */
export function changeExclusions(checkpoint: Checkpoint, ignores: Ignores): (path: string) => ExclusionReason | null {
  const dirs = checkpoint.repos.map(({ dir }) => dir);
  return (path) => {
    // Some rules speak of the top folder of a repository.
    const inRepo = pathInRepo(repoDirOf(dirs, path), path);
    const fixed = fixedExclusion(path, checkpoint) ?? fixedExclusion(inRepo, { excludedRoots: [] });
    if (!fixed && unsupportedPath(path)) return "unportable-name";
    return fixed ?? (ignores.excludes(path, false) ? (usualExclusion(path) ?? "ignored") : null);
  };
}
