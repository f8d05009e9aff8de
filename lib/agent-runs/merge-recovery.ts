/** What the person reads of a merge that does not land at once. */
export const MERGE_RECOVERY_MESSAGES = {
  resolving: (target: string) =>
    `Merge conflicts are being resolved in this thread. Tarn will merge into ${target} automatically once they are.`,
  unresolved: (target: string) =>
    `Merge conflicts with ${target} are in this thread, and no run is resolving them. Merge again to have an agent do that, or ask for it in the thread.`,
  conflicts: (detail: string) => `Updating from base hit conflicts. ${detail}`,
  updateFailed: (detail: string) => `Could not update from base automatically. ${detail}`,
  movedAgain: (target: string) => `Updated from base, but ${target} moved again before the merge landed. Merge again.`,
};

type BaseUpdate<Updated> =
  | { status: "updated"; value: Updated }
  | { status: "conflict"; message: string }
  | { status: "failed"; message: string };

/** The steps of a merge, and what its outcomes mean. */
export type MergePorts<Outcome, Updated> = {
  /** Merges once: onto the first target, or onto what the thread was brought up to date with. */
  merge(updated?: Updated): Promise<Outcome>;
  /** The merge was refused since its target has moved on. */
  isBehind(outcome: Outcome): boolean;
  /** The same for the second merge, where that tells it in another way. */
  movedAgain?(outcome: Outcome): boolean;
  /** What the merge lands on, by its name. */
  target(outcome: Outcome): string;
  updateFromBase(outcome: Outcome): Promise<BaseUpdate<Updated>>;
  /** Has a run resolve the conflicts, and gives its id. A merge that nobody asked for goes without. */
  resolveConflict?(conflict: string, outcome: Outcome): Promise<string>;
};

export type MergeResult<Outcome> =
  | { status: "landed"; outcome: Outcome }
  | { status: "resolving"; resolutionRunId: string; message: string }
  | { status: "update-failed"; message: string };

/** Merges, and when the target has moved on, does so once more after bringing the thread up to date with it. */
export async function mergeWithRecovery<Outcome, Updated>(
  ports: MergePorts<Outcome, Updated>,
): Promise<MergeResult<Outcome>> {
  const { conflicts, movedAgain, resolving, updateFailed } = MERGE_RECOVERY_MESSAGES;
  const first = await ports.merge();
  if (!ports.isBehind(first)) return { status: "landed", outcome: first };

  const update = await ports.updateFromBase(first);
  if (update.status === "failed") return { status: "update-failed", message: updateFailed(update.message) };
  if (update.status === "conflict") {
    if (!ports.resolveConflict) return { status: "update-failed", message: conflicts(update.message) };
    const resolutionRunId = await ports.resolveConflict(update.message, first);
    return { status: "resolving", resolutionRunId, message: resolving(ports.target(first)) };
  }

  const second = await ports.merge(update.value);
  const hasMoved = (ports.movedAgain ?? ports.isBehind)(second);
  if (hasMoved) return { status: "update-failed", message: movedAgain(ports.target(first)) };
  return { status: "landed", outcome: second };
}
