import { z } from "zod";
import { checkedOutAt } from "./folder-checks.ts";
import type { GitWriter } from "./git-writer.ts";
import { guardedWriter } from "./guarded-writer.ts";
import { Landing } from "./landing.ts";

const branchMoveSchema = z.object({
  repoRoot: z.string(),
  name: z.string(),
  from: z.string(),
  to: z.string(),
});
type BranchMove = z.infer<typeof branchMoveSchema>;

/** What has to be known to undo an update of a thread from its base. */
export const updateNoteSchema = z.object({
  kind: z.literal("update"),
  copyRoot: z.string(),
  /** What the copy counts as its start once the update is on record. */
  head: z.string(),
  paths: z.array(z.object({ path: z.string(), isNew: z.boolean() })),
  /** Null when the branch stays where it is. */
  move: branchMoveSchema.nullable(),
});
export type UpdateNote = z.infer<typeof updateNoteSchema>;

export function moveBranch(git: GitWriter, { repoRoot, name, from, to }: BranchMove, reason: string) {
  const argv = ["update-ref", "--create-reflog", "-m", reason, `refs/heads/${name}`, to, from];
  return git({ argv, cwd: repoRoot });
}

export async function undoUpdate(git: GitWriter, { copyRoot, move, paths }: UpdateNote, folder: string): Promise<void> {
  await new Landing({ copyRoot, folder, paths }).undo();
  if (!move) return;
  const { name, repoRoot, from, to } = move;
  // Whoever moved or checked out the branch meanwhile is told at the next commit or merge.
  if (await checkedOutAt(git, repoRoot, name)) return;
  // It may be the next start that does this.
  const guarded = guardedWriter(git, repoRoot);
  await moveBranch(guarded, { repoRoot, name, from: to, to: from }, "tarnwick: undo update from base");
}
