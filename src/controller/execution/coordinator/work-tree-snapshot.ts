import { cp, mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { TarnEventData } from "#shared/events/tarn-event.ts";
import { isMissing } from "../../base/paths.ts";
import { prefixInCheckout } from "../../workspace/folders/directory-status.ts";
import { git } from "../../workspace/git/git.ts";
import { findGitData } from "../../workspace/git/git-data.ts";
import { gitDataOf } from "../../workspace/git/guarded-repository.ts";
import { throwawayRepository } from "../../workspace/git/throwaway-repository.ts";

export type FileChange = TarnEventData<"file.changes">["files"][number];

const MOST_CHANGES = 5_000;

/** All files of a folder as they were, tracked or not, in a Git directory of our own. */
export type WorkTreeSnapshot = AsyncDisposable & {
  root: string;
  /** The folder's path in its work tree, empty or ending in "/". */
  prefix: string;
  repository: Repository;
};

/** The folder's own Git data is only read, and no program that its settings name starts: an agent can write those. */
export async function snapshotWorkTree(root: string, signal: AbortSignal): Promise<WorkTreeSnapshot | null> {
  // Each call of git delays the agent that starts beside it, and mostly the folder is the checkout's top.
  const prefix = findGitData(root)?.root === root ? "" : await prefixInCheckout(root);
  if (prefix === null) return null;
  const { gitDir, commonDir } = await gitDataOf(root);

  const scratch = await throwawayRepository();
  try {
    await mkdir(join(scratch.path, "objects/info"));
    await writeFile(join(scratch.path, "objects/info/alternates"), `${join(commonDir, "objects")}\n`);
    await copyIfPresent(join(gitDir, "index"), join(scratch.path, "index"));
    const repository = new Repository(scratch.path, root);
    await repository.add(await repository.differences(signal), signal);
    signal.throwIfAborted();
    return { root, prefix, repository, [Symbol.asyncDispose]: () => scratch[Symbol.asyncDispose]() };
  } catch (error) {
    await scratch[Symbol.asyncDispose]();
    throw error;
  }
}

/** What is different in the folder now, by path from there. The snapshot is then one of the files as they are now. */
export async function changesSince(
  { prefix, repository }: WorkTreeSnapshot,
  signal: AbortSignal,
): Promise<FileChange[]> {
  const differences = await repository.differences(signal);
  if (differences.removed.length + differences.written.length === 0) return [];
  const tree = await repository.writeTree(signal);
  await repository.add(differences, signal);
  const now = await repository.writeTree(signal);
  if (now === tree) return [];
  const diff = (format: string) =>
    repository.git(["diff-tree", "-r", "-z", "--no-renames", `--relative=${prefix}`, format, tree, now], signal);
  const [statuses, counts] = await Promise.all([diff("--name-status"), diff("--numstat")]);
  const lines = new Map<string, { additions: number; deletions: number }>();
  // A binary file has a "-" for each count.
  for (const [, added, deleted, path] of counts.matchAll(/(\d+|-)\t(\d+|-)\t([^\0]+)\0/g))
    lines.set(path!, { additions: Number(added) || 0, deletions: Number(deleted) || 0 });
  return statusPairs(statuses)
    .slice(0, MOST_CHANGES)
    .map(({ status, path }) => ({
      path,
      kind: status === "A" ? "create" : status === "D" ? "delete" : "modify",
      additions: 0,
      deletions: 0,
      ...lines.get(path),
    }));
}

/** Reads what git lists with `--name-status -z`. */
function statusPairs(output: string): { status: string; path: string }[] {
  return Array.from(output.matchAll(/([A-Z])\0([^\0]+)\0/g), ([, status, path]) => ({ status: status!, path: path! }));
}

/** Paths from the folder. */
type Differences = { removed: string[]; written: string[] };

/** The files of a folder, with an index and a store of objects that are ours. */
class Repository {
  readonly #environment: Record<string, string>;
  readonly #root: string;

  constructor(scratch: string, root: string) {
    this.#environment = { GIT_INDEX_FILE: join(scratch, "index"), GIT_OBJECT_DIRECTORY: join(scratch, "objects") };
    this.#root = root;
  }

  /** Where the folder's files are not as they were stored. */
  async differences(signal: AbortSignal): Promise<Differences> {
    const known = await this.git(
      ["diff-files", "-z", "--name-status", "--relative", "--ignore-submodules=dirty"],
      signal,
    );
    const changed = statusPairs(known);
    const others = (await this.git(["ls-files", "-z", "--others", "--exclude-standard"], signal)).split("\0");
    return {
      removed: changed.filter(({ status }) => status === "D").map(({ path }) => path),
      written: [
        ...changed.filter(({ status }) => status !== "D").map(({ path }) => path),
        // A folder is a repository of its own.
        ...others.filter((path) => path && !path.endsWith("/")),
      ],
    };
  }

  /**
   * Stores the files as they are now. `git add` would do it in one step, but it starts a git with the settings of each
   * submodule, and fails over a new repository inside the folder that has no commit yet.
   */
  async add({ removed, written }: Differences, signal: AbortSignal): Promise<void> {
    const update = async (options: string[], files: string[]) => {
      if (files.length > 0) await this.git(["update-index", ...options, "-z", "--stdin"], signal, files.join("\0"));
    };
    await update(["--force-remove"], removed);
    await update(["--add", "--remove", "--replace"], written);
  }

  /** The Git tree that holds the files as they were stored. */
  async writeTree(signal: AbortSignal): Promise<string> {
    return (await this.git(["write-tree"], signal)).trim();
  }

  git(argv: readonly string[], signal: AbortSignal, input = ""): Promise<string> {
    // What is stored lives as long as the run, so that compressing it is not worth the time.
    return git(this.#root, ["-c", "core.looseCompression=0", ...argv], { env: this.#environment, signal, input });
  }
}

async function copyIfPresent(from: string, to: string): Promise<void> {
  try {
    // The times are what tells Git which files it has to read again.
    await cp(from, to, { preserveTimestamps: true });
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
}
