import { hash } from "node:crypto";
import { mkdir, mkdtemp, rm, rmdir, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { isClosed, lstatIfPresent } from "../../base/paths.ts";
import { LinkTargets } from "../folders/link-targets.ts";
import type { SourceFile } from "../folders/source-look.ts";
import { identityOf, SourceLook } from "../folders/source-look.ts";
import { blobDigest } from "../git/blob-digest.ts";
import { checkOutFiles } from "../git/commit-files.ts";
import { steersCheckout } from "../git/git-files.ts";
import { filteredFiles } from "../git/own-filters.ts";
import type { Checkpoint, FileVersion } from "../records.ts";
import { SYMLINK_MODE } from "../records.ts";
import { workspacePathOf } from "../repo-paths.ts";
import type { PlannedFile, RepositoryPlan } from "./copy-plan.ts";
import { CopyThreads } from "./copy-threads.ts";
import type { CopyResult } from "./file-copier.ts";

const FILTERED = "Only your repository’s own filter can read it, and your folder has another version.";
const DOUBLED = "This disk takes its name for that of another file.";

/** An earlier copy, whose contents serve again where they are the same. */
export type CopyBase = { objectsPath: string; checkpoint: Pick<Checkpoint, "files" | "gitBlobs"> };

export type FolderCopyOptions = {
  filesPath: string;
  /** Where the contents are kept, each under its hash. */
  objectsPath: string;
  base: CopyBase | null;
  signal: AbortSignal | undefined;
};

/** What became of a planned file. */
export type CopiedFile = {
  path: string;
  isTracked: boolean;
  /** Null when the copy has no such file. */
  version: FileVersion | null;
  /** The Git object with the same content, as far as that is known. */
  blob: string | null;
  /** Why it was left out. */
  problem: string | null;
};

type Placed = { file: PlannedFile; result: CopyResult };

/** A copy in the making, which can catch up with a source that changes meanwhile. */
export class FolderCopy implements AsyncDisposable {
  readonly #options: FolderCopyOptions;
  readonly #threads: CopyThreads;
  /** By the path in the copy. */
  readonly #placed = new Map<string, Placed>();

  constructor(options: FolderCopyOptions) {
    const { filesPath, objectsPath, base } = options;
    this.#options = options;
    this.#threads = new CopyThreads({ filesPath, objectsPath, knownObjectsPath: base?.objectsPath ?? null });
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.#threads[Symbol.asyncDispose]();
  }

  /**
   * Makes the copy what is planned, as that is now. Gives the files that have to be looked at again: they changed and were
   * planned as Git has them, or they changed while they were read. The last time, those that Git does not track are taken
   * as they are just then.
   */
  async update(plans: readonly RepositoryPlan[], { isLast = false } = {}): Promise<string[]> {
    const unsettled = await this.#removeOutdated(plans);
    for (const plan of plans) {
      const missing = plan.files.filter((file) => !this.#placed.has(pathInCopy(plan, file)));
      const inFolder = missing.filter((file) => file.isInFolder);
      await this.#copy(plan, inFolder, plan.repo.path, { isLast });
      const inCommit = missing.filter((file) => !file.isInFolder);
      if (inCommit.length > 0) await this.#copyFromCommit(plan, inCommit);
      const paths = inFolder.map((file) => pathInCopy(plan, file));
      unsettled.push(...paths.filter((path) => this.#placed.get(path)!.result.kind === "moving"));
    }
    return unsettled;
  }

  /** Removes what is no longer planned, or no longer what it was. Gives the files that were planned as Git has them. */
  async #removeOutdated(plans: readonly RepositoryPlan[]): Promise<string[]> {
    const planned = new Map(
      plans.flatMap((plan) => plan.files.map((file) => [pathInCopy(plan, file), { plan, file }] as const)),
    );
    const look = new SourceLook();
    const slices = new TimeSlices();
    const unsettled: string[] = [];
    for (const [path, placed] of this.#placed) {
      await slices.pause();
      const now = planned.get(path);
      if (now && isUpToDate(placed, now.file, { root: now.plan.repo.path, path: now.file.path }, look)) {
        placed.file = now.file;
        continue;
      }
      this.#placed.delete(path);
      await this.#remove(path);
      if (now?.file.gitFile) unsettled.push(path);
    }
    return unsettled;
  }

  /** Also removes the folders that are empty then: a file may take the place of one. */
  async #remove(path: string): Promise<void> {
    await rm(join(this.#options.filesPath, path), { force: true });
    try {
      for (let folder = dirname(path); folder !== "."; folder = dirname(folder))
        await rmdir(join(this.#options.filesPath, folder));
    } catch {
      // It holds other files.
    }
  }

  /** Copies files that lie below `root`, or that only the base has. */
  async #copy(
    plan: RepositoryPlan,
    files: readonly PlannedFile[],
    root: string | null,
    { isLast = false } = {},
  ): Promise<void> {
    const tasks = files.map((file) => {
      const path = pathInCopy(plan, file);
      const source = root === null ? null : { root, path: file.path };
      const takesMoving = isLast && !isGitTracked(plan, file);
      return { path, source, known: this.#known(path, file), blob: file.gitFile?.blob ?? null, takesMoving };
    });
    const results = await this.#threads.copy(tasks, this.#options.signal);
    for (const [index, result] of results.entries())
      this.#placed.set(tasks[index]!.path, { file: files[index]!, result });
  }

  async #copyFromCommit(plan: RepositoryPlan, files: readonly PlannedFile[]): Promise<void> {
    const isMissing = (file: PlannedFile) => this.#placed.get(pathInCopy(plan, file))?.result.kind !== "file";
    await this.#copy(
      plan,
      files.filter((file) => this.#known(pathInCopy(plan, file), file)),
      null,
    );
    await this.#copyFiltered(plan, files.filter(isMissing));
    const left = files.filter((file) => isMissing(file) && !this.#isRefused(plan, file));
    if (left.length === 0) return;
    const folder = await mkdtemp(join(dirname(this.#options.filesPath), "commit-"));
    try {
      const wanted = [...left, ...plan.files.filter(({ path }) => steersCheckout(path))];
      const files = new Map(wanted.map(({ path, gitFile }) => [path, gitFile!]));
      await checkOutFiles({ repository: plan.repo.path, files, folder, signal: this.#options.signal });
      await this.#copy(plan, left, folder);
    } finally {
      await rm(folder, { recursive: true });
    }
    const lost = left.find((file) => this.#placed.get(pathInCopy(plan, file))?.result.kind === "absent");
    if (lost) throw new Error(`Git could not get ${lost.path} out of commit ${plan.start.head}.`);
  }

  /** Takes what the repository's own filters make of files from the folder, and leaves out what that does not have. */
  async #copyFiltered(plan: RepositoryPlan, files: readonly PlannedFile[]): Promise<void> {
    const wanted = new Map(files.map(({ path, gitFile }) => [path, gitFile!]));
    const { here, elsewhere } = await filteredFiles(plan.repo.path, wanted);
    await this.#copy(
      plan,
      files.filter(({ path }) => here.has(path)),
      plan.repo.path,
    );
    for (const file of files.filter(({ path }) => elsewhere.has(path)))
      this.#placed.set(pathInCopy(plan, file), { file, result: { identity: null, kind: "refused", reason: FILTERED } });
  }

  #isRefused(plan: RepositoryPlan, file: PlannedFile): boolean {
    return this.#placed.get(pathInCopy(plan, file))?.result.kind === "refused";
  }

  /** The file as the base has it, if its content is the same Git object. */
  #known(path: string, { gitFile, isInFolder }: PlannedFile): FileVersion | null {
    const checkpoint = this.#options.base?.checkpoint;
    if (!checkpoint || !gitFile || checkpoint.gitBlobs[path] !== gitFile.blob) return null;
    const version = checkpoint.files[path] ?? null;
    if (version?.mode === SYMLINK_MODE) return null;
    // Whoever has the file's own mode compares that.
    return isInFolder || version?.mode === checkoutMode(gitFile.mode) ? version : null;
  }

  /** Adds the folders and links, which need all files in their places, and tells what the copy holds then. */
  async finish(plans: readonly RepositoryPlan[]): Promise<CopiedFile[]> {
    const excludedRoots: string[] = [];
    for (const { repo, directories, excludedRoots: roots } of plans) {
      excludedRoots.push(...roots.map((path) => workspacePathOf(repo.dir, path)));
      for (const path of directories ?? []) await mkdir(join(this.#options.filesPath, path), { recursive: true });
    }
    const targets = new LinkTargets(this.#placed, excludedRoots);
    const files: CopiedFile[] = [];
    for (const [path, { file, result }] of this.#placed) {
      const copied = { path, isTracked: file.isTracked, version: null, blob: null, problem: null };
      if (result.kind === "file") files.push({ ...copied, version: result.version, blob: result.blob });
      else if (result.kind === "refused") files.push({ ...copied, problem: result.reason });
      else if (result.kind === "doubled") files.push({ ...copied, problem: DOUBLED });
      else if (result.kind === "link") {
        const problem = targets.problem(path, result.target);
        files.push({ ...copied, problem, ...(!problem && (await this.#link(path, result.target, file))) });
      } else files.push(copied);
    }
    return files;
  }

  async #link(path: string, target: string, { gitFile }: PlannedFile): Promise<Pick<CopiedFile, "version" | "blob">> {
    const { filesPath, objectsPath } = this.#options;
    const full = join(filesPath, path);
    await mkdir(dirname(full), { recursive: true });
    await symlink(target, full);
    const version = { hash: hash("sha256", target), mode: SYMLINK_MODE };
    const object = join(objectsPath, version.hash);
    // A file can have the same content.
    if (!(await lstatIfPresent(object))) await writeFile(object, target, { mode: 0o600 });
    const blob = gitFile && blobDigest(Buffer.byteLength(target), gitFile.blob).update(target).digest("hex");
    return { version, blob: blob === gitFile?.blob ? blob : null };
  }
}

/** A plain folder's files all count as tracked, though nothing tells a state of them that belongs together. */
export function isGitTracked({ repo }: RepositoryPlan, { isTracked }: PlannedFile): boolean {
  return isTracked && repo.kind === "git";
}

function pathInCopy({ repo }: RepositoryPlan, { path }: PlannedFile): string {
  return workspacePathOf(repo.dir, path);
}

function isUpToDate({ file, result }: Placed, now: PlannedFile, source: SourceFile, look: SourceLook): boolean {
  if (file.isInFolder !== now.isInFolder || result.kind === "moving") return false;
  // A commit stays as it is.
  if (!now.isInFolder) return file.gitFile!.blob === now.gitFile!.blob && file.gitFile!.mode === now.gitFile!.mode;
  try {
    const stat = look.at(source);
    return (stat && identityOf(stat)) === result.identity;
  } catch (error) {
    if (isClosed(error)) return result.kind === "refused";
    throw error;
  }
}

/** The permissions that a checkout would give the file. */
function checkoutMode(gitMode: number): number {
  return (gitMode === 0o100755 ? 0o777 : 0o666) & ~process.umask();
}
