import { lstat, mkdir, readdir, readlink, rm, symlink } from "node:fs/promises";
import { join } from "node:path";
import { isTarnScaffoldPath } from "#shared/workspace/reserved-paths.ts";
import { isClosed, isMissing, lstatIfPresent, mapConcurrent } from "../base/paths.ts";
import { isGeneratedEnvFile } from "../workspace/env-files/generated-env-file.ts";
import { AT_ONCE, copyRegular, FileChanged, ordinaryDirectory, syncDirectories } from "./files.ts";
import { isFinderFile } from "./inventory.ts";
import type { Entry } from "./manifest.ts";
import { checkLink, checkPath, MAX_BYTES, MAX_ENTRIES, ROOTS, TOO_MUCH, Unfit } from "./manifest.ts";

/** How often a file is read anew that somebody is writing. */
const TRIES = 3;
/** How often folders are read anew because Git has packed meanwhile what was to be copied. */
const ROUNDS = 20;
/**
 * The entries of a repository in the order in which they are copied, each after those before it are done: Git writes first
 * what the others refer to, which is therefore there. Everything else belongs to the second group.
 */
const IN_TURN = ["info", "", "packed-refs", "objects"];

/** Copies the person's files out of a data directory. */
export class RootsCopy {
  readonly #dataDir: string;
  readonly #target: string;
  /** Whether the application, and with it agents, may be writing. */
  readonly #isInUse: boolean;
  readonly #seen = new Set<string>();
  readonly #folders: string[] = [];
  readonly #executables = new Set<string>();
  readonly #links: Entry[] = [];
  /** Files that were found and are still to be copied. */
  #found: string[] = [];
  #bytes = 0;
  #hasPacked = false;
  #leftOut = 0;

  constructor({ dataDir, isInUse, target }: { dataDir: string; isInUse: boolean; target: string }) {
    this.#dataDir = dataDir;
    this.#isInUse = isInUse;
    this.#target = target;
  }

  /**
   * Answers what was copied, which files of it can be executed, the links, and how much of the threads' copies was left
   * out as no restore would take it.
   */
  async copy() {
    for (const root of ROOTS) {
      if (!(await lstatIfPresent(join(this.#dataDir, root)))) continue;
      for (let round = 0; round < ROUNDS; round++) {
        this.#hasPacked = false;
        await this.#walk(root);
        await this.#copyFound();
        if (!this.#hasPacked) break;
      }
    }
    await syncDirectories(this.#folders);
    return { copied: this.#seen, executables: this.#executables, links: this.#links, leftOut: this.#leftOut };
  }

  /** Makes the folder and its links, and finds its files. What an earlier round has copied stays. */
  async #walk(path: string): Promise<void> {
    const source = join(this.#dataDir, path);
    await ordinaryDirectory(source);
    if (this.#isNew(path)) {
      this.#count(0);
      await mkdir(join(this.#target, path), { mode: 0o700 });
      this.#folders.push(join(this.#target, path));
    }
    const groups = Map.groupBy(await readdir(source), turnOf);
    for (const turn of [...groups.keys()].sort()) {
      if (groups.size > 1) await this.#copyFound();
      for (const name of groups.get(turn)!) {
        const entry = `${path}/${name}`;
        // In a thread's copy they may be tracked, and would count as deleted.
        const isFinders = isFinderFile(entry) && !isOfThread(entry);
        if (isScaffold(entry) || isFinders || (this.#isInUse && isGitLock(entry))) continue;
        await this.#tolerate(entry, () => this.#take(entry));
      }
    }
  }

  async #copyFound(): Promise<void> {
    const found = this.#found;
    this.#found = [];
    await mapConcurrent(found, AT_ONCE, (path) => this.#tolerate(path, () => this.#copyFile(path)));
  }

  async #take(path: string): Promise<void> {
    checkPath(path);
    const source = join(this.#dataDir, path);
    const found = await lstat(source);
    if (found.isDirectory()) return this.#walk(path);
    if (!this.#isNew(path)) return;
    if (found.isSymbolicLink()) {
      const target = await readlink(source);
      checkLink(path, target);
      this.#count(0);
      this.#links.push({ kind: "link", path, target });
      // Most outer disks of a Mac keep no links. The manifest does.
      return symlink(target, join(this.#target, path)).catch((error) => {
        if (!["ENOTSUP", "EOPNOTSUPP", "EPERM"].includes(error.code)) throw error;
      });
    }
    this.#count(found.size);
    if (!isGeneratedEnvFile(source)) this.#found.push(path);
  }

  async #copyFile(path: string): Promise<void> {
    const target = join(this.#target, path);
    // A Mac may have put one of its own there, beside a file that was copied to an outer disk.
    if (isFinderFile(path)) await rm(target, { force: true });
    for (let attempt = 1; ; attempt++) {
      const mayChange = this.#isInUse && attempt === TRIES;
      try {
        const source = join(this.#dataDir, path);
        const { executable } = await copyRegular(source, target, { mayBeShared: isOfThread(path), mayChange });
        if (executable) this.#executables.add(path);
        return;
      } catch (error) {
        await rm(target, { force: true });
        if (!this.#isInUse || !(error instanceof FileChanged) || attempt === TRIES) throw error;
      }
    }
  }

  /**
   * Agents and their tools make what no other Mac could use: links to programs of the sandbox, sockets, files of other
   * users. The rest of a thread is worth having without it. Everywhere else it is a fault that the person has to know.
   */
  async #tolerate(path: string, step: () => Promise<void>): Promise<void> {
    try {
      await step();
    } catch (error) {
      if (this.#isInUse && (isMissing(error) || !(await lstatIfPresent(join(this.#dataDir, path))))) {
        this.#hasPacked ||= path.includes("/objects/");
      } else if (isOfThread(path) && (error instanceof Unfit || isClosed(error) || isOtherKind(error))) {
        this.#leftOut++;
      } else throw error;
    }
  }

  /** Marks the path as taken. False when an earlier round has. */
  #isNew(path: string): boolean {
    const { size } = this.#seen;
    return this.#seen.add(path).size > size;
  }

  #count(bytes: number): void {
    this.#bytes += bytes;
    if (this.#seen.size > MAX_ENTRIES || this.#bytes > MAX_BYTES) throw new Error(TOO_MUCH);
  }
}

function turnOf(name: string): number {
  const turn = IN_TURN.indexOf(name);
  return turn < 0 ? IN_TURN.indexOf("") : turn;
}

/** Whether the path says that Git is at work, which nobody is in the backup. */
function isGitLock(path: string): boolean {
  return /\.git\/.*\.lock$/.test(path);
}

/** Whether a link or folder became something else between the look at it and its reading. */
function isOtherKind(error: unknown): boolean {
  return ["EINVAL", "ENOTDIR"].includes((error as NodeJS.ErrnoException).code!);
}

/** Whether the path lies in a thread's copy of its project, where agents write. */
function isOfThread(path: string): boolean {
  return /^(?:workspaces|workspace-recovery)\/[^/]+\/files\//.test(path);
}

/** Whether the path is what the application puts into a thread's copy by itself. Git's worktrees there are work. */
function isScaffold(path: string): boolean {
  if (!isOfThread(path)) return false;
  const parts = path.split("/");
  return parts.some(
    (part, index) =>
      index > 2 &&
      part === ".tarn" &&
      parts[index + 1] !== "worktrees" &&
      isTarnScaffoldPath(parts.slice(index).join("/")),
  );
}
