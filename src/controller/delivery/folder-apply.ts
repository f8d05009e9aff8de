/*
 * Brings a thread's changes that lie in no repository into the person's folder. A plan compares
 * the copy, its checkpoint and the folder; conflicts that the person wants to keep are settled
 * first, then the confirmed entries are written, and last the copy's starting point is moved on.
 * The order matters, because each step works on the plan as the step before it left things. The
 * counting functions at the end use the same planning without writing.
 */
import type { ApplyRequestEntry, ApplyResult } from "#ipc/delivery.ts";
import { DELIVERY_LIMITS } from "#ipc/delivery.ts";
import type { ApplyCounts } from "#ipc/workspace.ts";
import type { Log } from "#lib/log.ts";
import type { DeliveryContext } from "../facade/folder-delivery.ts";
import type { ApplyPlan } from "../workspace/copies/apply-plan.ts";
import { planApply } from "../workspace/copies/apply-plan.ts";
import { changesBeside } from "../workspace/copies/repo-checkpoint.ts";
import type { ListedChanges } from "../workspace/files/changes.ts";
import type { AppliedNote } from "./applied-start.ts";
import { startFromApplied } from "./applied-start.ts";
import { applyConfirmedEntries } from "./apply.ts";
import { DeliveryRefused } from "./delivery-refused.ts";
import type { DeliveryServices } from "./delivery-services.ts";
import { takeFromFolder } from "./kept-files.ts";
import { Unfinished } from "./unfinished.ts";

type FolderApply = {
  controller: Pick<DeliveryServices["controller"], "files" | "workspaces">;
  context: DeliveryContext;
  requested: readonly ApplyRequestEntry[];
  scratchRoot: string;
  log: Log;
};

/** Writes changes that lie in no repository into the person's folder, and has the copy go on from what that has then. */
export async function applyToFolder(options: FolderApply): Promise<ApplyResult> {
  const { controller, context, log, requested, scratchRoot } = options;
  const { root: folderRoot, workspace } = context;
  const { checkpoint, hostPath: copyRoot } = workspace;
  const kept = new Set(requested.filter(({ action }) => action === "keep").map(({ path }) => path));
  let plan = await planNow(options);
  // A keep request counts only where the plan sees a conflict. For other paths it has no effect,
  // as they are filtered out of the confirmed entries too.
  const conflicts = plan.entries.filter(({ category, path }) => category === "conflict" && kept.has(path));
  const paths = conflicts.map(({ path }) => path);
  const notKept = await takeFromFolder(folderRoot, copyRoot, paths);
  // Fewer paths came back than went in, so at least one was taken over and the old plan no longer
  // fits. With 3 conflicts and 1 not kept, 1 < 3 plans again.
  if (notKept.length < paths.length) plan = await planNow(options);

  const confirmed = requested.filter((entry) => entry.action !== "keep");
  const entries = plan.entries;
  await using unfinished = await Unfinished.begin(scratchRoot);
  const note: AppliedNote = { kind: "applied", workspaceId: workspace.id, folderRoot, entries: confirmed };
  // The note has to come before the first write, so that it names the confirmed entries even if
  // the writing stops halfway.
  await unfinished.note(note);
  const written = await applyConfirmedEntries({
    folderRoot,
    copyRoot,
    checkpoint,
    plan: entries,
    confirmed,
    scratchRoot,
  });
  const { workspaces } = controller;
  // The files are in the folder by now, so a failure here is logged and the caller still learns
  // what was applied.
  await unfinished
    .end(() => startFromApplied({ workspaces, workspace, folderRoot, plan: entries, applied: written.applied }))
    .catch((error: unknown) => log("What was applied to the folder counts as a change of the thread for now.", error));
  const notApplied = entries.flatMap(({ category, path }) => (category === "clean" ? [] : [{ path, category }]));
  const skipped = [...notKept, ...written.skipped];
  return { applied: written.applied, skipped, notApplied: notApplied.slice(0, DELIVERY_LIMITS.applyEntries) };
}

async function planNow({ context, controller }: FolderApply): Promise<ApplyPlan> {
  const { folder, workspace } = context;
  const { checkpoint, hostPath: copyRoot } = workspace;
  const changes = changesBeside(checkpoint, await controller.files.allChanges(workspace));
  // Listed afresh at each call, so a second plan sees what was taken over in between.
  if (!changes)
    throw new DeliveryRefused("This folder has a Git repository: commit and merge this thread’s changes instead.");
  const plan = await planApply({ copyRoot, checkpoint, changes, folder });
  if (plan.folder.state !== "available") throw new DeliveryRefused(plan.folder.message);
  return plan;
}

/** How the person's folder compares with changes that lie in no repository. */
export async function applyCounts(
  { folder, workspace: { checkpoint, hostPath: copyRoot } }: DeliveryContext,
  changes: ListedChanges,
): Promise<ApplyCounts> {
  // Unlike planNow, this does not refuse a folder that is unavailable.
  return (await planApply({ copyRoot, checkpoint, changes, folder })).counts;
}

/** Whether the folder lacks some of them. */
export function isLacking({ alreadyApplied, excluded, total, unchecked }: ApplyCounts): boolean {
  // With 5 in total, 3 applied and 2 excluded, 5 > 5 is false and nothing is lacking. One
  // unchecked change makes it 6 > 5, so doubt counts as lacking.
  return total + unchecked > alreadyApplied + excluded;
}
