import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import type { Stats } from "node:fs";
import { constants, lstatSync, renameSync } from "node:fs";
import { copyFile, lstat, mkdir, readdir, readFile, readlink, rm, symlink, utimes, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { promisify } from "node:util";
import { z } from "zod";
import { type Clone, macCloneCommand, notCloned } from "#lib/runtime/mac-clones.ts";
import { inPinnedFolder } from "#lib/runtime/pinned-folder.ts";
import { uuidSchema } from "#shared/ids.ts";
import { mapConcurrent } from "#shared/map-concurrent.ts";
import { excludedFromImage } from "#shared/sandbox/excluded-from-image.ts";
import { isRelativePath } from "#shared/workspace/relative-path.ts";

const COPIES = 16;
const CLONES = 4;

/** What an image can carry of a workspace, and nothing that leads out of it. */
const pathsSchema = z.array(z.string().refine((path) => isRelativePath(path) && !excludedFromImage(path)));

const run = promisify(execFile);

/**
 * Keeps beside each baked image what its setup made in the workspace. The copy of a new thread gets it from there, where
 * the file system can clone it at once, and not out of the image.
 */
export class L2OutputsCacheStore {
  readonly #root: string;
  /** The folders that copies are being filled from, once for each of them. */
  readonly #inUse: string[] = [];

  constructor(root: string) {
    this.#root = root;
  }

  /** Keeps these entries of a folder in which nothing changes meanwhile, and gives the id of the new generation. */
  async capture(source: string, paths: readonly string[], signal: AbortSignal): Promise<string> {
    const id = randomUUID();
    const generation = join(this.#root, id);
    await mkdir(join(generation, "files"), { recursive: true, mode: 0o700 });
    try {
      const kept = await copyEntries(source, join(generation, "files"), paths, signal);
      await writeFile(join(generation, "paths.json"), JSON.stringify(kept), { mode: 0o600 });
      return id;
    } catch (error) {
      await rm(generation, { recursive: true, force: true });
      throw error;
    }
  }

  /** Fills a thread's copy, in which whatever is there stays. Gives whether it could. */
  async hydrate(id: string, destination: string): Promise<boolean> {
    if (!uuidSchema.safeParse(id).success) return false;
    // Named like a generation, so that what a crash leaves of it is pruned.
    const drafts = randomUUID();
    const used = [id, drafts];
    this.#inUse.push(...used);
    try {
      const generation = join(this.#root, id);
      const paths = pathsSchema.parse(JSON.parse(await readFile(join(generation, "paths.json"), "utf8")));
      await fill(join(this.#root, drafts), join(generation, "files"), destination, paths);
      return true;
    } catch {
      return false; // They can still be had from the image.
    } finally {
      for (const name of used) this.#inUse.splice(this.#inUse.indexOf(name), 1);
    }
  }

  /** Removes the generations that no image names any more. */
  async prune(referenced: ReadonlySet<string>): Promise<void> {
    for (const name of await readdir(this.#root).catch(() => [])) {
      if (!uuidSchema.safeParse(name).success || referenced.has(name) || this.#inUse.includes(name)) continue;
      await rm(join(this.#root, name), { recursive: true, force: true });
    }
  }
}

/**
 * Clones the folders that are missing as they are, and copies what belongs into others. The thread's container runs
 * already, so everything is made among the drafts, out of its reach, and then put in its place.
 */
async function fill(drafts: string, source: string, destination: string, paths: readonly string[]): Promise<void> {
  await mkdir(drafts, { mode: 0o700 });
  try {
    await fillFrom(drafts, source, destination, paths);
  } finally {
    await rm(drafts, { recursive: true, force: true });
  }
}

async function fillFrom(drafts: string, source: string, destination: string, paths: readonly string[]): Promise<void> {
  const ensure = (folder: string) => inPinnedFolder(destination, folder || ".", () => {}, { create: true });
  const put = (path: string, work: (name: string) => void) =>
    inPinnedFolder(destination, dirname(path), () => work(basename(path)), { create: true });
  const listed = new Set(paths);
  const whole = new Set<string>();
  const rest: string[] = [];
  for (const path of paths) {
    const parent = parentOf(path);
    if (whole.has(parent)) {
      // Goes with its folder, and so does what lies in it.
      whole.add(path);
      continue;
    }
    const isTop = !listed.has(parent);
    if (isTop) ensure(parent);
    const isMissing = isTop && (await lookAt(join(destination, path))) === null;
    if (isMissing && (await lstat(join(source, path))).isDirectory()) whole.add(path);
    else rest.push(path);
  }
  const clones = [...whole].filter((path) => !whole.has(parentOf(path)));
  const draftOf = (index: number) => join(drafts, String(index));
  await cloneFolders(clones.map((path, index) => ({ from: join(source, path), to: draftOf(index) })));
  for (const [index, path] of clones.entries()) put(path, (name) => renameSync(draftOf(index), name));

  for (const [index, path] of rest.entries()) {
    const stat = await lstat(join(source, path));
    if (stat.isDirectory()) {
      ensure(path);
      continue;
    }
    const draft = draftOf(clones.length + index);
    await copyEntry(join(source, path), draft, stat);
    put(path, (name) => {
      // What the copy has there stays.
      if (!lstatSync(name, { throwIfNoEntry: false })) renameSync(draft, name);
    });
  }
}

async function cloneFolders(clones: readonly Clone[]): Promise<void> {
  const isMac = process.platform === "darwin";
  const left = isMac && clones.length > 0 ? await notClonedByMac(clones) : clones;
  const [program, ...flags] = isMac ? ["/bin/cp", "-c", "-R", "-P", "-p"] : ["cp", "-a", "--reflink=auto"];
  await mapConcurrent(left, CLONES, async ({ from, to }) => {
    await rm(to, { recursive: true, force: true });
    await run(program!, [...flags, from, to], { env: { PATH: "/usr/bin:/bin" } });
  });
}

async function notClonedByMac(clones: readonly Clone[]): Promise<readonly Clone[]> {
  try {
    const [program, args] = macCloneCommand(clones);
    return notCloned(clones, (await run(program, args, { env: {} })).stdout);
  } catch {
    return clones;
  }
}

/** Copies entries where nothing is yet, and gives those that could be: nobody needs the socket of a server that ended. */
async function copyEntries(
  source: string,
  target: string,
  paths: readonly string[],
  signal?: AbortSignal,
): Promise<string[]> {
  const folders = new OwnedFolders(target);
  const found = await mapConcurrent(paths, COPIES, async (path) => ({ path, stat: await lstat(join(source, path)) }));
  const copied = found.filter(({ stat }) => stat.isDirectory() || stat.isFile() || stat.isSymbolicLink());
  for (const { path, stat } of copied) if (stat.isDirectory()) await folders.ensure(path);
  await mapConcurrent(copied, COPIES, async ({ path, stat }) => {
    signal?.throwIfAborted();
    if (stat.isDirectory()) return;
    await folders.ensure(parentOf(path));
    await copyEntry(join(source, path), join(target, path), stat);
  });
  return copied.map(({ path }) => path);
}

async function copyEntry(from: string, to: string, stat: Stats): Promise<void> {
  try {
    if (stat.isSymbolicLink()) {
      await symlink(await readlink(from), to);
      return;
    }
    await copyFile(from, to, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    // Caches are told by it whether they still hold.
    await utimes(to, stat.atime, stat.mtime);
  } catch (error) {
    if (codeOf(error) !== "EEXIST") throw error;
  }
}

/** Folders below a root that are known to be no links, so that nothing is written elsewhere through them. */
class OwnedFolders {
  readonly #root: string;
  readonly #known = new Map<string, Promise<void>>([["", Promise.resolve()]]);

  constructor(root: string) {
    this.#root = root;
  }

  ensure(folder: string): Promise<void> {
    const known = this.#known.get(folder) ?? this.#make(folder);
    this.#known.set(folder, known);
    return known;
  }

  async #make(folder: string): Promise<void> {
    await this.ensure(parentOf(folder));
    const path = join(this.#root, folder);
    try {
      await mkdir(path, { mode: 0o700 });
    } catch (error) {
      if (codeOf(error) !== "EEXIST") throw error;
      if (!(await lstat(path)).isDirectory())
        throw new Error("An L2 output's parent in the checkout is not an ordinary folder.");
    }
  }
}

function parentOf(path: string): string {
  const parent = dirname(path);
  return parent === "." ? "" : parent;
}

async function lookAt(path: string): Promise<Stats | null> {
  try {
    return await lstat(path);
  } catch (error) {
    if (codeOf(error) === "ENOENT") return null;
    throw error;
  }
}

function codeOf(error: unknown): string | undefined {
  return (error as NodeJS.ErrnoException).code;
}
