import { git } from "../workspace/git/git.ts";
import { trialMerge } from "../workspace/git/trial-merge.ts";
import { pathsBetween } from "./changed-files.ts";

/**
 * The files of a target's own work that would go with a thread's commits, since the merges among these kept nothing of it:
 * the thread has them just as it had them before. Whoever resolved the conflicts may not even have seen that side.
 */
export async function droppedSides(repoRoot: string, head: string, tip: string): Promise<string[]> {
  const listing = await git(repoRoot, ["rev-list", "--parents", `${head}..${tip}`]);
  const commits = new Map(listing.split("\n").map((line) => [line.split(" ", 1)[0]!, line.split(" ").slice(1)]));
  const dropped = new Set<string>();
  for (const [own, theirs] of commits.values()) {
    if (!own || !theirs || commits.has(theirs)) continue;
    const common = (await git(repoRoot, ["merge-base", own, theirs], { codes: [1] })).trim();
    if (!common) continue;
    const between = async (from: string, to: string) => new Set(await pathsBetween(repoRoot, from, to));
    const [byThem, lacking] = [await between(common, theirs), await between(theirs, tip)];
    const suspects = [...byThem].filter((path) => lacking.has(path));
    if (suspects.length === 0) continue;
    const [changedSince, byThread] = [await between(own, tip), await between(common, own)];
    const conflicted = (await trialMerge(repoRoot, own, theirs))?.conflicted;
    // Where both changed a file without a conflict, the thread's version can hold all of theirs.
    const isOpen = (path: string) => !byThread.has(path) || !conflicted || conflicted.includes(path);
    for (const path of suspects) if (!changedSince.has(path) && isOpen(path)) dropped.add(path);
  }
  return [...dropped].sort();
}
