import type { InjectionKey, Ref } from "vue";
import type { PullRequestReading } from "./pull-request-display.ts";

export type CommitEntry = {
  id: string;
  repoId: string;
  sha: string;
  shortSha: string;
  /** All of it; its first line names the commit. */
  message: string;
  merged?: boolean;
  filesChanged: number;
  additions: number;
  deletions: number;
};

/** The merge that took a commit into the project. */
export type MergeRecord = { sha: string; mergedAt: Date };

export type PullRequestEntry = {
  repoId: string;
  number: number;
  url: string;
  ghRepoFullName: string;
  /** What is known of it now. */
  reading: PullRequestReading;
};

/** How the work of a thread leaves it, as the stages show it. */
export type ThreadDelivery = {
  /** By the stage that made them, else by the run whose work they hold. */
  commitsByRun: ReadonlyMap<string, readonly CommitEntry[]>;
  repoNameById: ReadonlyMap<string, string>;
  mergeOf(commit: CommitEntry): MergeRecord | undefined;
  pullRequests: readonly PullRequestEntry[];
  pullRequestsStatus: string | null;
  pullRequestsNeedAttention: boolean;
  /** What is being done with the pull request now. */
  operation: { label: string; failed: boolean } | null;
  /** An update from the base branch that was asked for. */
  pendingBaseUpdate: { stageRunId: string } | null;
  baseUpdateBusy: boolean;
  updateBase?: ((repoId: string) => void) | undefined;
  openCommit?: ((commit: Pick<CommitEntry, "repoId" | "sha">) => void) | undefined;
};

export const threadDeliveryKey: InjectionKey<Readonly<Ref<ThreadDelivery | null>>> = Symbol("tarn.thread-delivery");

/** What the line of a stage says of delivery. */
export type DeliverySummary = {
  commitCount?: number;
  prCount: number;
  prsNeedAttention: boolean;
  prsStatus: string | null;
  prOperationLabel: string | null;
  prOperationFailed: boolean;
};

/** The summary for a stage with these pull requests. Only the latest stage tells of an operation. */
export function deliverySummary(
  delivery: ThreadDelivery,
  prCount: number,
  { commitCount, isLatest }: { commitCount?: number; isLatest: boolean },
): DeliverySummary {
  const operation = isLatest ? delivery.operation : null;
  return {
    ...(commitCount !== undefined && { commitCount }),
    prCount,
    prsNeedAttention: prCount > 0 && delivery.pullRequestsNeedAttention,
    prsStatus: prCount > 0 ? delivery.pullRequestsStatus : null,
    prOperationLabel: operation?.label ?? null,
    prOperationFailed: operation?.failed ?? false,
  };
}
