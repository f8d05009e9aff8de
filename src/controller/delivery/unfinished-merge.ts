import { execFile } from "node:child_process";
import { lstatSync, readlinkSync, rmdirSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { promisify } from "node:util";
import { z } from "zod";
import { lookAt } from "../base/paths.ts";
import { blobDigest } from "../workspace/git/blob-digest.ts";
import { checkedOutBranch, commitOf } from "../workspace/git/branch-standing.ts";
import type { GitFile } from "../workspace/git/git-files.ts";
import { pathLines, readCommit, records } from "../workspace/git/git-files.ts";
import type { GitCall, GitResult } from "../workspace/git/git-runner.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import { gitDataOf, guardedEnvironment } from "../workspace/git/guarded-repository.ts";
import { SYMLINK_MODE } from "../workspace/records.ts";
import { entryAt, hasChangedSince } from "./changed-since.ts";
import { changedPaths } from "./checkpoint-move.ts";
import type { GitWriter } from "./git-writer.ts";

/** What has to be known to undo a fast-forward of the person's folder that ended halfway. */
export const mergeNoteSchema = z.object({
  kind: z.literal("merge"),
  repoRoot: z.string(),
  target: z.string(),
  from: z.string(),
  to: z.string(),
  /** By the clock of the disk. */
  startedAt: z.number(),
  /** Keeps programs that the folder names from being started. */
  isGuarded: z.boolean(),
});
export type MergeNote = z.infer<typeof mergeNoteSchema>;

/** Works in the folder that is being restored. */
type Git = (call: Pick<GitCall, "argv" | "input">) => Promise<GitResult>;

const RESTORING = "Putting your files back";
const LOOK_AGAIN_MS = 100;
/** How long another git may take that holds the index. */
export const LOCK_PATIENCE_MS = 5_000;

export async function environmentOf({ isGuarded, repoRoot }: MergeNote): Promise<Record<string, string>> {
  return isGuarded ? guardedEnvironment(repoRoot) : {};
}

/** Ends a merge that a killed process had begun. Git itself may have outlived that one, and goes on. */
export async function settleMerge(git: GitWriter, note: MergeNote): Promise<void> {
  const { from, repoRoot, target, to } = note;
  for (;;) {
    // Asked first: what a git has done by its end shows afterwards.
    const isRunning = await isMerging(to);
    const isDecided = (await commitOf(repoRoot, "HEAD")) !== from || (await checkedOutBranch(repoRoot)) !== target;
    if (isDecided) return;
    if (!isRunning) break;
    await setTimeout(LOOK_AGAIN_MS);
  }
  await removeLock(note);
  await restoreFolder(git, note);
}

async function isMerging(to: string): Promise<boolean> {
  const { stdout } = await promisify(execFile)("ps", ["-A", "-ww", "-o", "args="], { maxBuffer: 67_108_864 });
  return stdout.split("\n").some((line) => line.includes(" merge --ff-only ") && line.includes(to));
}

/** A killed git leaves its lock, and no other could work there since. One that is at work now may hold it, though. */
async function removeLock({ repoRoot, startedAt }: MergeNote): Promise<void> {
  const { gitDir } = await gitDataOf(repoRoot);
  const path = join(gitDir, "index.lock");
  const [index, lock] = [lookAt(join(gitDir, "index")), lookAt(path)];
  if (!lock || lock.mtimeMs < startedAt || !index || index.mtimeMs >= startedAt) return;
  for (const limit = performance.now() + LOCK_PATIENCE_MS; await isGitAtWork(repoRoot); ) {
    if (performance.now() > limit) throw new Error("Another Git is at work in this folder.");
    await setTimeout(LOOK_AGAIN_MS);
  }
  if (lookAt(path)?.ino === lock.ino) await rm(path);
}

/** Git goes to the top of the checkout that it works in. */
async function isGitAtWork(repoRoot: string): Promise<boolean> {
  const listing = promisify(execFile)("lsof", ["-a", "-c", "/^git$/", "-d", "cwd", "-F", "n"]);
  // Without any it ends with 1.
  const { stdout } = await listing.catch((error) => (error.code === 1 ? error : Promise.reject(error)));
  return (stdout as string).split("\n").includes(`n${repoRoot}`);
}

/**
 * Gives the person's folder the files back that a fast-forward has replaced. Those that did not change since it began are
 * as they were, and those that hold neither what the merge writes nor the beginning of that are the person's by now.
 */
async function restoreFolder(writer: GitWriter, note: MergeNote): Promise<void> {
  const { from, repoRoot, startedAt, to } = note;
  const env = await environmentOf(note);
  const git: Git = (call) => writer({ ...call, cwd: repoRoot, env, whole: true });
  const [before, after] = await Promise.all([readCommit(repoRoot, from), readCommit(repoRoot, to)]);
  // These a checkout leaves out, so that a merge writes none either.
  const listed = gitOk(await git({ argv: ["ls-files", "-t", "-z"] }), RESTORING);
  const leftOut = new Set([...records(listed)].flatMap((record) => (record.startsWith("S ") ? [record.slice(2)] : [])));
  const paths = changedPaths(before.files, after.files, []);
  const written = paths.filter((path) => !leftOut.has(path) && hasChangedSince(repoRoot, path, startedAt));
  const present = await presentFiles(git, repoRoot, written, from);
  const replaced: string[] = [];
  for (const path of written) {
    const [old, now, merged] = [before.files.get(path), present.get(path), after.files.get(path)];
    if (isSame(now, old)) continue;
    if (now && !isSame(now, merged) && !(merged && (await isBeginning(git, repoRoot, path, to)))) continue;
    replaced.push(path);
    if (now) await rm(join(repoRoot, path));
  }
  for (const path of replaced) if (!before.files.has(path)) removeEmptyParents(repoRoot, path);

  const stagedSince = async (commit: string) => {
    const argv = ["diff-index", "--cached", "--name-only", "-z", commit, "--"];
    return new Set(records(gitOk(await git({ argv }), RESTORING)));
  };
  const { gitDir } = await gitDataOf(repoRoot);
  const isIndexWritten = (lookAt(join(gitDir, "index"))?.ctimeMs ?? 0) >= startedAt;
  const [sinceOld, sinceMerged] = [await stagedSince(from), await stagedSince(to)];
  const staged = paths.filter((path) => isIndexWritten && sinceOld.has(path) && !sinceMerged.has(path));
  if (staged.length > 0) {
    // It ended between the index and the branch.
    const entries = staged.map((path) => {
      const { mode, blob } = before.files.get(path) ?? { mode: 0, blob: "0".repeat(from.length) };
      return `${mode.toString(8)} ${blob}\t${path}\0`;
    });
    gitOk(await git({ argv: ["update-index", "-z", "--index-info"], input: entries.join("") }), RESTORING);
    const stillLeftOut = staged.filter((path) => leftOut.has(path) && before.files.has(path));
    const argv = ["update-index", "--skip-worktree", "-z", "--stdin"];
    if (stillLeftOut.length > 0) gitOk(await git({ argv, input: stillLeftOut.join("\0") }), RESTORING);
  }
  const missing = replaced.filter((path) => before.files.has(path) && !entryAt(repoRoot, path));
  if (missing.length === 0) return;
  const argv = ["checkout-index", "-z", "--stdin"];
  gitOk(await git({ argv, input: missing.join("\0") }), RESTORING);
}

/** The files that lie at these paths now, as Git would store them. */
async function presentFiles(
  git: Git,
  repoRoot: string,
  paths: readonly string[],
  commit: string,
): Promise<Map<string, GitFile>> {
  const present = new Map<string, GitFile>();
  const files: { path: string; mode: number }[] = [];
  for (const path of paths) {
    const stat = entryAt(repoRoot, path);
    if (stat?.isSymbolicLink()) {
      const target = readlinkSync(join(repoRoot, path), "buffer");
      const blob = blobDigest(target.length, commit).update(target).digest("hex");
      present.set(path, { mode: SYMLINK_MODE, blob });
    } else if (stat?.isFile()) files.push({ path, mode: stat.mode & 0o111 ? 0o100755 : 0o100644 });
  }
  if (files.length === 0) return present;
  const input = pathLines(files.map(({ path }) => path));
  const argv = ["hash-object", "--stdin-paths"];
  const blobs = gitOk(await git({ argv, input }), RESTORING).split("\n");
  for (const [index, { path, mode }] of files.entries()) present.set(path, { mode, blob: blobs[index]! });
  return present;
}

function isSame(one: GitFile | undefined, other: GitFile | undefined): boolean {
  return one?.blob === other?.blob && one?.mode === other?.mode;
}

/** Whether a file is only the beginning of what the merge was writing there. */
async function isBeginning(git: Git, repoRoot: string, path: string, commit: string): Promise<boolean> {
  const full = join(repoRoot, path);
  if (!lstatSync(full).isFile()) return false;
  const argv = ["cat-file", "--filters", `${commit}:${path}`];
  const whole = gitOk(await git({ argv }), RESTORING);
  // It may end within a letter.
  return whole.startsWith((await readFile(full, "utf8")).replace(/\uFFFD+$/, ""));
}

function removeEmptyParents(root: string, path: string): void {
  try {
    for (let folder = dirname(path); folder !== "."; folder = dirname(folder)) rmdirSync(join(root, folder));
  } catch {
    // It holds other files.
  }
}
