/*
 * Reads one recorded commit of a thread from the person's repository and gives its files, diffs
 * and contents. `CommitInspection.open` is the only way in: it checks the commit against the
 * records and the repository, then lists the changed files once. `diff` and `fileContent` look up
 * a given path in that list before they ask git for anything. Both compare the commit with its
 * first parent and answer with a kind of result when something is too large.
 */
import { stat } from "node:fs/promises";
import { join } from "node:path";
import type { CommitFile, CommitFileContent } from "#ipc/delivery.ts";
import { DELIVERY_LIMITS } from "#ipc/delivery.ts";
import type { CommitDiffPayload } from "#shared/delivery/commit-diff.ts";
import { WORKSPACE_PATH_MAX } from "#shared/workspace/paths.ts";
import type { Delivery } from "../storage/delivery/delivery.ts";
import { committedSide } from "../workspace/files/file-diff.ts";
import { FittingPatch } from "../workspace/folders/fitting-patch.ts";
import { commitOf } from "../workspace/git/branch-standing.ts";
import { git } from "../workspace/git/git.ts";
import { throwawayRepository } from "../workspace/git/throwaway-repository.ts";
import { changedFiles } from "./changed-files.ts";

/**
 * Counted in UTF-8 bytes of the patch, not in characters.
 */
const MAX_DIFF_BYTES = 2_097_152;

export type CommitToInspect = {
  /** The person's repository. */
  repoRoot: string;
  /** What is on record for that repository. */
  delivery: Delivery;
  threadId: string;
  /**
   * The full hash: it is compared literally with what `git merge-base` prints.
   */
  sha: string;
};

/** Shows a commit that a thread made, against its first parent. */
export class CommitInspection {
  /**
   * Each `path` is the name after the commit, or the former name of a deleted file. A renamed file
   * has its earlier name in `oldPath`.
   */
  readonly files: readonly CommitFile[];
  readonly #repoRoot: string;
  readonly #sha: string;
  readonly #parent: string;

  private constructor(repoRoot: string, [parent, sha]: readonly [string, string], files: readonly CommitFile[]) {
    this.#repoRoot = repoRoot;
    this.#parent = parent;
    this.#sha = sha;
    this.files = files;
  }

  static async open({ repoRoot, delivery, threadId, sha }: CommitToInspect): Promise<CommitInspection> {
    const tip = delivery.branch(threadId)?.tipSha;
    if (!tip || !delivery.ownsCommit(threadId, sha))
      throw new Error("This commit is not recorded for this thread and repository.");
    // A commit without a parent has no `^1`, so it ends in the error below as well.
    const parent = (await commitOf(repoRoot, sha)) && (await commitOf(repoRoot, `${sha}^1`));
    if (!parent || !(await commitOf(repoRoot, tip)))
      throw new Error("The delivered commit is no longer available in this repository.");
    // The merge base is the commit itself exactly when the tip is that commit or descends from it.
    // Git exits with 1 and prints nothing if the two share no history, which fails the comparison
    // too.
    if ((await git(repoRoot, ["merge-base", sha, tip], { codes: [1] })).trim() !== sha)
      throw new Error("This commit is not reachable from the thread’s recorded tip.");
    const files = await changedFiles(repoRoot, [parent, sha], { renames: true });
    if (files.length > DELIVERY_LIMITS.commitFiles) throw new Error("This commit has too many files to inspect.");
    // Old names are checked as well, since they are later used to read the parent's side.
    if (!files.every((file) => isReadable(file.path) && isReadable(file.oldPath ?? file.path)))
      throw new Error("The commit contains an unsupported file path.");
    return new CommitInspection(repoRoot, [parent, sha], files);
  }

  /** The diff of all files or of one. Of a large one it has the files that fit, each whole. */
  async diff({
    path,
    ignoreWhitespace = false,
  }: {
    path?: string | undefined;
    ignoreWhitespace?: boolean | undefined;
  }): Promise<CommitDiffPayload> {
    const file = path === undefined ? null : this.#file(path);
    // A rename needs both names: limited to the new one, git would show an added file. With no
    // path the list is empty, which means the whole commit.
    const paths = file ? [file.oldPath ?? file.path, file.path] : [];
    // Holds the patch file, and is disposed of when the method ends, also by an error. Everything
    // that reads the patch must therefore finish before the return.
    await using scratch = await throwawayRepository();
    const output = join(scratch.path, "patch");
    // The person's settings can name programs that make or convert diffs; two of these options
    // keep git from running them.
    const options = ["-r", "--patch", "--find-renames", "--no-ext-diff", "--no-textconv", `--output=${output}`];
    if (ignoreWhitespace) options.push("--ignore-all-space");
    // Names that are not ASCII are shown as they are.
    const argv = ["-c", "core.quotePath=false", "diff-tree", ...options, this.#parent, this.#sha, "--", ...paths];
    // Takes paths literally. Otherwise a file named `a*` would bring in the diff of `ab` too.
    await git(this.#repoRoot, argv, { env: { GIT_LITERAL_PATHSPECS: "1" } }).catch((cause) => {
      throw new Error("The delivered commit diff is no longer available.", { cause });
    });

    const patch = new FittingPatch(MAX_DIFF_BYTES, Buffer.byteLength);
    await patch.take(output);
    const { size } = await stat(output);
    const totalFiles = file ? 1 : this.files.length;
    // No files without truncation is another case: whitespace was ignored and nothing else
    // changed, which gives an empty text.
    if (patch.truncated && patch.files === 0) return { kind: "too-large", size, limit: MAX_DIFF_BYTES, totalFiles };
    return {
      kind: "text",
      diff: patch.text,
      reviewKey: this.#sha,
      truncated: patch.truncated,
      totalBytes: size,
      shownBytes: patch.length,
      totalFiles,
      shownFiles: patch.files,
    };
  }

  async fileContent(path: string): Promise<CommitFileContent> {
    const { oldPath, binary } = this.#file(path);
    if (binary) return { kind: "not-found" };
    // An added file has no `oldPath`, so its own path is looked up in the parent, where it is
    // absent.
    const [before, after] = await Promise.all([
      committedSide(this.#repoRoot, oldPath ?? path, this.#parent),
      committedSide(this.#repoRoot, path, this.#sha),
    ]);
    const [oldContent, newContent] = [before, after].map((side) => side?.content ?? null);
    // One side that is too large decides for both, as half a comparison is not given.
    if (oldContent === "too-large" || newContent === "too-large") return { kind: "too-large" };
    // The sides are objects here, so an empty file still counts as present; only null on both
    // sides means that there is nothing.
    if (oldContent === "binary" || newContent === "binary" || (!oldContent && !newContent))
      return { kind: "not-found" };
    return { kind: "text", oldContent: oldContent?.text ?? null, newContent: newContent?.text ?? null };
  }

  /**
   * Finds a renamed file by its new name only; the old one throws.
   */
  #file(path: string): CommitFile {
    const file = this.files.find((file) => file.path === path);
    if (!file) throw new Error("This file is not changed by the selected commit.");
    return file;
  }
}

function isReadable(path: string): boolean {
  // Splitting at slashes also turns down a leading, trailing or double slash, as each leaves an
  // empty name: `a//b` gives `a`, an empty name and `b`.
  return path.length <= WORKSPACE_PATH_MAX && !path.split("/").some((name) => ["", ".", ".."].includes(name));
}
