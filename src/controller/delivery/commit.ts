import type { DeliveryCommit } from "#ipc/delivery.ts";
import type { ExclusionReason } from "#ipc/workspace.ts";
import type { CommitMessage } from "#lib/agent-runs/commit-message.ts";
import type { Identity } from "#lib/auth/commit-identity.ts";
import type { Checkpoint } from "../workspace/records.ts";
import type { Fingerprints } from "./fingerprints.ts";
import type { GitWriter } from "./git-writer.ts";

/** A merge from the thread's base that had conflicts, to be completed with what the copy holds now. */
export type PendingMerge = {
  /** The commit that is merged in. */
  sha: string;
  message: string;
  conflicted: readonly string[];
};

export type CommitRequest = {
  git: GitWriter;
  /** The person's repository. */
  repoRoot: string;
  /** The thread's copy of it. */
  copyRoot: string;
  /** The whole copy, where it holds several repositories. */
  wholeCopy?: string;
  /** What the copy of this repository started with. */
  checkpoint: Checkpoint;
  /** The paths that the copy changed since. */
  changed: readonly string[];
  /** The paths that the branch's commits already hold. */
  committed: readonly string[];
  /** The thread's branch, with the commit that is on record for it; null before the first one. */
  branch: { name: string; tip: string | null };
  merge?: PendingMerge;
  identity: Identity;
  /** The folder of ours in which commits are made, links resolved. */
  scratchRoot: string;
  /** Writes a message for the beginning of the staged diff, or none. */
  message(diff: string): Promise<CommitMessage | null>;
  fallbackSubject: string;
  /** In place of a written message. */
  given?: CommitMessage;
};

export type SkippedPath = { path: string; reason: ExclusionReason };

export type CommitFile = DeliveryCommit["files"][number];

/** What a commit changed against its first parent. */
export type CommitStats = { files: CommitFile[]; additions: number; deletions: number };

export type CommitResult =
  | {
      status: "refused";
      reason: "missing-base" | "branch-moved" | "checked-out" | "unresolved";
      message: string;
    }
  | { status: "no-changes"; skipped: SkippedPath[]; fingerprints: Fingerprints }
  | { status: "hook-failed"; blockedBy: string; fixable: boolean; output: string }
  | ({
      status: "committed";
      sha: string;
      parent: string;
      /** As Git stores it: a hook may have changed it. */
      message: string;
      skipped: SkippedPath[];
      fingerprints: Fingerprints;
    } & CommitStats);
