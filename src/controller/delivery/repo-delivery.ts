import { randomUUID } from "node:crypto";
import type { CommitRefusal, CommitResult, MergeResult, MergeState, RepoDeliveryState } from "#ipc/delivery.ts";
import { DELIVERY_LIMITS } from "#ipc/delivery.ts";
import { COMMIT_GATE_MAX_ATTEMPTS, commitGateHookMessage } from "#lib/agent-runs/commit-gate-text.ts";
import type { CommitMessage } from "#lib/agent-runs/commit-message.ts";
import { prRequestSummary } from "#lib/agent-runs/pr-body.ts";
import { buildPrTitle } from "#lib/agent-runs/pr-stage/title.ts";
import type { CommitIdentity } from "#lib/auth/commit-identity.ts";
import { resolveCommitIdentityFromUser } from "#lib/auth/commit-identity.ts";
import { cutText } from "#shared/cut-text.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { WORKSPACE_PATH_MAX } from "#shared/workspace/paths.ts";
import { lookAt } from "../base/paths.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import type { DeliveryRun } from "../facade/automation-runs.ts";
import type { Delivery } from "../storage/delivery/delivery.ts";
import type { ThreadBranch } from "../storage/delivery/delivery-records.ts";
import type { Run } from "../storage/runs/run.ts";
import { Settings } from "../storage/settings.ts";
import { repoChanges } from "../workspace/copies/repo-checkpoint.ts";
import type { ListedChanges } from "../workspace/files/changes.ts";
import { copyChanges } from "../workspace/files/changes.ts";
import { commitOf } from "../workspace/git/branch-standing.ts";
import { baseMergeMessage } from "./base-update.ts";
import { leadOver } from "./catch-up.ts";
import { commitThreadChanges } from "./commit.ts";
import type { SkippedPath } from "./commit-plan.ts";
import { CommitPlan } from "./commit-plan.ts";
import type { RepoServices } from "./delivery-services.ts";
import { isFileFingerprint } from "./fingerprints.ts";
import { firstPrompt } from "./first-prompt.ts";
import type { HookChanges } from "./hook-changes.ts";
import { bringHookChanges } from "./hook-changes.ts";
import { mergeState } from "./merge-state.ts";
import { LocalPublish, pullRequestView } from "./publish.ts";
import { RemotePrograms } from "./remote-programs.ts";
import { RepoMerge } from "./repo-merge.ts";
import type { RepoContext, RepoCopy } from "./repo-views.ts";
import { repoContext } from "./repo-views.ts";
import { hasUncommitted } from "./uncommitted.ts";

export type CommitOptions = {
  /** The message of the agent that commits. */
  given?: CommitMessage;
  /** The run that commits while it works. */
  runId?: string;
  /** The application commits by itself. */
  unasked?: boolean;
};

/** Takes the work of threads in one repository from their copies onto their branches, and on from there. */
export class RepoDelivery {
  readonly publish: LocalPublish;
  readonly #options: RepoServices;
  readonly #delivery: Delivery;
  readonly #merges: RepoMerge;
  /** By thread, why its last commit came to nothing, for whoever was not there to read it. */
  readonly #refusals = new Map<string, CommitRefusal>();
  /** The commits that are under way, by thread. */
  readonly #committing = new Map<string, Promise<unknown>>();
  /** Hooks can take minutes. */
  readonly #quit = new AbortController();

  constructor(options: RepoServices) {
    const { changed, controller, dir, gh, git, log } = options;
    this.#options = options;
    controller.registerCloser(`Commits in ${dir || "the folder"}`, () => this.#quit.abort());
    this.#delivery = controller.delivery.forRepo(dir);
    this.publish = new LocalPublish({
      dir,
      delivery: this.#delivery,
      git,
      gh,
      operation: (threadId, action) => this.#beside(threadId, action),
      committing: (threadId) => this.#committing.get(threadId),
      dataDir: controller.database.dataDir,
      programs: new RemotePrograms(new Settings(controller.database)),
      firstPrompt: (threadId) => firstPrompt(controller.runs, threadId),
      changed,
      log,
    });
    this.#merges = new RepoMerge({
      ...options,
      delivery: this.#delivery,
      identity: (root) => this.#identity(root),
      isUncommitted: async (threadId, context) => {
        const { checkpoint, hostPath } = controller.deliveryCopy(threadId);
        return this.isUncommitted(threadId, context, await copyChanges(hostPath, checkpoint));
      },
      commit: (threadId, options) => this.commit(threadId, options),
      isBusy: (threadId) => this.#isBusy(threadId),
      submitFollowUp: (threadId, runId, prompt) => this.#submitFollowUp({ threadId, runId, prompt }),
    });
  }

  /** Whether the copy holds changes of the thread that no commit has. */
  async isUncommitted(threadId: string, copy: RepoCopy, changes: ListedChanges): Promise<boolean> {
    const branch = this.#delivery.branch(threadId);
    // That merge is still to be made, also when nothing is left to resolve.
    if (branch?.merging) return true;
    // An agent removed all of it.
    if (!lookAt(copy.workspace.hostPath)) return true;
    const isUncommitted = await hasUncommitted(copy, this.#changesIn(copy, changes), branch?.committed);
    // It was about work that is gone.
    if (!isUncommitted && !branch?.merging) this.#refusals.delete(threadId);
    return isUncommitted;
  }

  async state(
    threadId: string,
    context: RepoContext,
    changes: ListedChanges,
  ): Promise<Omit<RepoDeliveryState, "dir" | "name">> {
    const branch = await this.#branch(threadId, context);
    const [merge, identity, uncommitted, remote, leftOut] = await Promise.all([
      this.#mergeState(threadId, context),
      this.#identity(context.root),
      this.isUncommitted(threadId, context, changes),
      this.publish.remoteView(threadId, context),
      this.#leftOut(context, changes, branch),
    ]);
    return {
      branch: branch?.branchName ?? null,
      baseSha: context.workspace.checkpoint.head,
      tipSha: branch?.tipSha ?? null,
      identity,
      uncommitted,
      isCommitting: this.#committing.has(threadId),
      leftOut,
      refusal: this.#refusals.get(threadId) ?? null,
      commits: this.#delivery.commits(threadId, DELIVERY_LIMITS.stateCommits),
      merge,
      remote,
      pullRequests: this.#delivery.pullRequests(threadId).slice(0, DELIVERY_LIMITS.pullRequests).map(pullRequestView),
    };
  }

  /** The same where the repository can't be opened: what is on record, and what the copy holds. */
  async unavailableState(
    threadId: string,
    copy: RepoCopy,
    changes: ListedChanges,
    message: string,
  ): Promise<Omit<RepoDeliveryState, "dir" | "name">> {
    const branch = this.#delivery.branch(threadId);
    return {
      branch: branch?.branchName ?? null,
      baseSha: copy.workspace.checkpoint.head,
      tipSha: branch?.tipSha ?? null,
      identity: resolveCommitIdentityFromUser({}),
      uncommitted: await this.isUncommitted(threadId, copy, changes),
      isCommitting: false,
      leftOut: [],
      refusal: { status: "refused", dir: this.#options.dir, reason: "failed", message },
      commits: this.#delivery.commits(threadId, DELIVERY_LIMITS.stateCommits),
      merge: branch?.tipSha ? { state: "blocked", reason: "failed", target: null, message } : { state: "none" },
      remote: null,
      pullRequests: this.#delivery.pullRequests(threadId).slice(0, DELIVERY_LIMITS.pullRequests).map(pullRequestView),
    };
  }

  /** The changes that the last commit did not take, and no later one will while they are as they are. */
  async #leftOut(context: RepoContext, changes: ListedChanges, branch: ThreadBranch | null): Promise<SkippedPath[]> {
    const { root: repoRoot, wholeCopy, workspace } = context;
    const { checkpoint, hostPath: copyRoot } = workspace;
    const committed = branch?.committed ?? {};
    const changed = this.#changesIn(context, changes).files.map(({ path }) => path);
    const paths = changed.filter((path) => Object.hasOwn(committed, path) && !isFileFingerprint(committed[path]));
    if (paths.length === 0) return [];
    const parent = branch?.tipSha ?? checkpoint.head;
    const plan = { repoRoot, copyRoot, ...(wholeCopy && { wholeCopy }), checkpoint, parent, paths, isMerge: false };
    return listed((await CommitPlan.make(plan)).skipped);
  }

  /**
   * The thread's branch. A fresh clone of a lost folder never had the commits that were only there: the copy still holds
   * what they took, which is to be committed again.
   */
  async #branch(threadId: string, { root, workspace }: RepoContext): Promise<ThreadBranch | null> {
    const branch = this.#delivery.branch(threadId);
    if (!branch?.tipSha || branch.merging || (await commitOf(root, branch.tipSha))) return branch;
    const { head } = workspace.checkpoint;
    // Without that one the repository may just not be readable now.
    if (!(await commitOf(root, head))) return branch;
    this.#delivery.restartBranch(threadId, head);
    return this.#delivery.branch(threadId);
  }

  async #mergeState(threadId: string, context: RepoContext): Promise<MergeState> {
    const { git, log } = this.#options;
    const branch = this.#delivery.branch(threadId);
    if (branch?.merging) return this.#merges.pendingState(branch.merging);
    if (!branch?.tipSha) return { state: "none" };
    const { branchName: name, tipSha: tip } = branch;
    const failed = (error: unknown) => log(`Could not work out what merging ${name} would change.`, error);
    const isOwn = (sha: string) => this.#delivery.ownsCommit(threadId, sha);
    const merge = await mergeState({ git, context, branch: { name, tip }, isOwn, failed });
    await this.#merges.recordStanding(threadId, context, merge).catch(failed);
    return merge;
  }

  /** Whether the thread's copy may go on from elsewhere. While its work is committed, it does not. */
  async isBehind(threadId: string, context: RepoContext): Promise<boolean> {
    if (this.#committing.has(threadId)) return false;
    return (await leadOver({ context, delivery: this.#delivery, threadId })) !== null;
  }

  /** Has the thread's copy go on from where its work is by now. Answers what is new there. */
  catchUp(threadId: string, context: RepoContext): Promise<string | null> {
    return this.#merges.catchUp(threadId, context);
  }

  /** Merges the thread's commits into the branch that they are for. */
  merge(threadId: string, expectTarget?: string): Promise<MergeResult> {
    return this.#merges.merge(threadId, expectTarget === undefined ? {} : { expectTarget });
  }

  /**
   * Commits what the copy changed onto the thread's branch, which is reserved by then. `changes` are those of the whole
   * copy, for who has just read them.
   */
  async commit(threadId: string, options: CommitOptions & { changes?: ListedChanges } = {}): Promise<CommitResult> {
    const { changed, dir, hold } = this.#options;
    this.#forgetFailedRun(threadId);
    const committing = this.#beside(threadId, (context) => this.#commit(threadId, context, options));
    this.#committing.set(threadId, committing);
    changed(threadId);
    const result = await committing
      .catch((error) => {
        const message = cutText(sentenceOf(error, "The commit failed."), DELIVERY_LIMITS.message);
        this.#remember(threadId, { status: "refused", dir, reason: "failed", message });
        throw error;
      })
      .finally(() => {
        this.#committing.delete(threadId);
        changed(threadId);
      });
    const { runId, unasked = runId !== undefined } = options;
    if (result.status === "committed") void hold(threadId, () => this.publish.afterCommit(threadId, { unasked }));
    this.#remember(threadId, result);
    return result;
  }

  /**
   * Runs what writes nothing to the person's folder but objects and the thread's own branch, which Git guards. Others may use
   * the folder meanwhile: a hook or a remote can take minutes.
   */
  #beside<Result>(threadId: string, action: (context: RepoContext) => Promise<Result>): Promise<Result> {
    const { controller, dir } = this.#options;
    return controller.admit(() =>
      controller.deliveryRead(threadId, async (context) => action(await repoContext(context, dir))),
    );
  }

  #remember(threadId: string, result: CommitResult): void {
    const isRefusal = result.status === "hook-failed" || result.status === "refused";
    if (!isRefusal) return void this.#refusals.delete(threadId);
    // The one that waits for a run is no word about the work.
    if (result.status === "refused" && result.reason === "busy") return;
    this.#refusals.set(threadId, result);
    this.#options.changed(threadId);
  }

  async #commit(
    threadId: string,
    context: RepoContext,
    { changes, ...options }: CommitOptions & { changes?: ListedChanges },
  ): Promise<CommitResult> {
    const { given, runId, unasked = runId !== undefined } = options;
    const { changed, controller, dir, git, scratchRoot, writeMessage } = this.#options;
    const refused = (reason: string, message: string): CommitResult => ({ status: "refused", dir, reason, message });
    if (this.#isBusy(threadId, runId)) return refused("busy", "Wait for the current run to finish before committing.");
    const { checkpoint, hostPath } = controller.deliveryCopy(threadId);
    const { files, truncated } = this.#changesIn(context, changes ?? (await copyChanges(hostPath, checkpoint)));
    if (truncated)
      return refused(
        "changes",
        "This thread changed too many files to list them all, so it cannot commit them safely from here.",
      );

    const branch = await this.#branch(threadId, context);
    if (!branch) throw new Error("The thread branch is not reserved.");
    const { branchName, merging } = branch;
    const author = await this.#identity(context.root);
    const latest = controller.runs.listForThread(threadId).at(-1);
    const result = await commitThreadChanges({
      git,
      repoRoot: context.root,
      copyRoot: context.workspace.hostPath,
      wholeCopy: context.wholeCopy,
      checkpoint: context.workspace.checkpoint,
      changed: files.map(({ path }) => path),
      committed: branch.committed,
      branch: { name: branchName, tip: branch.tipSha },
      ...(merging && {
        merge: { sha: merging.sha, message: baseMergeMessage(merging.into, branchName), conflicted: merging.paths },
      }),
      identity: author,
      scratchRoot: await scratchRoot(),
      message: (diff) => writeMessage(threadId, diff),
      fallbackSubject: buildPrTitle(prRequestSummary(firstPrompt(controller.runs, threadId), [])),
      ...(given && { given }),
      unasked,
      signal: this.#quit.signal,
    });
    switch (result.status) {
      case "committed": {
        const { changedByHooks, fingerprints, isLeftOver, skipped, status, ...commit } = result;
        this.#delivery.recordCommit(threadId, { ...commit, runId: latest?.id ?? null, author }, fingerprints);
        if (changedByHooks.length > 0)
          await this.#bringHookChanges(threadId, context, { sha: commit.sha, paths: changedByHooks, fingerprints });
        changed(threadId);
        const next = isLeftOver ? await this.#commit(threadId, context, options) : null;
        if (next && next.status !== "no-changes") return next;
        return { status, dir, commit: this.#delivery.commits(threadId, 1)[0]!, skipped: listed(skipped) };
      }
      case "no-changes":
        this.#delivery.recordSeen(threadId, result.fingerprints);
        return { status: result.status, dir, skipped: listed(result.skipped) };
      case "hook-failed":
        return { ...result, dir, followUpRunId: null };
      default:
        return { ...result, dir, message: cutText(result.message, DELIVERY_LIMITS.message) };
    }
  }

  /** The commit is made: without them the copy only looks different. */
  async #bringHookChanges(
    threadId: string,
    { objectsRoot, root, workspace }: RepoContext,
    changes: Pick<HookChanges, "sha" | "paths" | "fingerprints">,
  ): Promise<void> {
    const { log, scratchRoot } = this.#options;
    const { checkpoint, hostPath: copyRoot } = workspace;
    try {
      const where = { repoRoot: root, copyRoot, checkpoint, objectsRoot, scratchRoot: await scratchRoot() };
      this.#delivery.recordSeen(threadId, await bringHookChanges({ ...where, ...changes }));
    } catch (error) {
      log(`What hooks changed in thread ${threadId}'s commit did not come into its copy.`, error);
    }
  }

  /**
   * Goes on from a commit: a merge that waited for it lands, and what the person's hooks refused goes back to the agent,
   * unless that was tried often enough. The commit is made again after that run. `unasked`: nobody had pressed for it.
   */
  async followUp(
    threadId: string,
    result: CommitResult,
    { attempt = 1, unasked = false }: { attempt?: number | undefined; unasked?: boolean } = {},
  ): Promise<CommitResult> {
    if (result.status === "committed") await this.#merges.resumeLanding(threadId);
    if (result.status !== "hook-failed" || !result.fixable) return result;
    const { blockedBy, output } = result;
    if (attempt > COMMIT_GATE_MAX_ATTEMPTS) {
      this.#options.log(
        `The ${blockedBy} rejected thread ${threadId}'s commit ${attempt} times; not handing it off again.`,
      );
      return result;
    }
    const runId = randomUUID();
    // On record first, so that a restart in between knows that the commit is still to be made.
    this.#delivery.setRecommit(threadId, runId, attempt);
    try {
      const { autoCommit } = this.#options.controller.threads.get(threadId).deliverySettings;
      const prompt = commitGateHookMessage(output, blockedBy, { autoCommit });
      this.#submitFollowUp({ threadId, runId, prompt, unasked });
      const handedOff = { ...result, followUpRunId: runId };
      this.#remember(threadId, handedOff);
      return handedOff;
    } catch (error) {
      this.#delivery.takeRecommit(threadId, runId);
      this.#options.log("Handing a hook failure to a follow-up run failed.", error);
      return result;
    }
  }

  /** Goes on with what waited for a run of the thread, once that has ended. Null when nothing is committed. */
  async afterRun(threadId: string): Promise<CommitResult | null> {
    const branch = this.#delivery.branch(threadId);
    if (branch?.merging?.runId) return this.#afterResolution(threadId, branch.merging.runId);
    if (branch?.recommitRunId) return this.#afterRepair(threadId, branch.recommitRunId);
    // The agent has committed what it resolved by itself.
    if (branch && this.#options.controller.runs.listForThread(threadId).at(-1)?.status === "done")
      await this.#merges.resumeLanding(threadId);
    else this.#merges.giveUpLanding(threadId);
    return null;
  }

  async #afterResolution(threadId: string, runId: string): Promise<CommitResult | null> {
    const { controller, log } = this.#options;
    const run = controller.runs.latestFor(runId);
    if (!run) await this.#merges.merge(threadId); // The process ended before it was asked for.
    if (!run || !hasEnded(run.status) || this.#mayBeRepeated(run)) return null;
    if (!this.#delivery.takeMergingRun(threadId, runId)) return null;
    if (run.status === "done") return this.#commitAfter(threadId);
    this.#merges.giveUpLanding(threadId);
    log(`Merge-resolution run ${runId} did not finish cleanly; the merge stays pending.`);
    return null;
  }

  async #afterRepair(threadId: string, runId: string): Promise<CommitResult | null> {
    const { controller, log } = this.#options;
    const run = controller.runs.latestFor(runId);
    if (run && (!hasEnded(run.status) || this.#mayBeRepeated(run))) return null;
    const attempt = this.#delivery.takeRecommit(threadId, runId);
    if (attempt === null) return null;
    // Without a run the process ended before it was asked for.
    if (!run || run.status === "done") return this.#commitAfter(threadId, run ? attempt + 1 : attempt);
    this.#merges.giveUpLanding(threadId);
    log(`Hook-fix run ${runId} did not finish cleanly; not committing again.`);
    return null;
  }

  /** Whether the run has failed, and the person may still send it again, since no later one has gone on with the files. */
  #mayBeRepeated({ id, status, threadId }: Run): boolean {
    if (status === "done") return false;
    const runs = this.#options.controller.runs.listForThread(threadId);
    const later = runs.slice(runs.findIndex((run) => run.id === id) + 1);
    return !later.some((run) => run.status === "done" && run.mode === "implementing");
  }

  /** Whoever commits otherwise goes on without the run that was to make that possible, and failed. */
  #forgetFailedRun(threadId: string): void {
    const { merging, recommitRunId } = this.#delivery.branch(threadId) ?? {};
    const runId = merging?.runId ?? recommitRunId;
    const run = runId ? this.#options.controller.runs.latestFor(runId) : null;
    if (!runId || !run || !this.#mayBeRepeated(run) || !hasEnded(run.status)) return;
    this.#delivery.takeMergingRun(threadId, runId);
    this.#delivery.takeRecommit(threadId, runId);
    this.#merges.giveUpLanding(threadId);
  }

  /** Commits what a run was asked for. A merge that waits for it lands only when that leads to a commit. */
  async #commitAfter(threadId: string, attempt?: number): Promise<CommitResult> {
    const result = await this.followUp(threadId, await this.commit(threadId, { unasked: true }), { attempt });
    const isGoingOn = result.status === "hook-failed" && result.followUpRunId !== null;
    if (!isGoingOn) this.#merges.giveUpLanding(threadId);
    return result;
  }

  #isBusy(threadId: string, runId?: string): boolean {
    const { runs } = this.#options.controller;
    if (runId === undefined) return runs.hasActive(threadId);
    return runs.hasWorkingBesides(threadId, runId) || runs.hasActiveStage(threadId);
  }

  #changesIn({ workspace }: RepoCopy, changes: ListedChanges): ListedChanges {
    return repoChanges(changes, this.#options.dir, workspace.checkpoint.excludedRoots);
  }

  async #identity(root: string): Promise<CommitIdentity> {
    const setting = async (name: string) => {
      const { exitCode, stdout } = await this.#options.git({ argv: ["config", "--get", name], cwd: root });
      return exitCode === 0 ? stdout : null;
    };
    const [git_commit_name, git_commit_email] = await Promise.all([setting("user.name"), setting("user.email")]);
    const identity = resolveCommitIdentityFromUser({ git_commit_name, git_commit_email });
    const { author } = DELIVERY_LIMITS;
    return { ...identity, name: cutText(identity.name, author), email: cutText(identity.email, author) };
  }

  /** Gives the thread a run that makes a delivery possible. */
  #submitFollowUp({ prompt, ...run }: DeliveryRun): void {
    const { controller, dir } = this.#options;
    const where = dir && `Repository: ${dir}. Work only in this repository's copy under ${dir}/.\n\n`;
    controller.submitDeliveryRun({ ...run, prompt: where + prompt });
  }
}

function listed(skipped: readonly SkippedPath[]): SkippedPath[] {
  return skipped.filter(({ path }) => path.length <= WORKSPACE_PATH_MAX).slice(0, DELIVERY_LIMITS.skippedFiles);
}
