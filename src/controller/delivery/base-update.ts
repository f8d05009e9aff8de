import type { Identity } from "#lib/auth/commit-identity.ts";
import type { Checkpoint } from "../workspace/records.ts";
import type { Fingerprints } from "./fingerprints.ts";
import type { GitWriter } from "./git-writer.ts";
import type { MadeCommit } from "./made-commit.ts";

export type BaseUpdateRequest = {
  git: GitWriter;
  /** The person's repository. */
  repoRoot: string;
  /** The thread's copy of it. */
  copyRoot: string;
  /** What the copy of this repository started with. */
  checkpoint: Checkpoint;
  /** Where the starting contents of the copy lie. */
  objectsRoot: string;
  /** The thread's branch, with the commit that is on record for it. The copy holds just what that has. */
  branch: { name: string; tip: string };
  /** What is merged into it. */
  base: { name: string; sha: string };
  identity: Identity;
  /** The folder of ours in which merges are made, links resolved. */
  scratchRoot: string;
  /** Whether conflicts are brought into the copy, for an agent to resolve. */
  resolveConflicts: boolean;
  /** Puts on record what the copy holds by now. When it fails, all is as before. */
  persist(result: BaseUpdated | BaseConflict): void | Promise<void>;
};

/** The branch is at the merge commit, and the copy holds the same. */
export type BaseUpdated = {
  status: "updated";
  commit: MadeCommit;
  baseSha: string;
  checkpoint: Checkpoint;
  fingerprints: Fingerprints;
};

/** The copy holds the merge with its conflicts. The branch is where it was: the next commit completes the merge. */
export type BaseConflict = {
  status: "conflict";
  baseSha: string;
  checkpoint: Checkpoint;
  conflicted: string[];
  /** A sentence that names them. */
  output: string;
};

export type BaseUpdateResult =
  | BaseUpdated
  | BaseConflict
  /** There are conflicts, and nothing changed. */
  | { status: "conflict-aborted"; output: string }
  /** Nothing changed. */
  | { status: "failed"; message: string };
