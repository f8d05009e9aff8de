/** The name of an app, as an apps file may declare it. */
export const APP_NAME = /^[A-Za-z0-9_-]{1,64}$/;

/** The folder of a repository in a workspace that holds several. */
export const REPO_DIR = /^(?!\.{1,2}$)[A-Za-z0-9._-]{1,100}$/;

/** The unit that runs the setup of the repository at the workspace's root. No app's name holds a dot. */
export const REPO_SETUP_UNIT = ".repo-setup";
const IN_FOLDER = `${REPO_SETUP_UNIT}@`;

/** The unit that runs the setup of the repository in the folder, null being the workspace's root. */
export function repoSetupUnit(dir: string | null): string {
  return dir === null ? REPO_SETUP_UNIT : IN_FOLDER + dir;
}

/** The folder whose setup the unit runs, null for the workspace's root, or undefined when it runs none. */
export function repoOfSetupUnit(unit: string): string | null | undefined {
  if (unit === REPO_SETUP_UNIT) return null;
  const dir = unit.slice(IN_FOLDER.length);
  return unit.startsWith(IN_FOLDER) && REPO_DIR.test(dir) ? dir : undefined;
}

export function isRepoSetupUnit(unit: string): boolean {
  return repoOfSetupUnit(unit) !== undefined;
}
