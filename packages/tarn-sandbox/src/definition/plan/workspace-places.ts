/** Names a repository in plans, values and markers: its folder, or "." for the root. */
export function repoKey(dir: string | null): string {
  return dir ?? ".";
}

/** A path of a repository as a path of the workspace; null for the workspace's own folder. */
export function inRepo(repoDir: string | null, path: string | null): string | null {
  return repoDir === null || path === null ? (path ?? repoDir) : `${repoDir}/${path}`;
}

/** Where an app of that folder runs, in the container. */
export function appWorkdir(dir: string | null): string {
  return dir === null ? "/workspace" : `/workspace/${dir}`;
}
