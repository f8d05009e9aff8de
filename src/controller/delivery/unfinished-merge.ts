import { execFile } from "node:child_process";
import type { Stats } from "node:fs";
import { lstatSync, readlinkSync, rmdirSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { promisify } from "node:util";
import { z } from "zod";
import { lookAt } from "../base/paths.ts";
import { blobDigest } from "../workspace/git/blob-digest.ts";
import { commitOf } from "../workspace/git/branch-standing.ts";
import { lookInside } from "../workspace/git/file-content.ts";
import { git as inspect } from "../workspace/git/git.ts";
import type { GitFile } from "../workspace/git/git-files.ts";
import { pathLines, readCommit, records } from "../workspace/git/git-files.ts";
import type { GitCall, GitResult } from "../workspace/git/git-runner.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import { gitDataOf, guardedEnvironment } from "../workspace/git/guarded-repository.ts";
import { SYMLINK_MODE } from "../workspace/records.ts";
import { changedPaths } from "./checkpoint-move.ts";
import type { GitWriter } from "./git-writer.ts";

/** What has to be known to undo a fast-forward of the person's folder that ended halfway. */
export const mergeNoteSchema = z.object({
  kind: z.literal("merge"),
  repoRoot: z.string(),
  target: z.string(),
  from: z.string(),
  to: z.string(),
  startedAt: z.number(),
  /** Keeps programs that the folder names from being started. */
  isGuarded: z.boolean(),
});
export type MergeNote = z.infer<typeof mergeNoteSchema>;

/** Works in the folder that is being restored. */
type Git = (call: Pick<GitCall, "argv" | "input">) => Promise<GitResult>;

const RESTORING = "Putting your files back";
const LOOK_AGAIN_MS = 100;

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

async function checkedOutBranch(repoRoot: string): Promise<string> {
  return (await inspect(repoRoot, ["symbolic-ref", "-q", "--short", "HEAD"], { codes: [1] })).trim();
}

async function isMerging(to: string): Promise<boolean> {
  const { stdout } = await promisify(execFile)("ps", ["-A", "-ww", "-o", "args="], { maxBuffer: 67_108_864 });
  return stdout.split("\n").some((line) => line.includes(" merge --ff-only ") && line.includes(to));
}

/** A killed git leaves its lock, and no other could work there since. */
async function removeLock({ repoRoot, startedAt }: MergeNote): Promise<void> {
  const { gitDir } = await gitDataOf(repoRoot);
  const [index, lock] = ["index", "index.lock"].map((name) => lookAt(join(gitDir, name)));
  if (lock && lock.mtimeMs >= startedAt && index && index.mtimeMs < startedAt) await rm(join(gitDir, "index.lock"));
}

/**
 * Gives the person's folder the files back that a fast-forward has replaced. Those that hold neither what the merge writes
 * nor the beginning of that are the person's by now, and stay.
 */
async function restoreFolder(writer: GitWriter, note: MergeNote): Promise<void> {
  const { from, repoRoot, to } = note;
  const env = await environmentOf(note);
  const git: Git = (call) => writer({ ...call, cwd: repoRoot, env, whole: true });
  const [before, after] = await Promise.all([readCommit(repoRoot, from), readCommit(repoRoot, to)]);
  const paths = changedPaths(before.files, after.files, []);
  const present = await presentFiles(git, repoRoot, paths, from);
  const replaced: string[] = [];
  for (const path of paths) {
    const [old, now, merged] = [before.files.get(path), present.get(path), after.files.get(path)];
    if (isSame(now, old)) continue;
    if (now && !isSame(now, merged) && !(merged && (await isBeginning(git, repoRoot, path, to)))) continue;
    replaced.push(path);
    if (now) await rm(join(repoRoot, path));
  }
  for (const path of replaced) if (!before.files.has(path)) removeEmptyParents(repoRoot, path);

  const staged = gitOk(await git({ argv: ["diff-index", "--cached", "--name-only", "-z", from, "--"] }), RESTORING);
  const isStaged = new Set(records(staged));
  if (paths.some((path) => isStaged.has(path))) {
    // It was killed between the index and the branch.
    const entries = paths.map((path) => {
      const { mode, blob } = before.files.get(path) ?? { mode: 0, blob: "0".repeat(from.length) };
      return `${mode.toString(8)} ${blob}\t${path}\0`;
    });
    const argv = ["update-index", "-z", "--index-info"];
    gitOk(await git({ argv, input: entries.join("") }), RESTORING);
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

function entryAt(root: string, path: string): Stats | null {
  return lookInside(root, path, (name) => lstatSync(name));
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
