import { sentenceOf } from "../base/sentence-of.ts";
import { commitOf } from "../workspace/git/branch-standing.ts";
import type { GitResult } from "../workspace/git/git-runner.ts";
import type { GitWriter } from "./git-writer.ts";
import { Unfinished } from "./unfinished.ts";
import type { MergeNote } from "./unfinished-merge.ts";
import { environmentOf, settleMerge } from "./unfinished-merge.ts";

export type FastForward = Omit<MergeNote, "kind" | "startedAt"> & {
  git: GitWriter;
  /** The folder of ours in which this leaves a note while it writes, links resolved. */
  scratchRoot: string;
};

/** Ignored files count, and the person's own changes are never put aside, not even for a moment. */
const FAST_FORWARD = ["merge", "--ff-only", "--no-autostash", "--no-edit", "--quiet", "--no-overwrite-ignore"];

/**
 * Moves the branch that is checked out, with the files of the person's folder. Null when it got there; else what Git said,
 * and how the files are now. Without room on the disk Git stops among them, so they are put back then.
 */
export async function fastForward({
  git,
  scratchRoot,
  ...move
}: FastForward): Promise<{ result: GitResult; files: string } | null> {
  const { repoRoot, to } = move;
  await using unfinished = await Unfinished.begin(scratchRoot);
  const note: MergeNote = { kind: "merge", ...move, startedAt: Date.now() };
  await unfinished.note(note);
  const result = await git({ argv: [...FAST_FORWARD, to], cwd: repoRoot, env: await environmentOf(note) });
  // Also when a hook that runs after the merge took too long.
  if ((await commitOf(repoRoot, "HEAD")) === to) return null;
  try {
    await unfinished.end(() => settleMerge(git, note));
    return { result, files: "Nothing was forced." };
  } catch (error) {
    const reason = sentenceOf(error, "Git gave no reason.");
    return {
      result,
      files: `Files that it had replaced by then could not be put back: ${reason} Tarnwick puts them back when it starts next.`,
    };
  }
}
