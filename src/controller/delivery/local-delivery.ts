import type {
  ApplyRequestEntry,
  ApplyResult,
  CommitFile,
  CommitFileContent,
  CommitResult,
  DeliveryCommit,
  DeliveryState,
  MergeResult,
  PullRequestResult,
  PushResult,
} from "#ipc/delivery.ts";
import type { CommitDiffPayload } from "#shared/delivery/commit-diff.ts";
import { KeyedQueue } from "#shared/keyed-queue.ts";
import { inTime } from "#shared/waiting.ts";
import { mapConcurrent } from "../base/paths.ts";
import type { DeliveryContext } from "../facade/folder-delivery.ts";
import { NotMaterialized } from "../facade/folder-delivery.ts";
import type { ThreadBranch } from "../storage/delivery/delivery-records.ts";
import type { LeftInCopy } from "../storage/delivery/uncommitted-threads.ts";
import { UncommittedThreads } from "../storage/delivery/uncommitted-threads.ts";
import { changesBeside, writableRepoDirs } from "../workspace/copies/repo-checkpoint.ts";
import type { ListedChanges } from "../workspace/files/changes.ts";
import type { PreparedWorkspace } from "../workspace/files/files.ts";
import { DeliveryRefused } from "./delivery-refused.ts";
import type { DeliveryServices } from "./delivery-services.ts";
import { endUnfinished } from "./end-unfinished.ts";
import { firstPrompt } from "./first-prompt.ts";
import { applyCounts, applyToFolder, isLacking } from "./folder-apply.ts";
import { CommitInspection } from "./inspect.ts";
import type { PullRequestOptions, PushOptions } from "./publish.ts";
import type { CommitOptions } from "./repo-delivery.ts";
import { RepoDelivery } from "./repo-delivery.ts";
import type { DeliveryRepo } from "./repo-views.ts";
import { deliveryRepos, RepoUnavailable, repoContext, repoCopy } from "./repo-views.ts";
import { openScratch } from "./scratch-checkout.ts";
import { reserveBranches } from "./thread-branches.ts";

const REPOS_AT_ONCE = 8;
/** How long a prompt waits for other work on the folder: where something is new there, and where it only may be. */
const LONGEST_WAIT_MS = { behind: 5_000, upToDate: 1_000 };

export type LocalDeliveryOptions = DeliveryServices;

/** Which repositories an action is for, by their folders; all of the thread's when none are named. */
export type Selected = { repoDirs?: readonly string[] | undefined };

type CommitToShow = { threadId: string; repoDir: string; sha: string };

/** Brings the work of threads home: from their copies onto branches of the person's repositories, and on from there. */
export class LocalDelivery {
  readonly #options: LocalDeliveryOptions;
  readonly #repos = new Map<string, RepoDelivery>();
  readonly #uncommitted: UncommittedThreads;
  /** What writes to a thread's branches and copy, one after another. */
  readonly #writes = new KeyedQueue();
  readonly #reads = new KeyedQueue();
  /** By thread, the read that has not begun yet. It is new enough for all who ask until then. */
  readonly #nextReads = new Map<string, { isFollowed: boolean; state: Promise<DeliveryState> }>();
  #scratchRoot: Promise<string> | null = null;

  constructor(options: LocalDeliveryOptions) {
    this.#options = options;
    this.#uncommitted = new UncommittedThreads(options.controller.database);
  }

  /** How far the thread's work has come home. Who follows that asks again before long, and so may hear of news then. */
  state(threadId: string, { isFollowed = false } = {}): Promise<DeliveryState> {
    const next = this.#nextReads.get(threadId);
    if (next) {
      next.isFollowed &&= isFollowed;
      return next.state;
    }
    const read = { isFollowed, state: this.#reads.run(threadId, () => this.#readState(threadId)) };
    this.#nextReads.set(threadId, read);
    return read.state;
  }

  async #readState(threadId: string): Promise<DeliveryState> {
    const { controller } = this.#options;
    const { isFollowed } = this.#nextReads.get(threadId)!;
    this.#nextReads.delete(threadId);
    try {
      return await controller.deliveryRead(threadId, async (context) => {
        const repos = deliveryRepos(context);
        const changes = await controller.files.allChanges(context.workspace, { isFollowed });
        if (repos.length === 0) {
          const unapplied = await applyCounts(context, changes);
          this.#tellLists(threadId, isLacking(unapplied) ? "unapplied" : null);
          return { kind: "folder", unapplied };
        }
        const states = await mapConcurrent(repos, REPOS_AT_ONCE, async (repo) => ({
          ...repo,
          ...(await this.#repoState(threadId, context, repo.dir, changes)),
        }));
        const beside = changesBeside(context.workspace.checkpoint, changes);
        const uncommitted = states.filter((repo) => repo.uncommitted);
        const isRefused = uncommitted.some(({ refusal }) => refusal !== null);
        const unapplied = beside && beside.counts.total > 0 ? await applyCounts(context, beside) : undefined;
        const isUnapplied = unapplied !== undefined && isLacking(unapplied);
        const left = uncommitted.length > 0 ? "uncommitted" : isUnapplied ? "unapplied" : null;
        this.#tellLists(threadId, isRefused ? "refused" : left);
        return { kind: "git", repos: states, ...(unapplied && { unapplied }) };
      });
    } catch (error) {
      if (error instanceof NotMaterialized) return { kind: "not-materialized" };
      throw error;
    }
  }

  async #repoState(threadId: string, context: DeliveryContext, dir: string, changes: ListedChanges) {
    const repo = this.#repo(dir);
    try {
      return await repo.state(threadId, await repoContext(context, dir), changes);
    } catch (error) {
      if (!(error instanceof RepoUnavailable)) throw error;
      return repo.unavailableState(threadId, repoCopy(context.workspace, dir), changes, error.message);
    }
  }

  /** Commits the changes of the thread's copy, each repository's on the thread's branch there. */
  commit(
    threadId: string,
    { repoDirs, ...options }: Selected & CommitOptions = {},
  ): Promise<{ results: CommitResult[] }> {
    return this.#write(threadId, async () => {
      const { controller } = this.#options;
      const workspace = controller.deliveryCopy(threadId);
      if (!repoDirs?.length && writableRepoDirs(workspace.checkpoint).length === 0) {
        if (options.runId)
          throw new DeliveryRefused(
            "This folder has no Git repository to commit to. The person applies the changes to it when they want them.",
          );
        await this.look(threadId);
        return { results: [] };
      }
      // Read before the folder is claimed: that takes long, and most runs leave nothing to commit.
      const changes = await controller.files.allChanges(workspace);
      const dirs = repoDirs ?? (await this.#uncommittedRepos(threadId, workspace, changes));
      if (dirs.length === 0) {
        const hasBeside = changesBeside(workspace.checkpoint, changes)?.counts.total;
        if (hasBeside && options.runId)
          throw new DeliveryRefused(
            "All that changed lies beside the Git repositories. The person applies it to the folder when they want it.",
          );
        if (hasBeside) await this.look(threadId);
        else this.#tellLists(threadId, null);
        return { results: [] };
      }
      const repos = await this.#reserve(threadId, dirs);
      const results: CommitResult[] = [];
      try {
        for (const { dir } of repos)
          results.push(
            await this.#repo(dir)
              .commit(threadId, { ...options, changes })
              .catch((error) => refusalOf(dir, error)),
          );
      } finally {
        // A new run makes the thread busy, so none is asked for before the last repository had its turn. The agent that
        // commits while it works reads what the hook said by itself.
        if (!options.runId)
          for (const [index, result] of results.entries())
            results[index] = await this.#repo(result.dir).followUp(threadId, result, options);
        // Hooks take long, and the person may have changed files meanwhile.
        await this.look(threadId);
      }
      return { results };
    });
  }

  /** Has lists tell what the thread's copy still holds. Without an answer they tell what they did before. Never fails. */
  async look(threadId: string): Promise<void> {
    await this.state(threadId).catch((error: unknown) =>
      this.#options.log(`Could not see what thread ${threadId} left in its copy.`, error),
    );
  }

  #tellLists(threadId: string, left: LeftInCopy | null): void {
    if (this.#uncommitted.set(threadId, left)) this.#options.changed(threadId);
  }

  async #uncommittedRepos(threadId: string, workspace: PreparedWorkspace, changes: ListedChanges): Promise<string[]> {
    const dirs = writableRepoDirs(workspace.checkpoint);
    const uncommitted = await mapConcurrent(dirs, REPOS_AT_ONCE, (dir) =>
      this.#repo(dir).isUncommitted(threadId, repoCopy(workspace, dir), changes),
    );
    return dirs.filter((_, index) => uncommitted[index]);
  }

  #reserve(threadId: string, repoDirs: readonly string[]): Promise<DeliveryRepo[]> {
    const { controller } = this.#options;
    return controller.deliveryOperation(threadId, async (context) => {
      const selected = select(context, repoDirs);
      const opened = await mapConcurrent(deliveryRepos(context), REPOS_AT_ONCE, async (repo) => {
        try {
          return [{ ...repo, context: await repoContext(context, repo.dir) }];
        } catch (error) {
          if (error instanceof RepoUnavailable) return [];
          throw error;
        }
      });
      await reserveBranches(controller.delivery, threadId, opened.flat(), firstPrompt(controller.runs, threadId));
      return selected;
    });
  }

  /**
   * Goes on with what waited for a run of the thread, once that has ended. Null when there was nothing to do. Never fails.
   * `autoCommit` false leaves alone what the person only has to commit again.
   */
  async afterRun(threadId: string, { autoCommit = true } = {}): Promise<{ results: CommitResult[] } | null> {
    const { controller, log } = this.#options;
    const isWaiting = ({ landingInto, merging, recommitRunId }: ThreadBranch) =>
      Boolean(recommitRunId || (merging ? merging.runId : landingInto));
    if (!controller.delivery.branches(threadId).some(isWaiting)) return null;
    try {
      return await this.#write(threadId, () => this.#followThrough(threadId, autoCommit));
    } catch (error) {
      if (!(error instanceof NotMaterialized)) log(`Following through delivery for thread ${threadId} failed.`, error);
      return null;
    }
  }

  async #followThrough(threadId: string, autoCommit: boolean): Promise<{ results: CommitResult[] } | null> {
    const { delivery, runs } = this.#options.controller;
    const results: CommitResult[] = [];
    for (const { dir } of await this.#list(threadId)) {
      if (runs.hasActive(threadId)) break;
      const branch = delivery.forRepo(dir).branch(threadId);
      if (!autoCommit && !branch?.merging && !branch?.landingInto) continue;
      const result = await this.#repo(dir)
        .afterRun(threadId)
        .catch((error) => refusalOf(dir, error));
      if (result) results.push(result);
    }
    return results.length > 0 ? { results } : null;
  }

  /**
   * Has the thread's copy go on from where its work is by now. Call it before each run; the run goes on with the copy as it
   * is when that fails, or when the folder stays taken for too long. Answers what is new, for the agent.
   */
  async catchUp(threadId: string): Promise<string | null> {
    const { controller, log } = this.#options;
    const turn = Promise.withResolvers<boolean>();
    const failed = (error: unknown) => {
      log(`Thread ${threadId} goes on without what is new in its project.`, error);
      return null;
    };
    const catchUp = async (context: DeliveryContext) => {
      turn.resolve(true);
      // A run that began without it must not see its files change.
      if (!(await hasTurn)) return null;
      const news: string[] = [];
      for (const { dir } of deliveryRepos(context)) {
        const told = await repoContext(context, dir)
          .then((repo) => this.#repo(dir).catchUp(threadId, repo))
          .catch(failed);
        if (told) news.push(dir ? `In ${dir}: ${told}` : told);
      }
      return news.join("\n\n") || null;
    };
    // What fails here fails below, too, and is told there.
    const isBehind = await this.#isBehind(threadId).catch(() => false);
    const limit = LONGEST_WAIT_MS[isBehind ? "behind" : "upToDate"];
    const work = this.#write(threadId, () => controller.deliveryOperation(threadId, catchUp)).catch(failed);
    const hasTurn = inTime(Promise.race([turn.promise, work.then(() => true)]), limit, () => false);
    return (await hasTurn) ? work : null;
  }

  #isBehind(threadId: string): Promise<boolean> {
    return this.#options.controller.deliveryRead(threadId, async (context) => {
      for (const { dir } of deliveryRepos(context))
        if (await this.#repo(dir).isBehind(threadId, await repoContext(context, dir))) return true;
      return false;
    });
  }

  /** Merges the thread's commits in one repository into the person's branch: the one that they confirmed, if it is named. */
  merge(threadId: string, repoDir: string, expectTarget?: string): Promise<MergeResult> {
    return this.#write(threadId, async () => {
      await this.#list(threadId, [repoDir]);
      return this.#repo(repoDir).merge(threadId, expectTarget);
    });
  }

  /**
   * Writes changes that lie in no repository into the person's folder, as the person confirmed them. Of files that both
   * changed, the person may keep theirs.
   */
  async apply(threadId: string, requested: readonly ApplyRequestEntry[]): Promise<ApplyResult> {
    const { changed, controller, log } = this.#options;
    if (requested.some(({ action }) => action === "keep") && controller.runs.hasActive(threadId))
      throw new DeliveryRefused("Wait for the current run to finish: its agent may be at work in these files.");
    const result = await controller.deliveryOperation(threadId, async (context) =>
      applyToFolder({ controller, context, requested, scratchRoot: await this.#scratch(), log }),
    );
    changed(threadId);
    await this.look(threadId);
    return result;
  }

  /** Pushes the thread's branch. */
  async push(
    threadId: string,
    { repoDirs, ...options }: Selected & PushOptions = {},
  ): Promise<{ results: PushResult[] }> {
    const results: PushResult[] = [];
    for (const { dir } of await this.#list(threadId, repoDirs))
      results.push(
        await this.#repo(dir)
          .publish.push(threadId, options)
          .catch((error) => refusalOf(dir, error)),
      );
    return { results };
  }

  /** Pushes the thread's branch, and finds or opens a pull request for it. */
  async pullRequest(
    threadId: string,
    { repoDirs, ...options }: Selected & PullRequestOptions = {},
  ): Promise<{ results: PullRequestResult[] }> {
    const results: PullRequestResult[] = [];
    for (const { dir } of await this.#list(threadId, repoDirs))
      results.push(
        await this.#repo(dir)
          .publish.pullRequest(threadId, options)
          .catch((error) => refusalOf(dir, error)),
      );
    return { results };
  }

  /** Asks GitHub how the thread's pull requests are. */
  async syncPullRequests(threadId: string): Promise<{ changed: boolean }> {
    let hasChanged = false;
    if (this.#options.controller.threads.get(threadId).place === "directory") return { changed: false };
    for (const { dir } of await this.#list(threadId)) {
      const { changed } = await this.#repo(dir).publish.syncPullRequests(threadId);
      hasChanged ||= changed;
    }
    return { changed: hasChanged };
  }

  async commits(threadId: string, repoDir: string): Promise<{ commits: DeliveryCommit[] }> {
    await this.#list(threadId, [repoDir]);
    return { commits: this.#options.controller.delivery.forRepo(repoDir).commits(threadId) };
  }

  commitFiles(commit: CommitToShow): Promise<{ files: CommitFile[] }> {
    return this.#inspect(commit, async ({ files }) => ({ files: [...files] }));
  }

  commitDiff({
    path,
    ignoreWhitespace,
    ...commit
  }: CommitToShow & { path?: string | undefined; ignoreWhitespace?: boolean | undefined }): Promise<CommitDiffPayload> {
    return this.#inspect(commit, (inspection) => inspection.diff({ path, ignoreWhitespace }));
  }

  commitFileContent({ path, ...commit }: CommitToShow & { path: string }): Promise<CommitFileContent> {
    return this.#inspect(commit, (inspection) => inspection.fileContent(path));
  }

  #inspect<Result>(
    { repoDir, ...commit }: CommitToShow,
    look: (inspection: CommitInspection) => Promise<Result>,
  ): Promise<Result> {
    const { controller } = this.#options;
    return controller.deliveryRead(commit.threadId, async (context) => {
      const { root: repoRoot } = await repoContext(context, repoDir);
      const delivery = controller.delivery.forRepo(repoDir);
      return look(await CommitInspection.open({ ...commit, repoRoot, delivery }));
    });
  }

  /** Runs what changes the thread's branches or copy. All that it waits for counts as under way. */
  #write<Result>(threadId: string, action: () => Promise<Result>): Promise<Result> {
    const { holds } = this.#options.controller;
    return holds.during(threadId, "delivery", () => this.#writes.run(threadId, action));
  }

  /** The thread's repositories, or those that are named, in their order. */
  #list(threadId: string, repoDirs?: readonly string[]): Promise<DeliveryRepo[]> {
    return this.#options.controller.deliveryRead(threadId, (context) => select(context, repoDirs));
  }

  #repo(dir: string): RepoDelivery {
    let repo = this.#repos.get(dir);
    if (!repo) {
      const { controller } = this.#options;
      repo = new RepoDelivery({
        ...this.#options,
        dir,
        hold: (threadId, work) => controller.holds.during(threadId, "publishing", work),
        operation: (threadId, action) =>
          controller.deliveryOperation(threadId, async (context) => action(await repoContext(context, dir))),
        scratchRoot: () => this.#scratch(),
      });
      this.#repos.set(dir, repo);
    }
    return repo;
  }

  /** Ends what the last controller was writing into folders when it was killed. Never fails. */
  async recover(): Promise<void> {
    try {
      await this.#scratch();
    } catch (error) {
      this.#options.log("Could not look for what delivery left unfinished.", error);
    }
  }

  /** Once for this controller: nobody of the last one works there any more. */
  async #scratch(): Promise<string> {
    this.#scratchRoot ??= this.#openScratch();
    try {
      return await this.#scratchRoot;
    } catch (error) {
      this.#scratchRoot = null;
      throw error;
    }
  }

  async #openScratch(): Promise<string> {
    const { controller, git, log } = this.#options;
    const scratchRoot = await openScratch(controller.database.dataDir);
    await endUnfinished({ git, log, scratchRoot, workspaces: controller.workspaces });
    return scratchRoot;
  }
}

/** One repository that can't be opened keeps no other from its turn. */
function refusalOf(dir: string, error: unknown) {
  if (!(error instanceof RepoUnavailable)) throw error;
  return { status: "refused", dir, reason: "failed", message: error.message } as const;
}

function select(context: Pick<DeliveryContext, "root" | "workspace">, repoDirs?: readonly string[]): DeliveryRepo[] {
  const repos = deliveryRepos(context);
  const missing = repoDirs?.find((wanted) => !repos.some(({ dir }) => dir === wanted));
  if (missing !== undefined) {
    const known = repos.map(({ dir }) => dir || ".").join(", ");
    throw new Error(`Repository ${missing || "."} is not writable in this thread.${known && ` It has: ${known}.`}`);
  }
  return repoDirs ? repos.filter(({ dir }) => repoDirs.includes(dir)) : repos;
}
