import type { DeliveryRemote, PullRequest, PullRequestResult, PushResult } from "#ipc/delivery.ts";
import { ensureCoauthorTrailer } from "#lib/agent-runs/commit-message.ts";
import { fallbackPrMetadata } from "#lib/agent-runs/pr-body.ts";
import { sameRepo } from "#lib/agent-runs/pr-stage/github-full-name.ts";
import type { Log } from "#lib/log.ts";
import { KeyedQueue } from "#shared/keyed-queue.ts";
import type { Delivery } from "../storage/delivery/delivery.ts";
import type { ThreadBranch, ThreadPullRequest, ThreadPush } from "../storage/delivery/delivery-records.ts";
import type { Remote } from "../workspace/git/remote.ts";
import { checkedOut, remoteBaseBranch, resolveRemote } from "../workspace/git/remote.ts";
import type { GitWriter } from "./git-writer.ts";
import type { GithubCli } from "./github-cli.ts";
import { githubCliProblem } from "./github-cli.ts";
import type { GithubPullRequest } from "./github-pull-requests.ts";
import {
  createPullRequest,
  findOpenPullRequest,
  isNews,
  laterHead,
  pullRequestHead,
  viewPullRequest,
} from "./github-pull-requests.ts";
import { pushThreadBranch } from "./push-branch.ts";
import type { RemotePrograms } from "./remote-programs.ts";
import type { RepoContext } from "./repo-views.ts";

/** How old what is known of a pull request may be. */
const PULL_REQUEST_SYNC_MS = 60_000;
/** Commits can come while an earlier one is on its way. */
const MOST_PUSHES = 3;

export type LocalPublishOptions = {
  /** The repository's folder in those of the threads. */
  dir: string;
  /** What is on record for that repository. */
  delivery: Delivery;
  git: GitWriter;
  gh: GithubCli;
  /** Runs an action on that repository. */
  operation<Result>(threadId: string, action: (context: RepoContext) => Promise<Result>): Promise<Result>;
  /** The commit of the thread's that is under way there. */
  committing(threadId: string): Promise<unknown> | undefined;
  /** The folder with the application's data. */
  dataDir: string;
  programs: RemotePrograms;
  firstPrompt(threadId: string): string;
  /** Tells who shows the thread's delivery. Never fails. */
  changed(threadId: string): void;
  log: Log;
};

export type PushOptions = {
  /** An agent or the application itself wants this, not the person. */
  unasked?: boolean | undefined;
};

export type PullRequestOptions = PushOptions & {
  title?: string | undefined;
  body?: string | undefined;
  draft?: boolean | undefined;
};

type Opened = Omit<PullRequest, "repoFullName" | "headRepoFullName" | "headBranch" | "status"> & {
  status: "created" | "existing";
};

type Pushing = PushOptions & {
  /** It happens whatever is on record. */
  isRepeated?: boolean;
  /** It follows a commit. */
  isFollowUp?: boolean;
};

type Refused<Result> = Extract<Result, { status: "refused" }>;
type Pushed = Extract<PushResult, { status: "pushed" }> & {
  to: Remote;
  /** No push was needed, by what is on record. */
  isOnRecord: boolean;
};

/** Takes the work of threads in one repository to its remote, and keeps their pull requests there up to date. */
export class LocalPublish {
  readonly #options: LocalPublishOptions;
  /** By thread. */
  readonly #queue = new KeyedQueue();
  /** By thread, why its last push failed, for whoever was not there to read it. */
  readonly #refusals = new Map<string, string>();

  constructor(options: LocalPublishOptions) {
    this.#options = options;
  }

  push(threadId: string, options: PushOptions = {}): Promise<PushResult> {
    return this.#queue.run(threadId, async () => {
      // The branch may be gone from the remote since the last push.
      const pushed = await this.#push(threadId, { ...options, isRepeated: true });
      if (pushed.status === "refused") return pushed;
      const { to: _, isOnRecord: __, ...result } = pushed;
      return result;
    });
  }

  /** Opens a pull request for the thread's branch, or brings the open one up to date. */
  pullRequest(threadId: string, options: PullRequestOptions = {}): Promise<PullRequestResult> {
    return this.#queue.run(threadId, () => this.#pullRequest(threadId, options));
  }

  /** Asks GitHub about the thread's open pull requests, unless that was done just now. */
  syncPullRequests(threadId: string): Promise<{ changed: boolean }> {
    return this.#queue.run(threadId, async () => ({ changed: (await this.#sync(threadId)).changed }));
  }

  /** Pushes a new commit to the pull request that is open for its branch. Never fails. */
  afterCommit(threadId: string, options: PushOptions = {}): Promise<void> {
    const { log } = this.#options;
    const failure = `Pushing thread ${threadId}'s new commit to its pull request failed`;
    return this.#queue
      .run(threadId, async () => {
        const pushed = await this.#pushToOpenPullRequest(threadId, options);
        if (pushed?.status === "refused") log(`${failure}: ${pushed.message}`);
      })
      .catch((error: unknown) => log(`${failure}.`, error));
  }

  async #pushToOpenPullRequest(threadId: string, options: PushOptions) {
    const { delivery, git, operation } = this.#options;
    const branch = delivery.branch(threadId);
    const isFromBranch = (pull: ThreadPullRequest) => pull.headBranch === branch?.branchName;
    const isOpen = delivery.pullRequests(threadId).some((pull) => pull.status === "open" && isFromBranch(pull));
    if (!branch?.tipSha || !isOpen) return null;
    // Without an answer nothing is pushed: somebody may have merged it.
    const { open } = await this.#sync(threadId, { isForced: true });
    const remote = await operation(threadId, (context) => remoteOf(git, context, branch));
    const isWaiting = open.some(
      (pull) => isFromBranch(pull) && sameRepo(pull.headRepoFullName, remote?.githubPush ?? null),
    );
    return isWaiting ? this.#push(threadId, { ...options, isFollowUp: true }) : null;
  }

  async #push(threadId: string, options: Pushing): Promise<Pushed | Refused<PushResult>> {
    const pushed = await this.#pushLatest(threadId, options);
    if (pushed.status === "pushed") this.#refusals.delete(threadId);
    else if (pushed.reason !== "no-commits") this.#refusals.set(threadId, pushed.message);
    this.#options.changed(threadId);
    return pushed;
  }

  /** Pushes until the remote has the latest commit. */
  async #pushLatest(threadId: string, options: Pushing): Promise<Pushed | Refused<PushResult>> {
    const { committing, delivery, operation } = this.#options;
    for (let count = 1; ; count++) {
      const pushed = await operation(threadId, (context) => this.#pushOnce(threadId, context, options));
      const commit = committing(threadId);
      if (commit && pushed.status === "refused" && pushed.reason === "branch-moved" && count < MOST_PUSHES) {
        // It has moved the branch, and is not on record yet.
        await commit.catch(() => {});
        continue;
      }
      if (pushed.status === "refused") return pushed;
      await this.#sync(threadId);
      const tip = delivery.branch(threadId)?.tipSha;
      if (!tip || tip === pushed.sha || count === MOST_PUSHES) return pushed;
    }
  }

  async #pushOnce(
    threadId: string,
    context: RepoContext,
    { isFollowUp = false, isRepeated = false, unasked = false }: Pushing,
  ): Promise<Pushed | Refused<PushResult>> {
    const { changed, dataDir, delivery, dir, git, programs } = this.#options;
    const refused = (reason: Refused<PushResult>["reason"], message: string) =>
      ({ status: "refused", dir, reason, message }) as const;
    if (context.source === "folder")
      return refused("not-git", "This folder is not a Git repository, so there is nothing to push.");
    const branch = delivery.branch(threadId);
    if (!branch?.tipSha) return refused("no-commits", "Commit this thread’s changes before pushing.");
    const remote = await remoteOf(git, context, branch);
    if (!remote) return refused("no-remote", NO_REMOTE);

    const { branchName, tipSha: tip } = branch;
    const pushed = { status: "pushed", dir, remote: remote.name, branch: branchName, sha: tip, to: remote } as const;
    const isOnRecord = pushedSha(delivery.push(threadId), remote, branchName) === tip;
    if (isOnRecord && !isRepeated) return { ...pushed, forced: false, isOnRecord };
    const toTell = unasked ? null : await programs.toTell(git, context.root, !isFollowUp);
    if (toTell) return refused("sign-in", toTell);
    const outcome = await pushThreadBranch(git, {
      repoRoot: context.root,
      remote,
      branch: branchName,
      tip,
      isOwnCommit: (sha) => delivery.ownsCommit(threadId, sha),
      unasked,
      programs: await programs.allowed(git, context.root),
      dataDir,
    });
    if (outcome.status === "failed") return refused(outcome.reason, outcome.message);
    delivery.recordPush(threadId, { branchName, remote: remote.name, remoteUrl: remote.url, sha: tip });
    if (remote.githubPush) delivery.recordPushedHead(threadId, remote.githubPush, branchName, tip);
    changed(threadId);
    return { ...pushed, forced: outcome.forced, isOnRecord: false };
  }

  async #pullRequest(threadId: string, options: PullRequestOptions): Promise<PullRequestResult> {
    const { changed, delivery, dir, gh, operation } = this.#options;
    const refused = (reason: Refused<PullRequestResult>["reason"], message: string) =>
      ({ status: "refused", dir, reason, message }) as const;
    // Before the push: nothing is published for a pull request that cannot open.
    const obstacle = await operation(threadId, (context) => this.#obstacle(threadId, context));
    if (obstacle) return refused(...obstacle);
    const problem = await githubCliProblem(gh);
    if (problem) return refused(problem.reason, problem.message);

    const pushed = await this.#push(threadId, { unasked: options.unasked });
    if (pushed.status === "refused") return pushed;
    const { branch, to: remote } = pushed;
    const { github, githubPush } = remote;
    if (!github || !githubPush) return refused("not-github", notOnGithub(remote));
    const found = await findOpenPullRequest(gh, { repo: github, headRepo: githubPush, branch });
    if (found?.status === "failed") return refused("failed", found.message);

    const opened = found
      ? asFound({ ...found, headSha: laterHead(delivery.commits(threadId), found.headSha, pushed.sha) }, pushed.sha)
      : await this.#open(threadId, pushed, github, options);
    if (opened.status === "refused") return refused(opened.reason, opened.message);
    const { status, ...pullRequest } = opened;
    const key = { repoFullName: github, headRepoFullName: githubPush, headBranch: branch };
    delivery.upsertPullRequest(threadId, { ...pullRequest, ...key });
    // It was not found and is there all the same, so only GitHub knows what it says.
    if (!found && status === "existing") await this.#sync(threadId, { isForced: true });
    changed(threadId);
    const recorded = delivery
      .pullRequests(threadId)
      .find(({ headBranch, repoFullName }) => headBranch === branch && repoFullName === github);
    return { status, dir, pullRequest: pullRequestView(recorded!) };
  }

  async #open(
    threadId: string,
    { branch, isOnRecord, sha, to: remote }: Pushed,
    github: string,
    { title, body, draft = false, unasked }: PullRequestOptions,
  ): Promise<Opened | { status: "refused"; reason: "no-target" | "failed"; message: string }> {
    const { delivery, firstPrompt, gh, operation } = this.#options;
    const base = await operation(threadId, (context) => this.#target(threadId, context));
    if (!base)
      return {
        status: "refused",
        reason: "no-target",
        message: "Check out the branch this pull request should go into, then try again.",
      };
    const texts = fallbackPrMetadata(firstPrompt(threadId), delivery.commits(threadId).reverse());
    const request = {
      repo: github,
      base,
      head: pullRequestHead(remote, branch),
      title: title?.trim() || texts.title,
      body: body?.trim() ? ensureCoauthorTrailer(body) : texts.body,
      draft,
    };
    let created = await createPullRequest(gh, request);
    // The branch may be gone from the remote since.
    if (created.status === "failed" && isOnRecord) {
      const pushed = await this.#push(threadId, { isRepeated: true, unasked });
      if (pushed.status === "pushed") created = await createPullRequest(gh, request);
    }
    if (created.status === "failed") return { status: "refused", reason: "failed", message: created.message };
    const isDraft = draft && created.status === "created";
    return { ...created, title: request.title, baseBranch: base, draft: isDraft, headSha: sha };
  }

  /** Why no pull request can open for the thread's branch, whatever GitHub says. */
  async #obstacle(
    threadId: string,
    context: RepoContext,
  ): Promise<[reason: "not-git" | "no-commits" | "no-remote" | "not-github", message: string] | null> {
    const { delivery, git } = this.#options;
    if (context.source === "folder")
      return ["not-git", "This folder is not a Git repository, so it cannot open a pull request."];
    const branch = delivery.branch(threadId);
    if (!branch?.tipSha) return ["no-commits", "Commit this thread’s changes before opening a pull request."];
    const remote = await remoteOf(git, context, branch);
    if (!remote) return ["no-remote", NO_REMOTE];
    return remote.github ? null : ["not-github", notOnGithub(remote)];
  }

  /** The branch on GitHub that a new pull request goes into. */
  async #target(threadId: string, { root, workspace }: RepoContext): Promise<string | null> {
    const { delivery, git } = this.#options;
    if (workspace.checkpoint.baseBranch) return workspace.checkpoint.baseBranch;
    const branch = delivery.branch(threadId);
    const current = await checkedOut(git, root);
    const target = current && current !== branch?.branchName ? current : branch?.mergedInto;
    return target ? remoteBaseBranch(git, root, target) : null;
  }

  /** Reads the thread's open pull requests, and gives those that GitHub says are open. */
  async #sync(threadId: string, { isForced = false } = {}): Promise<{ changed: boolean; open: ThreadPullRequest[] }> {
    const { changed, delivery, gh, log } = this.#options;
    const open: ThreadPullRequest[] = [];
    let hasChanged = false;
    for (const pull of delivery.pullRequests(threadId)) {
      const age = pull.lastSyncedAt ? Date.now() - Date.parse(pull.lastSyncedAt) : Number.POSITIVE_INFINITY;
      if (pull.status !== "open" || (!isForced && age < PULL_REQUEST_SYNC_MS)) continue;
      const told = await viewPullRequest(gh, { repo: pull.repoFullName, number: pull.number }).catch((error) => {
        log("Reading a pull request with GitHub CLI failed.", error);
        return null;
      });
      if (told?.number !== pull.number) continue;
      const seen = { ...told, headSha: laterHead(delivery.commits(threadId), told.headSha, pull.headSha) };
      if (!delivery.syncPullRequest(threadId, pull, seen)) continue;
      hasChanged ||= isNews(seen, pull);
      if (seen.status === "open") open.push(pull);
    }
    if (hasChanged) changed(threadId);
    return { changed: hasChanged, open };
  }

  /** Where the thread's branch is pushed, and how far it is there; null without a remote. */
  async remoteView(threadId: string, context: RepoContext): Promise<DeliveryRemote | null> {
    const { delivery, git } = this.#options;
    const branch = delivery.branch(threadId);
    const remote = await remoteOf(git, context, branch);
    if (!remote) return null;
    const refusal = this.#refusals.get(threadId) ?? null;
    const sha = branch && pushedSha(delivery.push(threadId), remote, branch.branchName);
    return { ...remote, pushedSha: sha, ahead: branch?.tipSha != null && branch.tipSha !== sha, refusal };
  }
}

const NO_REMOTE = "This repository has no remote to push to. Commit and merge here instead.";

function notOnGithub({ name }: Remote): string {
  return `${name} is not on GitHub, so this thread can push there but not open a pull request.`;
}

function asFound({ number, url, title, draft, baseBranch, headSha }: GithubPullRequest, pushed: string): Opened {
  return {
    status: "existing",
    number,
    url,
    title,
    draft,
    baseBranch: baseBranch ?? "main",
    headSha: headSha ?? pushed,
  };
}

async function remoteOf(git: GitWriter, context: RepoContext, branch: ThreadBranch | null): Promise<Remote | null> {
  const { root, source, workspace } = context;
  if (source === "folder") return null;
  const target = workspace.checkpoint.baseBranch ?? (await checkedOut(git, root));
  return resolveRemote(git, root, { thread: branch?.branchName ?? null, target });
}

/** What the last push left of the branch on this remote. Another address is another remote. */
function pushedSha(push: ThreadPush | null, { name, url }: Remote, branchName: string): string | null {
  return push?.remote === name && push.remoteUrl === url && push.branchName === branchName ? push.sha : null;
}

/** What windows and tools are told. */
export function pullRequestView(recorded: ThreadPullRequest): PullRequest {
  const { mergedAt: _, closedAt: __, lastSyncedAt: ___, createdAt: ____, ...pullRequest } = recorded;
  return pullRequest;
}
