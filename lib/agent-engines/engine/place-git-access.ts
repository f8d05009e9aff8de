import { existsSync } from "node:fs";
import { lstat, mkdir, readdir, readFile, realpath } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";

/** The Git data of a folder: commands may work with it, but not say in it which programs Git starts. */
export type GitAccess = {
  /** Commands write here, and no other folder takes its place. */
  written: string[];
  readOnly: string[];
  /** Files that are not there, and with which Git would take its settings from elsewhere. */
  forbidden: string[];
};

/** Repositories lie near the top. A search through all of a large project would delay its first command. */
const MOST_LEVELS = 4;
const MOST_FOLDERS = 2_000;

/** Finds the Git data of the repositories in a folder, and of the one that it belongs to. */
export async function gitAccessOf(folder: string): Promise<GitAccess> {
  const access: GitAccess = { written: [], readOnly: [], forbidden: [] };
  const own = await enclosingEntry(folder);
  if (own) await addRepository(access, own, true);
  let level = [folder];
  let count = 0;
  for (let depth = 0; depth < MOST_LEVELS && count < MOST_FOLDERS; depth++) {
    const entries = await Promise.all(level.map(foldersIn));
    count += entries.reduce((sum, { length }) => sum + length, 0);
    const below = entries.flat();
    for (const path of below) {
      const entry = join(path, ".git");
      if (await kindOf(entry)) await addRepository(access, entry, false);
    }
    level = below;
  }
  return access;
}

async function foldersIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith(".") && entry.name !== "node_modules")
    .map(({ name }) => join(folder, name));
}

/** The Git entry of the folder itself, or of the nearest one above it. */
async function enclosingEntry(folder: string): Promise<string | null> {
  for (let current = folder; ; current = dirname(current)) {
    const entry = join(current, ".git");
    if (await kindOf(entry)) return entry;
    if (current === dirname(current)) return null;
  }
}

async function addRepository(access: GitAccess, entry: string, isOwn: boolean): Promise<void> {
  if ((await kindOf(entry)) === "folder") return addFolder(access, entry);
  // It names the folder with the data, and could be made to name another.
  access.readOnly.push(entry);
  const main = isOwn && (await mainRepositoryOf(entry));
  if (main) await addFolder(access, main);
}

/** With the submodules and the linked work trees, which Git reads along. No other folder takes the place of theirs either. */
async function addFolder(access: GitAccess, folder: string): Promise<void> {
  access.written.push(folder);
  const hooks = join(folder, "hooks");
  await mkdir(hooks).catch(() => {}); // Mostly it is there. A missing one could be filled.
  if (await kindOf(hooks)) access.readOnly.push(hooks);
  for (const name of ["config", "config.worktree", "commondir"]) await addSetting(access, join(folder, name));
  await addModules(access, join(folder, "modules"));

  const worktrees = join(folder, "worktrees");
  if ((await kindOf(worktrees)) !== "folder") return;
  access.written.push(worktrees);
  for (const name of await readdir(worktrees)) {
    const worktree = join(worktrees, name);
    if ((await kindOf(worktree)) !== "folder") continue;
    access.written.push(worktree);
    for (const name of ["config.worktree", "commondir"]) await addSetting(access, join(worktree, name));
  }
}

async function addSetting(access: GitAccess, path: string): Promise<void> {
  if (await kindOf(path)) access.readOnly.push(path);
  else if (!existsSync(path)) access.forbidden.push(path);
}

/** A submodule's name may have slashes, so its data may lie further down. */
async function addModules(access: GitAccess, folder: string): Promise<void> {
  if ((await kindOf(folder)) !== "folder") return;
  access.written.push(folder);
  for (const name of await readdir(folder)) {
    const path = join(folder, name);
    await ((await kindOf(join(path, "HEAD"))) ? addFolder(access, path) : addModules(access, path));
  }
}

/**
 * The data that a linked work tree shares with its repository. What the entry says is not taken on trust: the place that
 * it names must lie in a repository, and name the work tree in turn.
 */
async function mainRepositoryOf(entry: string): Promise<string | null> {
  try {
    const [, target] = /^gitdir: (.+)$/m.exec(await readFile(entry, "utf8")) ?? [];
    if (!target) return null;
    const folder = await realpath(resolve(dirname(entry), target));
    const back = (await readFile(join(folder, "gitdir"), "utf8")).trim();
    const isMutual = (await realpath(resolve(folder, back))) === (await realpath(entry));
    return isMutual && basename(dirname(folder)) === "worktrees" ? dirname(dirname(folder)) : null;
  } catch {
    return null;
  }
}

/** Null also for a link, which may lead anywhere. */
async function kindOf(path: string): Promise<"file" | "folder" | null> {
  const status = await lstat(path).catch(() => null);
  if (status?.isDirectory()) return "folder";
  return status?.isFile() ? "file" : null;
}
