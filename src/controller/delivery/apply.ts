import type { ApplyResult, ConfirmedApplyEntry } from "#ipc/delivery.ts";
import type { ApplyPlanEntry } from "#ipc/workspace.ts";
import type { Checkpoint } from "../workspace/records.ts";

export type ApplyRequest = {
  /** The person's folder, which has no repository. */
  folderRoot: string;
  /** The thread's copy of it. */
  copyRoot: string;
  /** What the copy started with. */
  checkpoint: Pick<Checkpoint, "files">;
  /** As it was just made. */
  plan: readonly ApplyPlanEntry[];
  confirmed: readonly ConfirmedApplyEntry[];
  /** The folder of ours in which this leaves a note while it writes, links resolved. */
  scratchRoot: string;
};

export type Applied = Pick<ApplyResult, "applied" | "skipped">;
