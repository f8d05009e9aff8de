import { execFile } from "node:child_process";
import { cp, mkdir, writeFile } from "node:fs/promises";
import { devNull } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import type { TarnEventData } from "#shared/events/tarn-event.ts";
import { baseEnv } from "../../delivery/git-writer.ts";
import { isInCheckout } from "../../workspace/directory-status.ts";
import { git } from "../../workspace/git.ts";
import { isMissing } from "../../workspace/paths.ts";
import type { ThrowawayRepository } from "../../workspace/throwaway-repository.ts";
import { throwawayRepository } from "../../workspace/throwaway-repository.ts";

export type FileChange = TarnEventData<"file.changes">["files"][number];

const MOST_CHANGES = 5_000;

/** All files of a folder as they were, tracked or not, in a Git directory of our own. */
export type WorkTreeSnapshot = AsyncDisposable & {
  root: string;
  /** The folder's path in its work tree, empty or ending in "/". */
  prefix: string;
  /** The Git tree that holds the files. */
  tree: string;
  repository: Repository;
};

/** The folder's own Git data is only read, and no program that its settings name starts: an agent can write those. */
export async function snapshotWorkTree(root: string, signal: AbortSignal): Promise<WorkTreeSnapshot | null> {
  if (!(await isInCheckout(root))) return null;
  const paths = ["index", "objects", "info/exclude"].flatMap((path) => ["--git-path", path]);
  const answer = await git(root, ["rev-parse", "--show-toplevel", "--show-prefix", "--path-format=absolute", ...paths]);
  const [top, prefix, index, objects, exclude] = answer.split("\n") as [string, string, string, string, string];

  const scratch = await throwawayRepository();
  try {
    for (const folder of ["info", "objects/info"]) await mkdir(join(scratch.path, folder));
    await writeFile(join(scratch.path, "objects/info/alternates"), `${objects}\n`);
    await copyIfPresent(index, join(scratch.path, "index"));
    await copyIfPresent(exclude, join(scratch.path, "info/exclude"));
    const repository = new Repository(scratch, top, root);
    const tree = await repository.writeTree(signal);
    return { root, prefix, tree, repository, [Symbol.asyncDispose]: () => scratch[Symbol.asyncDispose]() };
  } catch (error) {
    await scratch[Symbol.asyncDispose]();
    throw error;
  }
}

/** What is different in the folder now, by path from there. */
export async function changesSince(
  { prefix, tree, repository }: WorkTreeSnapshot,
  signal: AbortSignal,
): Promise<FileChange[]> {
  const now = await repository.writeTree(signal);
  if (now === tree) return [];
  const diff = (format: string) =>
    repository.git(
      [
        "diff-tree",
        "-r",
        "-z",
        "--no-renames",
        "--no-ext-diff",
        "--no-textconv",
        `--relative=${prefix}`,
        format,
        tree,
        now,
      ],
      signal,
    );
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

/** The files of a folder, as a Git directory sees them that has no settings. */
class Repository {
  readonly #environment: NodeJS.ProcessEnv;
  readonly #root: string;

  constructor(scratch: ThrowawayRepository, top: string, root: string) {
    this.#environment = { ...baseEnv(process.env), ...scratch.environmentFor(top) };
    this.#root = root;
  }

  /**
   * Stores the folder's files and gives their tree. `git add` would do it in one step, but it starts a git with the
   * settings of each submodule, and fails over a new repository inside the folder that has no commit yet.
   */
  async writeTree(signal: AbortSignal): Promise<string> {
    const known = await this.git(
      ["diff-files", "-z", "--name-status", "--relative", "--ignore-submodules=dirty"],
      signal,
    );
    const changed = statusPairs(known);
    const others = (await this.git(["ls-files", "-z", "--others", "--exclude-standard"], signal)).split("\0");
    const update = async (options: string[], files: string[]) => {
      if (files.length > 0) await this.git(["update-index", ...options, "-z", "--stdin"], signal, files.join("\0"));
    };
    await update(
      ["--force-remove"],
      changed.filter(({ status }) => status === "D").map(({ path }) => path),
    );
    await update(
      ["--add", "--remove", "--replace"],
      [
        ...changed.filter(({ status }) => status !== "D").map(({ path }) => path),
        // A folder is a repository of its own.
        ...others.filter((path) => path && !path.endsWith("/")),
      ],
    );
    return (await this.git(["write-tree"], signal)).trim();
  }

  async git(argv: readonly string[], signal: AbortSignal, input = ""): Promise<string> {
    // What is stored lives as long as the run, so that compressing it is not worth the time.
    const settings = ["core.fsmonitor=false", `core.hooksPath=${devNull}`, "core.looseCompression=0"];
    const running = promisify(execFile)("git", [...settings.flatMap((setting) => ["-c", setting]), ...argv], {
      cwd: this.#root,
      env: this.#environment,
      signal,
      killSignal: "SIGKILL",
      maxBuffer: Number.POSITIVE_INFINITY,
    });
    // Git may end without reading all of its input; its exit code tells whether that is a failure.
    running.child.stdin!.on("error", () => {});
    running.child.stdin!.end(input);
    return (await running).stdout;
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
