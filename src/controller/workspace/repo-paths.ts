/** The folders that hold the files, directly or further down. */
export function foldersOf(files: Iterable<string>): Set<string> {
  const folders = new Set<string>();
  for (const path of files)
    for (let end = path.lastIndexOf("/"); end !== -1; end = path.lastIndexOf("/", end - 1)) {
      const folder = path.slice(0, end);
      // Then its parents are there too.
      if (folders.has(folder)) break;
      folders.add(folder);
    }
  return folders;
}

export function isAtOrBelow(path: string, folder: string): boolean {
  return path === folder || path.startsWith(`${folder}/`);
}

/** The folder of the repository that a workspace path belongs to, of those in `dirs`; empty for the root's. */
export function repoDirOf(dirs: readonly string[], path: string): string {
  const end = path.indexOf("/");
  const first = path.slice(0, end);
  return end !== -1 && dirs.includes(first) ? first : "";
}

/** A workspace path as its repository knows it. */
export function pathInRepo(dir: string, path: string): string {
  if (dir === "") return path;
  if (!path.startsWith(`${dir}/`)) throw new Error(`${path} is not in ${dir}.`);
  return path.slice(dir.length + 1);
}

/** The reverse of `pathInRepo`. */
export function workspacePathOf(dir: string, path: string): string {
  return dir === "" ? path : `${dir}/${path}`;
}
