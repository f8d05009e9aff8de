import type { CopiedFile } from "../workspace/copies/folder-copy.ts";
import type { GitFile } from "../workspace/git/git-files.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import type { Checkpoint } from "../workspace/records.ts";
import { SYMLINK_MODE } from "../workspace/records.ts";
import type { CheckpointMove } from "./checkpoint-move.ts";
import { changedPaths, doubledPaths, moveCheckpoint, takeOut } from "./checkpoint-move.ts";
import { statCopy } from "./copy-files.ts";
import type { Fingerprints } from "./fingerprints.ts";
import { fileFingerprint, skippedFingerprint } from "./fingerprints.ts";
import { checkedOutAt } from "./folder-checks.ts";
import type { GitWriter } from "./git-writer.ts";
import { Landing, NotNow } from "./landing.ts";
import { Unfinished } from "./unfinished.ts";
import type { UpdateNote } from "./unfinished-update.ts";
import { moveBranch, undoUpdate } from "./unfinished-update.ts";

type Files = ReadonlyMap<string, GitFile>;

export type CopyUpdate = CheckpointMove & {
  git: GitWriter;
  /** What the copy was seen to hold. */
  before: Files;
  /** What it is to hold. */
  after: Files;
  /** When it was looked at, by the clock of its disk. */
  lookedAt: number;
  /** The thread's branch, where that moves with it. */
  move: UpdateNote["move"];
  /** Puts on record what the copy counts as its start, and what its new files look like. */
  persist(update: UpdatedCopy): void | Promise<void>;
};

export type UpdatedCopy = { checkpoint: Checkpoint; fingerprints: Fingerprints };

/** Why a thread's branch stays where it is; null when it can move. */
export async function whyNotMoved(git: GitWriter, repoRoot: string, branch: string): Promise<string | null> {
  const path = await checkedOutAt(git, repoRoot, branch);
  return path && `The branch ${branch} is checked out in ${path}, so it is not updated from here.`;
}

/** Replaces files of a thread's copy by those that Git has. Whenever it fails, all is as before. */
export async function updateCopy(update: CopyUpdate): Promise<UpdatedCopy> {
  const { after, before, checkpoint, copyRoot, git, lookedAt, move, persist, scratchRoot, to } = update;
  const doubled = doubledPaths(copyRoot, before, after);
  const changed = changedPaths(before, after, checkpoint.excludedRoots).filter((path) => !doubled.has(path));

  await using unfinished = await Unfinished.begin(scratchRoot);
  const folder = unfinished.path;
  const wanted = changed.filter((path) => after.has(path));
  const taken = await takeOut({ ...update, files: after, wanted, known: checkpoint, folder });
  const isNew = new Set(taken.filter(({ version }) => version).map(({ path }) => path));
  const paths = [
    ...changed.filter((path) => !isNew.has(path)).map((path) => ({ path, isNew: false })),
    ...changed.filter((path) => isNew.has(path)).map((path) => ({ path, isNew: true })),
  ];
  const moved = await moveCheckpoint(update, taken);
  for (const path of doubled) if (Object.hasOwn(moved.files, path)) moved.files[path] = null;
  const fingerprints = {
    ...Object.fromEntries(changed.map((path) => [path, null])),
    ...fingerprintsOf(Landing.newFiles(folder), taken),
  };

  const whileOut = move && (await whyNotMoved(git, move.repoRoot, move.name));
  if (whileOut) throw new NotNow(whileOut);
  const note: UpdateNote = { kind: "update", copyRoot, head: to, paths, move };
  await unfinished.note(note);
  try {
    if (move) gitOk(await moveBranch(git, move, "tarnwick: update from base"), `Moving ${move.name}`);
    await new Landing({ copyRoot, folder, paths }).land({ lookedAt });
    const updated = { checkpoint: moved, fingerprints };
    await persist(updated);
    return updated;
  } catch (error) {
    await unfinished.end(() => undoUpdate(git, note, folder));
    throw error;
  }
}

function fingerprintsOf(folder: string, taken: readonly CopiedFile[]): Fingerprints {
  return Object.fromEntries(
    taken.flatMap(({ path, version }) => {
      if (!version) return [];
      const isLink = version.mode === SYMLINK_MODE;
      return [
        [path, isLink ? skippedFingerprint(statCopy(folder, path)) : fileFingerprint(version.hash, version.mode)],
      ];
    }),
  );
}
