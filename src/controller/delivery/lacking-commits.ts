import { git } from "../workspace/git/git.ts";
import { Remembered } from "../workspace/git/remembered.ts";
import { pathsBetween } from "./changed-files.ts";
import type { ThreadWork } from "./dropped-base.ts";
import { droppedBase } from "./dropped-base.ts";
import { droppedSides } from "./dropped-sides.ts";
import { baseTarget } from "./merge.ts";

/** What a target lacks of a thread's commits. */
export type LackingCommits = {
  /** The newest commit that both have. */
  common: string;
  /** The target has dropped the commit below them, so that they can't go there as they are. */
  isBaseDropped: boolean;
  count: number;
  /** The files that they change. */
  paths: string[];
  /** Those in which they would undo newer work of the target's. */
  undone: string[];
};

const known = new Remembered<LackingCommits>();

/** Null when there is no such target. */
export async function lackingCommits(work: ThreadWork): Promise<LackingCommits | null> {
  const { repoRoot, target, tip } = work;
  const head = (await baseTarget(repoRoot, target, true))?.head;
  return head ? known.get([repoRoot, target, head, tip], () => read(work, head)) : null;
}

async function read(work: ThreadWork, head: string): Promise<LackingCommits> {
  const { repoRoot, tip } = work;
  const common = (await git(repoRoot, ["merge-base", head, tip], { codes: [1] })).trim();
  const dropped = await droppedBase(work);
  // Merges bring the thread up to date, and are no work of its own.
  const range = dropped ? ["--no-merges", `${dropped.from}..${tip}`] : [`${head}..${tip}`];
  return {
    common,
    isBaseDropped: dropped !== null,
    count: Number(await git(repoRoot, ["rev-list", "--count", ...range])),
    paths: await pathsBetween(repoRoot, dropped?.from ?? common, tip),
    undone: dropped ? [] : await droppedSides(repoRoot, head, tip),
  };
}
