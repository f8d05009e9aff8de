import { isDependencyOrBuildFolder } from "#shared/workspace/global-gitignore.ts";
import type { Checkpoint } from "../records.ts";
import { PLAIN_FOLDER } from "../records.ts";
import { folderOf, mayBeProjectFolder, repoDirOf } from "../rules.ts";

/**
 * The files that Git tracked in the project's folder, or in the repositories in it, when the copy was made. Some may
 * have been missing, such as one that the person had just renamed.
 */
export function checkpointTrackedPaths(checkpoint: Checkpoint | null | undefined): string[] {
  if (!checkpoint?.untracked) return [];
  const { files, head, repos } = checkpoint;
  const untracked = new Set(checkpoint.untracked);
  const dirs = repos.map(({ dir }) => dir);
  return Object.keys(files)
    .filter((path) => !untracked.has(path) && (head !== PLAIN_FOLDER || repoDirOf(dirs, path) !== ""))
    .sort();
}

/**
 * What the global rules must not ignore in a repository with these tracked files: new files beside them, where they lie
 * in folders that are only named like build output, and new logs beside logs. Of one that is renamed, only the deletion
 * would count otherwise. The project's own rules come after these.
 */
export function globalExceptions(tracked: Iterable<string>): string[] {
  const folders = new Set<string>();
  const withLogs = new Set<string>();
  for (const path of tracked) {
    folders.add(folderOf(path));
    if (path.endsWith(".log")) withLogs.add(folderOf(path));
  }
  // Git doesn't look into an ignored folder, so those on the way count too.
  const opened = new Set<string>();
  for (const folder of folders) {
    const names = folder.split("/");
    const first = names.findIndex(isDependencyOrBuildFolder);
    if (first === -1 || !mayBeProjectFolder(names)) continue;
    for (let end = first + 1; end <= names.length; end++) opened.add(names.slice(0, end).join("/"));
  }
  return [
    // A folder comes before those in it.
    ...[...opened].sort().flatMap((folder) => {
      const pattern = `/${literal(folder)}/`;
      return [`!${pattern}`, folders.has(folder) ? `${pattern}*/` : `${pattern}*`];
    }),
    ...[...withLogs].map((folder) => `!${folder && `/${literal(folder)}`}/*.log`),
  ];
}

function literal(path: string): string {
  return path.replace(/[\\*?[]/g, "\\$&");
}
