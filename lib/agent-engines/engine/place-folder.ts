import { type ChildProcess, execFile } from "node:child_process";
import { constants, existsSync } from "node:fs";
import { mkdtemp, open, readlink, realpath, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join, relative, resolve } from "node:path";
import { promisify } from "node:util";
import { isGitData } from "#shared/workspace/reserved-paths.ts";
import type { Environment } from "../account-environment.ts";
import type { CommandEnd, CommandOptions, Place, PlaceFile } from "./place.ts";
import { type GitAccess, gitAccessOf } from "./place-git-access.ts";
import { type GitLinks, linksIn, puttingLinksBack } from "./place-git-links.ts";
import { unlimitedHelpers } from "./place-hidden.ts";
import { agentFolders, limitedCommand, type WriteLimit, writeLimit } from "./place-limit.ts";
import { runProcess } from "./place-process.ts";
import { MOST_FILE_BYTES, refusals, WRITE_SCRIPT, writeArguments } from "./place-refusals.ts";

const BASH = ["/bin/bash", "/usr/bin/bash"].find((path) => existsSync(path));
/** Bash takes our pipes for a network connection, for which it reads the person's start-up file. */
const SHELL = BASH ? [BASH, "--norc", "-c"] : ["/bin/sh", "-c"];

/** Becomes the command of its arguments, whose process group ends should the engine be gone before. */
const GUARDED = `{ read -r _ <&3; kill -KILL -$$; } </dev/null >/dev/null 2>&1 &
exec 3<&-
exec "$@"`;

export type FolderPlaceOptions = {
  /** The person's own folder. */
  folder: string;
  startFolder?: string | undefined;
  /** The whole environment of the commands. */
  environment: Environment;
  /** With full access commands write wherever the person can. */
  access?: "workspace" | "network" | "full" | undefined;
  /** Folders elsewhere that can be read too. */
  readable?: readonly string[];
  /** Folders with what gives access to the tools of other runs. */
  hidden?: readonly string[];
};

type Writable = {
  folder: string;
  git: GitAccess;
  /** Those in the Git data before any command. */
  links: GitLinks;
} & Awaited<ReturnType<typeof agentFolders>>;

/** The person's own folder. Commands run as the person, and where the system can it keeps them from writing elsewhere. */
export class FolderPlace implements Place {
  readonly kind = "folder";
  readonly folder: string;
  readonly startFolder: string;
  readonly #options: FolderPlaceOptions;
  #writable: Promise<Writable> | undefined;

  constructor(options: FolderPlaceOptions) {
    this.#options = options;
    this.folder = resolve(options.folder);
    this.startFolder = options.startFolder ?? this.folder;
  }

  async run(
    command: string,
    { cwd = this.startFolder, readOnly, ...options }: CommandOptions = {},
  ): Promise<CommandEnd> {
    const folder = await this.resolve(cwd);
    if ((await this.stat(cwd))?.kind !== "folder") throw new Error(refusals.missing(cwd));
    const { environment } = this.#options;
    if (!readOnly) return this.#start([...SHELL, command], { cwd: folder, env: environment }, options);

    const limit = await writeLimit();
    if (!limit) throw new Error(refusals.noShell);
    const scratch = await mkdtemp(join(await realpath(tmpdir()), "tarn-scratch-"));
    try {
      const allowance = { folder: await realpath(this.folder), scratch, hidden: await this.#hidden() };
      const [program, ...args] = limitedCommand(limit, allowance, [...SHELL, command]);
      // Bubblewrap lays the scratch folder over the temporary one.
      const env = { ...environment, TMPDIR: limit === "bwrap" ? "/tmp" : scratch };
      return await runProcess({ program: program!, args, env, cwd: folder, stop: endGroup }, options);
    } finally {
      // What the command left running may still write there, which does not undo the command.
      await rm(scratch, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
    }
  }

  async read(path: string): Promise<Uint8Array> {
    const real = await this.resolve(path);
    // A pipe is not waited for, and a link that took the file's place is not followed.
    const file = await open(real, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK).catch((error) => {
      throw isMissing(error) ? new Error(refusals.missing(path)) : error;
    });
    try {
      const status = await file.stat();
      if (status.isDirectory()) throw new Error(refusals.folder(path));
      if (!status.isFile()) throw new Error(refusals.noFile(path));
      if (status.size > MOST_FILE_BYTES) throw new Error(refusals.tooLarge(path));
      return await file.readFile();
    } finally {
      await file.close();
    }
  }

  async write(path: string, content: Uint8Array | string, mode?: number): Promise<void> {
    const bytes = Buffer.from(content as string);
    const real = await this.#pathOfFile(path);
    await this.#change(path, ["/bin/sh", "-c", WRITE_SCRIPT, "sh", real, ...writeArguments(bytes, mode)], bytes);
  }

  async remove(path: string): Promise<void> {
    const real = await this.#pathOfFile(path);
    if (!(await this.stat(path))) throw new Error(refusals.missing(path));
    await this.#change(path, ["/bin/rm", "-f", real]);
  }

  async stat(path: string): Promise<PlaceFile | null> {
    const real = await this.resolve(path);
    const status = await stat(real).catch((error) => {
      if (isMissing(error)) return null;
      throw error;
    });
    if (!status) return null;
    if (!status.isFile() && !status.isDirectory()) throw new Error(refusals.noFile(path));
    const { size, mode, mtimeMs: modifiedMs } = status;
    return { kind: status.isFile() ? "file" : "folder", size, mode, modifiedMs };
  }

  async resolve(path: string): Promise<string> {
    const real = await followLinks(resolve(this.folder, path));
    const roots = [await realpath(this.folder), ...(this.#options.readable ?? [])];
    if (!roots.some((root) => isWithin(root, real))) throw new Error(refusals.outside(path));
    return real;
  }

  /** The path of a file that may be changed. */
  async #pathOfFile(path: string): Promise<string> {
    const root = await realpath(this.folder);
    const real = await this.resolve(path);
    if (!isWithin(root, real)) throw new Error(refusals.outside(path));
    if (isGitData(relative(root, real))) throw new Error(refusals.gitData(path));
    if ((await this.stat(path))?.kind === "folder") throw new Error(refusals.folder(path));
    return real;
  }

  /** Goes through a command, so that its limit holds whatever becomes of the path meanwhile. */
  async #change(path: string, command: string[], stdin: Uint8Array = new Uint8Array()): Promise<void> {
    const { exitCode, stderr } = await this.#start(
      command,
      { cwd: this.folder, env: { PATH: process.env["PATH"]! } },
      { stdin },
    );
    if (exitCode !== 0) throw new Error(refusals.failed(path, Buffer.from(stderr).toString().trim()));
  }

  async #start(
    command: string[],
    { cwd, env }: { cwd: string; env: Environment },
    options: Omit<CommandOptions, "cwd" | "readOnly">,
  ): Promise<CommandEnd> {
    const limit = this.#options.access === "full" ? null : await writeLimit();
    // Bubblewrap ends with this process and takes everything along.
    const guarded = limit === "bwrap" ? command : ["/bin/sh", "-c", GUARDED, "sh", ...command];
    const allowance = limit && (await this.#allow());
    const [program, ...args] = allowance ? limitedCommand(limit, allowance, guarded) : guarded;
    const stop = limit === "bwrap" ? endGroup : endTree;
    try {
      return await runProcess({ program: program!, args, env: { ...env, ...allowance?.env }, cwd, stop }, options);
    } finally {
      // Bubblewrap can only keep a command from files that are there.
      if (limit === "bwrap") for (const path of allowance!.git.forbidden) await rm(path, { force: true });
      if (allowance) await this.#putLinksBack(limit!, allowance);
    }
  }

  /** Under the limit as well, since another command may be changing the folders on the way. */
  async #putLinksBack(limit: WriteLimit, allowance: Writable & { hidden: string[] }): Promise<void> {
    const putting = await puttingLinksBack(allowance.git, allowance.links);
    if (!putting) return;
    const [program, ...args] = limitedCommand(limit, allowance, putting.command);
    const env = { PATH: process.env["PATH"]! };
    const { exitCode, stderr } = await runProcess({ program: program!, args, env, stop: endGroup }, putting);
    if (exitCode !== 0) throw new Error(refusals.failed(".git", Buffer.from(stderr).toString().trim()));
  }

  async #allow(): Promise<Writable & { hidden: string[] }> {
    this.#writable ??= this.#findWritable();
    return { ...(await this.#writable), hidden: await this.#hidden() };
  }

  /** Looked for each time, since Docker may have started meanwhile. */
  async #hidden(): Promise<string[]> {
    const { environment, hidden = [] } = this.#options;
    return [...(await unlimitedHelpers(environment)), ...hidden];
  }

  async #findWritable(): Promise<Writable> {
    const folder = await realpath(this.folder);
    const [git, shared] = await Promise.all([gitAccessOf(folder), agentFolders(this.#options.environment)]);
    return { folder, git, links: await linksIn(git), ...shared };
  }
}

/** Where a path leads. What does not exist yet lies where its folder leads. */
async function followLinks(absolute: string): Promise<string> {
  const missing: string[] = [];
  for (let current = absolute; ; current = dirname(current)) {
    try {
      return join(await realpath(current), ...missing);
    } catch (error) {
      if (!isMissing(error)) throw error;
      const target = await readlink(current).catch(() => null);
      if (target !== null)
        return join(await followLinks(resolve(await realpath(dirname(current)), target)), ...missing);
      missing.unshift(basename(current));
    }
  }
}

function isWithin(folder: string, path: string): boolean {
  return path === folder || path.startsWith(folder.endsWith("/") ? folder : `${folder}/`);
}

function isMissing(error: unknown): boolean {
  return ["ENOENT", "ENOTDIR"].includes((error as NodeJS.ErrnoException).code!);
}

function endGroup({ pid }: ChildProcess): void {
  kill(-pid!);
}

/** Some programs start others in groups of their own, which must not stay behind when the command is stopped. */
async function endTree(child: ChildProcess): Promise<void> {
  const isRunning = child.exitCode === null && child.signalCode === null;
  const others = isRunning ? await descendantsOf(child.pid!) : [];
  endGroup(child);
  others.forEach(kill);
}

async function descendantsOf(pid: number): Promise<number[]> {
  const { stdout } = await promisify(execFile)("ps", ["-A", "-o", "pid=,ppid="], { maxBuffer: 16 * 1024 * 1024 });
  const processes = stdout
    .trim()
    .split("\n")
    .map((line) => line.trim().split(/\s+/).map(Number) as [number, number]);
  const found = new Set([pid]);
  for (let size = 0; size < found.size; ) {
    size = found.size;
    for (const [child, parent] of processes) if (found.has(parent)) found.add(child);
  }
  return [...found];
}

function kill(pid: number): void {
  try {
    process.kill(pid, "SIGKILL");
  } catch {} // It has ended.
}
