/*
 * Brings the commits of a thread into the person's branch, and keeps the thread's copy and the
 * delivery records in step with that. A merge first settles conflicts that are still pending, then
 * moves the commits off a base that the target has dropped, and then tries to land them. When the
 * target has moved on, it is merged into the copy and the landing is tried again. Conflicts go on
 * record together with the target, and a run gets to resolve them; once that is committed,
 * `resumeLanding` finishes the merge. The records are the shared state, so several steps read the
 * branch anew after a step that can change it.
 */
import { randomUUID } from "node:crypto";
import { relative } from "node:path";
import type { CommitResult, MergeResult, MergeState } from "#ipc/delivery.ts";
import { DELIVERY_LIMITS } from "#ipc/delivery.ts";
import type { CommitMessage } from "#lib/agent-runs/commit-message.ts";
import { buildPrConflictResolutionPrompt } from "#lib/agent-runs/conflict-resolution-prompt.ts";
import { MERGE_RECOVERY_MESSAGES, mergeWithRecovery } from "#lib/agent-runs/merge-recovery.ts";
import type { Identity } from "#lib/auth/commit-identity.ts";
import { cutText } from "#shared/cut-text.ts";
import { threadSubject } from "#shared/notifications/subjects.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { WORKSPACE_PATH_MAX } from "#shared/workspace/paths.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import type { Delivery } from "../storage/delivery/delivery.ts";
import type { CommittedFiles, PendingMerge, ThreadBranch } from "../storage/delivery/delivery-records.ts";
import { repoCheckpoint } from "../workspace/copies/repo-checkpoint.ts";
import { checkedOutBranch, commitOf } from "../workspace/git/branch-standing.ts";
import { hasAllOf } from "../workspace/git/trial-merge.ts";
import type { Checkpoint } from "../workspace/records.ts";
import { startFromCommitted } from "./applied-start.ts";
import type { BaseConflict, BaseUpdated, BaseUpdateRequest } from "./base-update.ts";
import { updateFromBase } from "./base-update.ts";
import type { CatchUp } from "./catch-up.ts";
import { catchUp, endPendingMerge } from "./catch-up.ts";
import { diskTime } from "./changed-since.ts";
import { moveCheckpoint } from "./checkpoint-move.ts";
import { conflictReport, removeBaseVersions } from "./conflict-report.ts";
import type { RepoServices } from "./delivery-services.ts";
import type { DroppedBase, ThreadWork } from "./dropped-base.ts";
import { droppedBase, messageOf, transplant } from "./dropped-base.ts";
import { firstPrompt } from "./first-prompt.ts";
import { pathList } from "./folder-checks.ts";
import { guardedWriter } from "./guarded-writer.ts";
import { lackingCommits } from "./lacking-commits.ts";
import type { MergeOutcome, MergeRequest } from "./merge.ts";
import { baseTarget, checkMerge, mergeThreadBranch } from "./merge.ts";
import type { RepoContext } from "./repo-views.ts";
import { keepStart, reserveBranches } from "./thread-branches.ts";

type RepoMergeOptions = Pick<
  RepoServices,
  "alert" | "changed" | "controller" | "dir" | "git" | "hold" | "log" | "operation" | "scratchRoot"
> & {
  /** What is on record for the repository. */
  delivery: Delivery;
  /**
   * Becomes the author on record for the commit that merges the target into the thread.
   */
  identity(root: string): Promise<Identity>;
  /** Whether the copy holds changes that no commit has. */
  isUncommitted(threadId: string, context: RepoContext): Promise<boolean>;
  /** Commits what the copy changed, with this message. */
  commit(threadId: string, options: { given: CommitMessage; unasked: boolean }): Promise<CommitResult>;
  /** Whether a run of the thread may be at work. */
  isBusy(threadId: string): boolean;
  /**
   * The caller chooses the id of the run, which lets `#resolve` put it on record before the run
   * exists.
   */
  submitFollowUp(threadId: string, runId: string, prompt: string): void;
};

/**
 * By default the person pressed: conflicts go to a run, and whatever branch is the target is
 * accepted. `resumeLanding` sets all three the other way.
 */
type MergeOptions = {
  /** Whether an agent is to resolve conflicts. Otherwise they refuse the merge. */
  resolveConflicts?: boolean;
  /** The branch that was confirmed, for a merge that happens later by itself. */
  expectTarget?: string;
  /** The merge happens by itself. */
  unasked?: boolean;
};

/** Characters of what a prompt tells of the conflicts. The agent finds the others by their markers. */
const MAX_REPORT = 20_000;

/** What a merge of the person's needs to be made once more: the commit, and what the copy counts as its start. */
type Updated = { tip: string; checkpoint: Checkpoint };

/** Merges the work of threads in one repository into the person's own branches. */
export class RepoMerge {
  readonly #options: RepoMergeOptions;

  constructor(options: RepoMergeOptions) {
    this.#options = options;
  }

  /** Merges the thread's commits, and brings the thread up to date first when the target has moved on. */
  merge(threadId: string, options: MergeOptions = {}): Promise<MergeResult> {
    return this.#options.operation(threadId, (context) => this.#merge(threadId, context, options));
  }

  /**
   * Reasons not to merge come back as results and not as errors. The stages have to keep their
   * order: a pending conflict blocks a new merge, and a dropped base has to be left before the
   * target is merged in, or its commits would come back.
   */
  async #merge(
    threadId: string,
    asked: RepoContext,
    { resolveConflicts = true, expectTarget, unasked = false }: MergeOptions,
  ): Promise<MergeResult> {
    const { delivery } = this.#options;
    const branch = delivery.branch(threadId);
    if (!branch?.tipSha)
      return { status: "refused", reason: "no-commits", message: "Commit this thread’s changes before merging." };
    if (branch.merging) {
      // The person may have merged it by themselves.
      const ended = await endPendingMerge(await this.#catchUp(threadId, asked), branch, branch.merging);
      if (ended) return { status: "already-merged", ...ended };
      // Starts a run only when none is at work, so that pressing twice does not set two runs on
      // the same conflicts.
      if (!this.#isBeingResolved(branch.merging)) await this.#resolve(threadId, asked, branch.merging);
      return { status: "resolving", message: MERGE_RECOVERY_MESSAGES.resolving(branch.merging.into) };
    }

    const moved = await this.#leaveDropped(threadId, asked, { expectTarget, unasked });
    // `moved` is a sentence when the thread can't leave the dropped base, a new context when it
    // did, and null when there was nothing to leave.
    if (typeof moved === "string") return { status: "refused", reason: "update-failed", message: moved };
    const context = moved ?? asked;
    // Reads the branch again, since leaving a dropped base gives it a new tip. The checkpoint has
    // to come from the same, newer context.
    const start = { tip: delivery.branch(threadId)!.tipSha!, checkpoint: context.workspace.checkpoint };
    // Pins the target for later tries. If the first try meets main and the person checks out
    // `release` while the copy is brought up to date, the second is refused as `switched` and does
    // not land in `release`.
    let confirmed = expectTarget;
    const merged = await mergeWithRecovery<MergeOutcome, Updated>({
      // The first try has no `updated` and takes the thread as it is. After an update it gets the
      // new merge commit as tip, with the checkpoint that belongs to it.
      merge: async (updated = start) => {
        const outcome = await this.#land(threadId, context, updated, { expectTarget: confirmed, unasked });
        confirmed ??= outcome.target ?? undefined;
        return outcome;
      },
      isBehind: (outcome) => isRefused(outcome, "behind"),
      movedAgain: (outcome) => isRefused(outcome, "behind") || isRefused(outcome, "switched"),
      target: ({ target }) => target!,
      updateFromBase: ({ target }) => this.#updateFromBase(threadId, context, target!, { resolveConflicts, unasked }),
      ...(resolveConflicts && {
        // The pending merge is on record by now: `#updateFromBase` has `#record` store it before
        // it reports a conflict.
        resolveConflict: () => this.#resolve(threadId, context, delivery.branch(threadId)!.merging!),
      }),
    });
    if (merged.status === "landed") return mergeView(merged.outcome);
    const message = cutText(merged.message, DELIVERY_LIMITS.message);
    return merged.status === "resolving"
      ? { status: "resolving", message }
      : { status: "refused", reason: "update-failed", message };
  }

  /**
   * Puts the thread's own commits onto what has taken the place of the one below them, when the target has dropped that. Answers
   * the copy as it is then, null when there is nothing to do, or a sentence why it can't be.
   */
  async #leaveDropped(
    threadId: string,
    context: RepoContext,
    { expectTarget, unasked }: { expectTarget: string | undefined; unasked: boolean },
  ): Promise<RepoContext | string | null> {
    const { commit, controller, delivery, dir, git, scratchRoot } = this.#options;
    const { objectsRoot, root: repoRoot, workspace } = context;
    const { checkpoint, hostPath: copyRoot, id: workspaceId } = workspace;
    const { branchName, tipSha } = delivery.branch(threadId)!;
    const tip = tipSha!;
    // A base branch noted in the checkpoint goes before whatever the person has checked out.
    const target = checkpoint.baseBranch ?? (await checkedOutBranch(repoRoot));
    // Without a confirmed branch the target is compared with itself and passes. When `main` is the
    // target and `release` was confirmed, this step does nothing, and the landing refuses the
    // merge.
    if (!target || target !== (expectTarget ?? target)) return null;
    const work = this.#workFor(threadId, repoRoot, target);
    const base = await this.#droppedBase(threadId, work);
    if (!base) return null;

    const dropped = `${target} no longer has the commit ${base.from.slice(0, 12)} that this thread began from.`;
    const scratch = await scratchRoot();
    // Taken before the copy is checked for changes. A file written after that check then has a
    // time that is not before this one; taken later, such a write could go unnoticed.
    const lookedAt = await diskTime(scratch);
    const reason = await this.#whyNotUpdated(threadId, context);
    if (reason) return `${dropped} ${reason}`;
    let now = context;
    const places = { repoRoot, copyRoot, objectsRoot, scratchRoot: scratch };
    // A merge that happens by itself writes through the guarded writer, one that the person
    // pressed through the plain one.
    const conflicted = await transplant({
      ...{ ...places, ...base, checkpoint, lookedAt, tip, unasked },
      git: unasked ? guardedWriter(git, repoRoot) : git,
      persist({ checkpoint }) {
        // Callers go on with this context. The one they passed in still names the checkpoint on
        // the dropped base.
        now = { ...context, workspace: { ...workspace, checkpoint } };
        // Both records change in one transaction. With only one of them, the copy would start from
        // the new base while the branch still counted from the old one, or the reverse.
        controller.database.atomically(() => {
          delivery.recordCatchUp(threadId, { workspaceId, checkpoint, files: {}, mergedInto: null });
          delivery.restartBranch(threadId, checkpoint.head);
        });
      },
    });
    // These conflicts are not handed to a run. The person gets the paths and the branch name to
    // merge by hand.
    if (conflicted.length > 0)
      return `${dropped} What the thread did conflicts with what took its place: ${pathList(conflicted)}. Merge ${branchName} with Git yourself.`;
    const repo = { dir, name: dir || "of this folder", context: now };
    await reserveBranches(controller.delivery, threadId, [repo], firstPrompt(controller.runs, threadId));
    // The thread's work is now a set of changes on the new start, and this makes a commit of them.
    // The message is taken from the commits above the old base.
    const { status } = await commit(threadId, { given: await messageOf(work, base.from), unasked });
    return status === "committed" ? now : `${dropped} Commit this thread’s changes anew, then merge.`;
  }

  #workFor(threadId: string, repoRoot: string, target: string): ThreadWork {
    const { delivery } = this.#options;
    const tip = delivery.branch(threadId)!.tipSha!;
    // `isOwn` tells the thread's commits from those of the person that lie below them, and only
    // the former are to be carried over.
    return { repoRoot, target, tip, isOwn: (sha) => delivery.ownsCommit(threadId, sha) };
  }

  /** What the thread's commits have to leave before they can go into the target. */
  async #droppedBase(threadId: string, work: ThreadWork): Promise<DroppedBase | null> {
    const { delivery } = this.#options;
    const { repoRoot, target, tip } = work;
    // The pull request gets later commits from this very branch.
    if (delivery.pullRequests(threadId).some(({ status }) => status === "open")) return null;
    // Leaves the branch alone when it is gone or no longer at the tip on record, as somebody else
    // has then moved it.
    if ((await commitOf(repoRoot, `refs/heads/${delivery.branch(threadId)!.branchName}`)) !== tip) return null;
    const base = await droppedBase(work);
    // A target that already has all of the content needs no move, even if it lacks the commits. A
    // squash merge is such a case, and the landing then answers `already-merged`.
    return base && !(await hasAllOf(repoRoot, (await commitOf(repoRoot, `refs/heads/${target}`))!, tip)) ? base : null;
  }

  /** Has the thread's copy go on from where its work is by now. Answers what is new there. */
  async catchUp(threadId: string, context: RepoContext): Promise<string | null> {
    const options = await this.#catchUp(threadId, context);
    const news = await catchUp(options);
    const { workspaces } = this.#options.controller;
    // Read again from the records, because catching up can have moved the checkpoint that
    // `context` still holds.
    const { checkpoint, id: workspaceId } = workspaces.get(context.workspace.id);
    // The checkpoint covers the whole copy, so this repository's part is looked up by its relative
    // path: `lib` for a copy at `/w` with the repository in `/w/lib`, and an empty string for the
    // root.
    const { head: start } = repoCheckpoint(checkpoint!, relative(context.wholeCopy, context.workspace.hostPath));
    const workspaceIds = workspaces.prepared();
    await keepStart({ git: options.git, repoRoot: context.root, start, workspaceId, workspaceIds });
    return news;
  }

  /**
   * Takes the guarded writer in any case, also when the person pressed, since catching up is not
   * itself what they asked for.
   */
  async #catchUp(threadId: string, context: RepoContext): Promise<CatchUp> {
    const { delivery, git, isUncommitted, scratchRoot } = this.#options;
    return {
      ...{ context, delivery, threadId, git: guardedWriter(git, context.root), scratchRoot: await scratchRoot() },
      isUncommitted: () => isUncommitted(threadId, context),
    };
  }

  /** Has lists tell what Git says of the thread's commits: these can come home, and go from there, without Tarnwick. */
  async recordStanding(threadId: string, { root: repoRoot }: RepoContext, merge: MergeState): Promise<void> {
    const { changed, delivery, hold, log } = this.#options;
    const branch = delivery.branch(threadId);
    // While conflicts are pending, the pending merge tells the standing, not Git's view of the
    // commits.
    if (!branch?.tipSha || branch.merging) return;
    // Not awaited, so a caller that only wants the state neither waits for this nor fails with it.
    // `#recordMerged` looks at everything again when its turn comes.
    if (merge.state === "merged" && branch.mergedSha === null)
      void hold(threadId, () => this.#recordMerged(threadId)).catch((error: unknown) =>
        log(`Could not record that the work of thread ${threadId} was merged.`, error),
      );
    if (merge.state !== "ready" && merge.state !== "behind") return;
    const isOwn = (sha: string) => delivery.ownsCommit(threadId, sha);
    const lacking = await lackingCommits({ repoRoot, target: merge.target, tip: branch.tipSha, isOwn });
    // Nothing to write when the common commit is the base on record and no merge is noted. If a
    // merge is noted but the person has since reset the target, the work counts as unmerged again
    // from the common commit on.
    if (!lacking?.common || (lacking.common === branch.baseSha && branch.mergedSha === null)) return;
    delivery.recordUnmerged(threadId, lacking.common);
    changed(threadId);
  }

  #recordMerged(threadId: string): Promise<void> {
    const { delivery, git, operation } = this.#options;
    return operation(threadId, async (context) => {
      const { branchName, mergedSha, tipSha } = delivery.branch(threadId)!;
      // Time has passed since this was asked for: another operation may have recorded the merge in
      // between.
      if (!tipSha || mergedSha !== null) return;
      const { checkpoint } = context.workspace;
      const branch = { name: branchName, tip: tipSha };
      // Asks Git once more, and records only what is still merged now.
      const check = await checkMerge({ git, repoRoot: context.root, branch, baseBranch: checkpoint.baseBranch });
      if (check.status === "already-merged")
        await this.#recordLanded(threadId, context, { tip: tipSha, checkpoint }, check);
    });
  }

  /** What the person is told of a merge whose conflicts are in the copy. */
  pendingState(merging: PendingMerge): MergeState {
    const { resolving, unresolved } = MERGE_RECOVERY_MESSAGES;
    // The state is `resolving` either way. Only the message tells whether a run is at work or the
    // person has to press again.
    const message = (this.#isBeingResolved(merging) ? resolving : unresolved)(merging.into);
    return { state: "resolving", target: merging.into, message };
  }

  /** Merges what the person confirmed earlier, now that it is committed, or tells them why not. Never fails. */
  async resumeLanding(threadId: string): Promise<void> {
    const { delivery, log } = this.#options;
    const branch = delivery.branch(threadId);
    // With conflicts still pending the wish to land stays on record for a later call.
    if (!branch?.landingInto || branch.merging) return;
    // Takes the wish off the record before trying, so that a merge that fails here is told once
    // and not tried again after each later run.
    const target = delivery.takeLanding(threadId);
    if (target === null) return;
    try {
      // Conflicts refuse this merge and start no further run. The target has to be the one that
      // was confirmed, since nobody is there to confirm another.
      const result = await this.merge(threadId, { resolveConflicts: false, expectTarget: target, unasked: true });
      if (result.status === "refused") this.#tellNotLanded(branch, target, result.message);
    } catch (error) {
      log(`The merge of thread ${threadId} into ${target} failed.`, error);
      this.#tellNotLanded(branch, target, sentenceOf(error, "Merge again."));
    }
  }

  /** The conflicts were not resolved as they should. What the thread does next must not bring them into the target. */
  giveUpLanding(threadId: string): void {
    // Clears only the wish to land. Pending conflicts stay on record, so the person can still
    // press to have them resolved.
    this.#options.delivery.setLanding(threadId, null);
  }

  #tellNotLanded({ repoDir, threadId, tipSha }: ThreadBranch, target: string, reason: string): void {
    const { alert, log } = this.#options;
    // Caught here because `resumeLanding` promises not to fail, and its own `catch` calls this
    // method too.
    try {
      const title = `Not merged into ${target}`;
      // The tag is the same for each failed landing of this thread in this repository, while the
      // event key adds the tip. The same commit failing twice is one event; a new commit makes a
      // new one.
      const key = `landing:${threadId}:${repoDir}`;
      const about = { subject: threadSubject(threadId), alert: "response_needs_you" } as const;
      alert({ ...about, eventKey: `${key}:${tipSha}`, tag: key, title, body: reason });
    } catch (error) {
      log(`Could not tell that thread ${threadId} was not merged into ${target}.`, error);
    }
  }

  async #land(
    threadId: string,
    context: RepoContext,
    { tip, checkpoint }: Updated,
    how: Pick<MergeRequest, "expectTarget" | "unasked">,
  ): Promise<MergeOutcome> {
    // `tip` and `checkpoint` come from the caller and not from `context`, which is out of date
    // once the copy has taken the target in.
    const { delivery, git, scratchRoot } = this.#options;
    const outcome = await mergeThreadBranch({
      git,
      repoRoot: context.root,
      branch: { name: delivery.branch(threadId)!.branchName, tip },
      baseBranch: checkpoint.baseBranch,
      ...how,
      scratchRoot: await scratchRoot(),
    });
    // A refusal leaves the records and the copy as they were, so the merge can be tried again.
    if (outcome.status === "refused") return outcome;
    // Versions that were put aside for a conflict have done their work, and go before the copy's
    // new start is worked out.
    removeBaseVersions(context);
    await this.#recordLanded(threadId, context, { tip, checkpoint }, outcome);
    return outcome;
  }

  async #recordLanded(
    threadId: string,
    context: RepoContext,
    { tip, checkpoint }: Updated,
    { sha, target }: { sha: string; target: string },
  ): Promise<void> {
    const { changed, controller, delivery } = this.#options;
    // The work with Git and the disk comes before the transaction, which holds nothing but the
    // writes.
    const moved = await this.#startAt(context, checkpoint, tip, delivery.branch(threadId)!.committed);
    controller.database.atomically(() => {
      const start = moved && { workspaceId: context.workspace.id, checkpoint: moved };
      // Without a new start the merge is still recorded, and the copy keeps the start it had.
      delivery.recordMerge(threadId, { sha, target, ...(start && { start }) });
      // Cleared together with recording the merge. Were it left, a later `resumeLanding` would
      // merge again what the person never confirmed.
      delivery.setLanding(threadId, null);
    });
    changed(threadId);
  }

  /** What the copy counts as its start once the merged work is the person's. Null when it goes on with the old one. */
  async #startAt(
    context: RepoContext,
    checkpoint: Checkpoint,
    tip: string,
    committed: CommittedFiles,
  ): Promise<Checkpoint | null> {
    const { git, log, scratchRoot } = this.#options;
    const { objectsRoot, root, workspace } = context;
    try {
      // The copy already starts from the merged commit.
      if (checkpoint.head === tip) return null;
      const isBefore = ["merge-base", "--is-ancestor", checkpoint.head, tip];
      // The start only moves forward. Exit code 1 means that the old start is no ancestor of the
      // tip, and a higher one that Git failed; both keep the old start.
      if ((await git({ argv: isBefore, cwd: root })).exitCode !== 0) return null;
      const copy = { copyRoot: workspace.hostPath, objectsRoot };
      const move = { ...copy, repoRoot: root, checkpoint, scratchRoot: await scratchRoot(), to: tip };
      return await startFromCommitted(await moveCheckpoint(move), copy, committed);
    } catch (error) {
      // The work is in the target by now, so trouble with the copy must not make the merge look
      // failed.
      log(
        "Moving the copy's checkpoint to the merged commit failed; Changes keeps comparing with the folder copy.",
        error,
      );
      return null;
    }
  }

  async #updateFromBase(
    threadId: string,
    context: RepoContext,
    target: string,
    how: Pick<BaseUpdateRequest, "resolveConflicts" | "unasked">,
  ) {
    const { delivery, git, identity, scratchRoot } = this.#options;
    const failed = (message: string) => ({ status: "failed", message }) as const;
    // Before the look for uncommitted changes, for the same reason as in `#leaveDropped`.
    const lookedAt = await diskTime(await scratchRoot());
    const reason = await this.#whyNotUpdated(threadId, context);
    if (reason) return failed(reason);
    const { objectsRoot, root, workspace } = context;
    const { checkpoint } = workspace;
    const base = await baseTarget(root, target, checkpoint.baseBranch !== undefined);
    if (!base) return failed(`The base branch ${target} no longer exists.`);
    // Checked again, since the person can amend or reset between `#leaveDropped` and this point.
    // Merging now would bring the dropped commit back into the target; on the next press
    // `#leaveDropped` takes care of it.
    if (await this.#droppedBase(threadId, this.#workFor(threadId, root, target)))
      return failed(`${target} has just dropped a commit that this thread’s work sits on. Merge again.`);
    const branch = delivery.branch(threadId)!;
    const author = await identity(root);
    const result = await updateFromBase({
      git,
      repoRoot: root,
      copyRoot: workspace.hostPath,
      checkpoint,
      objectsRoot,
      branch: { name: branch.branchName, tip: branch.tipSha! },
      base: { name: target, sha: base.head },
      identity: author,
      scratchRoot: await scratchRoot(),
      lookedAt,
      ...how,
      // Runs inside the update, so the records are written before the result is looked at. The
      // conflict branch below relies on that.
      persist: (update) => this.#record(threadId, workspace.id, target, author, update),
    });
    switch (result.status) {
      case "updated":
        // This value is what the next try to land receives as `updated`.
        return { status: "updated", value: { tip: result.commit.sha, checkpoint: result.checkpoint } } as const;
      case "failed":
        return result;
      default:
        return { status: "conflict", message: result.output } as const;
    }
  }

  async #whyNotUpdated(threadId: string, context: RepoContext): Promise<string | null> {
    const { isBusy, isUncommitted } = this.#options;
    // Asked first: while a run is at work, the copy can change right after the look for
    // uncommitted changes.
    if (isBusy(threadId)) return "Wait for the current run to finish.";
    return (await isUncommitted(threadId, context)) ? "Working tree has uncommitted changes." : null;
  }

  #record(
    threadId: string,
    workspaceId: string,
    target: string,
    author: Identity,
    update: BaseUpdated | BaseConflict,
  ): void {
    const { changed, delivery } = this.#options;
    const { baseSha, checkpoint } = update;
    // An update that went through adds a commit to the thread. One with conflicts adds none, and
    // leaves a pending merge in its place.
    if (update.status === "updated") {
      // No run made this commit, so lists show it without one.
      const commit = { ...update.commit, runId: null, author };
      delivery.recordBaseUpdate(threadId, { workspaceId, checkpoint, commit, files: update.fingerprints, baseSha });
    } else {
      // The id belongs to no run yet. `#resolve` finds it unused and starts the run under it, also
      // when the process ended in between.
      const merging = { sha: baseSha, into: target, paths: update.conflicted, runId: randomUUID() };
      // The target is noted as the place to land, which is what makes the merge finish by itself
      // after the resolution is committed.
      delivery.recordConflict(threadId, { workspaceId, checkpoint, merging, landingInto: target });
    }
    changed(threadId);
  }

  #isBeingResolved({ runId }: PendingMerge): boolean {
    // `latestFor` also finds a run that was sent in place of the recorded one. A null id means
    // that handing the conflicts over failed.
    const run = runId === null ? null : this.#options.controller.runs.latestFor(runId);
    return run !== null && !hasEnded(run.status);
  }

  /** Has a run resolve the conflicts. Its id is on record first, so that a restart in between asks for it again. */
  async #resolve(threadId: string, context: RepoContext, merging: PendingMerge): Promise<string> {
    const { controller, delivery, log, scratchRoot, submitFollowUp } = this.#options;
    const { into, paths, sha } = merging;
    // An id on record without a run was reserved and never used, so it is taken now. If run `r1`
    // is on record and has failed, a fresh id is made; if `r1` never started, `r1` itself is
    // submitted.
    const isNew = merging.runId !== null && controller.runs.find(merging.runId) === null;
    const runId = isNew ? merging.runId! : randomUUID();
    delivery.setMerging(threadId, { ...merging, runId });
    // Set again on each try, because a failed run has cleared it through `giveUpLanding`.
    delivery.setLanding(threadId, into);
    try {
      const base = { name: into, sha };
      const tip = delivery.branch(threadId)!.tipSha!;
      // The report is made from the copy as it is now, so a second run is told of the conflicts
      // that it will find there.
      const report = await conflictReport({ context, tip, base, paths, scratchRoot: await scratchRoot() });
      const conflict = `Merge of ${into} hit conflicts:\n${cutText(report, MAX_REPORT)}`;
      submitFollowUp(threadId, runId, buildPrConflictResolutionPrompt(conflict, "project"));
    } catch (error) {
      // Undoes both records, as no run will come. The conflicts then show as unresolved, and the
      // next press starts over with a new id.
      delivery.setMerging(threadId, { ...merging, runId: null });
      this.giveUpLanding(threadId);
      log("Handing merge conflicts to an agent run failed.", error);
    }
    // Answers the id even when the hand-over failed. That failure is logged and not thrown, so the
    // caller still reports a pending merge.
    return runId;
  }
}

/**
 * Asks for a target as well, since an update from the base needs a branch to take in. A refusal
 * without one ends the merge.
 */
function isRefused(outcome: MergeOutcome, reason: string): boolean {
  return outcome.status === "refused" && outcome.reason === reason && outcome.target !== null;
}

/** What windows are told. */
function mergeView(outcome: MergeOutcome): MergeResult {
  if (outcome.status !== "refused") return outcome;
  const { message, paths, reason, status } = outcome;
  // Paths that are too long are dropped before the list is cut, so that they do not use up places.
  // A refusal without paths gets no `paths` at all.
  const listed = paths?.filter((path) => path.length <= WORKSPACE_PATH_MAX).slice(0, DELIVERY_LIMITS.obstructions);
  return { status, reason, message: cutText(message, DELIVERY_LIMITS.message), ...(listed && { paths: listed }) };
}
