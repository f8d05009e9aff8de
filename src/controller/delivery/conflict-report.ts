/*
 * Gives one line for each conflicted path, saying how the two sides differ there, and lays the
 * base's version of some files into a set-aside folder. The search for marks comes first, because
 * it decides which files need that version. Those are taken out into a temporary folder, then
 * renamed into place. Cleaning up works out the same folder from the context alone, so no list of
 * laid files is kept.
 */
import { renameSync } from "node:fs";
import { mkdtempDisposable } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import { inPinnedFolder } from "#lib/runtime/pinned-folder.ts";
import { readCommit } from "../workspace/git/git-files.ts";
import { SET_ASIDE } from "../workspace/set-aside.ts";
import { takeOut } from "./checkpoint-move.ts";
import { unresolvedIn } from "./conflict-markers.ts";
import { ensureParents, removeInside } from "./copy-files.ts";
import { Landing } from "./landing.ts";
import type { RepoContext } from "./repo-views.ts";

type Conflicts = {
  context: RepoContext;
  /** The thread's newest commit. */
  tip: string;
  /** What was merged into it. */
  base: { name: string; sha: string };
  paths: readonly string[];
  scratchRoot: string;
};

/**
 * Tells an agent what kind of conflict each file has. One that both sides changed and that can't have marks holds the
 * thread's version alone, so the other is laid into the copy beside it.
 */
export async function conflictReport({ base, context, paths, scratchRoot, tip }: Conflicts): Promise<string> {
  const { objectsRoot, root: repoRoot, workspace } = context;
  const { checkpoint, hostPath: copyRoot } = workspace;
  const [own, theirs] = [(await readCommit(repoRoot, tip)).files, (await readCommit(repoRoot, base.sha)).files];
  const marked = new Set(await unresolvedIn({ repoRoot, copyRoot, paths, commits: [tip, base.sha] }));
  // A path that either side lacks is left out: its line in the report tells who deleted it.
  const unmarked = paths.filter((path) => !marked.has(path) && own.has(path) && theirs.has(path));

  await using folder = await mkdtempDisposable(join(scratchRoot, "files-"));
  const taken = await takeOut({
    ...{ repoRoot, objectsRoot, checkpoint, known: checkpoint, folder: folder.path },
    files: theirs,
    wanted: unmarked,
  });
  const besides = new Map<string, string>();
  for (const { path, version } of taken) {
    if (!version) continue;
    const place = join(baseVersions(context), path);
    // A folder left at this place would make the rename fail.
    removeInside(context.wholeCopy, place);
    ensureParents(context.wholeCopy, place);
    const file = join(Landing.newFiles(folder.path), path);
    // The target is a bare name because the callback works within the pinned folder. A rename
    // can't cross file systems, so the scratch folder must share one with the copy.
    inPinnedFolder(context.wholeCopy, dirname(place), () => renameSync(file, basename(place)));
    besides.set(path, place);
  }

  // The order counts: the last case relies on both sides having the file.
  const kindOf = (path: string) => {
    if (marked.has(path)) return "both changed it, and the conflicts are marked in it";
    if (!theirs.has(path)) return `${base.name} deleted or renamed it, and this thread changed it`;
    if (!own.has(path)) return `this thread deleted or renamed it, and ${base.name} changed it`;
    const place = besides.get(path);
    const lies = place ? `; that of ${base.name} is \`${place}\` in the workspace` : "";
    return `both changed it, and nothing is marked: it holds the version of this thread alone${lies}`;
  };
  return paths.map((path) => `- ${path}: ${kindOf(path)}.`).join("\n");
}

/** Removes the versions that were laid beside conflicts, which are over. */
export function removeBaseVersions(context: RepoContext): void {
  removeInside(context.wholeCopy, baseVersions(context));
}

function baseVersions({ wholeCopy, workspace }: RepoContext): string {
  // With the whole copy at /w and the repository at /w/lib, a.ts lands in base/lib/a.ts below the
  // set-aside folder.
  return join(SET_ASIDE, "base", relative(wholeCopy, workspace.hostPath));
}
