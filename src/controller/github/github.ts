/*
 * Joins what is needed to reach GitHub with one sign-in and follows pull requests through it. The
 * constructor builds one API client and one token source, which the watcher and the thread pull
 * requests share, and hands the watcher the controller's runs, settings and threads as small
 * callbacks. On each look the watcher calls back into `#sync`, which passes the snapshot on to the
 * delivery of the pull request's repository. Comments recorded here land in the same store that
 * the watcher reads before it decides on a follow-up.
 */
import { GITHUB_CAPABILITIES_SETTING } from "#ipc/github.ts";
import type { Log } from "#lib/log.ts";
import { fetchCheckFailureContext } from "#lib/runtime/github/check-failures.ts";
import { GithubApi } from "#lib/runtime/github/github-api.ts";
import { normalizeGithubCapabilities } from "#shared/github-app/capability-registry.ts";
import type { GithubCli } from "../delivery/github-cli.ts";
import { isNews, laterHead } from "../delivery/github-pull-requests.ts";
import type { Controller } from "../facade/controller.ts";
import type { PostedComment, WatchedPullRequest } from "../storage/github-watch.ts";
import { GithubWatchStore } from "../storage/github-watch.ts";
import type { Run } from "../storage/runs/run.ts";
import type { FollowUpServices } from "./follow-ups.ts";
import { isCiFix } from "./follow-ups.ts";
import { PrWatcher } from "./pr-watcher.ts";
import type { Snapshot } from "./snapshots.ts";
import { ThreadPullRequests } from "./thread-pull-requests.ts";
import { GithubToken } from "./token.ts";

type GithubOptions = {
  controller: Pick<Controller, "database" | "delivery" | "runs" | "settings" | "submitGithubFollowUp" | "threads">;
  gh: GithubCli;
  /** GitHub's own interface, unless another one is given. */
  url?: string | undefined;
  alert: FollowUpServices["alert"];
  cancelRun(runId: string): Promise<unknown>;
  /** Whoever shows the thread should look again. */
  changed(threadId: string): void;
  log: Log;
  now?: () => number;
};

/** GitHub as the person's own sign-in reaches it: for the agents of threads, and to follow what threads opened there. */
export class Github {
  readonly api: GithubApi;
  readonly token: GithubToken;
  /**
   * Idle once built: it looks at pull requests by itself only after `start`, `nudge` or `viewed`.
   * `hasNothingToRepair` works without any of them.
   */
  readonly watcher: PrWatcher;
  readonly pullRequests: ThreadPullRequests;
  readonly #store: GithubWatchStore;
  readonly #controller: GithubOptions["controller"];

  constructor({ alert, cancelRun, changed, controller, gh, log, now, url }: GithubOptions) {
    const { database, runs, settings, threads } = controller;
    // An absent or empty `url` is left out altogether, so that the client falls back on its own
    // address.
    const api = new GithubApi({ ...(url && { url }) });
    this.api = api;
    this.token = new GithubToken(gh);
    this.#store = new GithubWatchStore(database);
    this.#controller = controller;
    this.pullRequests = new ThreadPullRequests({
      delivery: controller.delivery,
      api,
      token: this.token,
      gh,
      changed,
      log,
    });
    this.watcher = new PrWatcher({
      store: this.#store,
      token: this.token,
      api,
      // Read anew for each decision, so a changed setting counts from the next follow-up without a
      // new watcher.
      capabilities: () => normalizeGithubCapabilities(settings.get(GITHUB_CAPABILITIES_SETTING)),
      syncPullRequest: (pull, snapshot) => this.#sync(pull, snapshot),
      checkFailures: (token, { repoFullName: fullName }, headSha) =>
        fetchCheckFailureContext(api, { token, fullName, headSha }),
      followUps: {
        listRuns: (threadId) => runs.listForThread(threadId),
        foldQueued: (threadId, fold) => runs.foldIntoQueuedGithubFollowUp(threadId, fold),
        queued: (threadId) => runs.queuedGithubFollowUp(threadId),
        saveContext: (runId, context) => runs.saveGithubContext(runId, context),
        cancel: cancelRun,
        submit: (followUp) => controller.submitGithubFollowUp(followUp),
        ownsCommit: (threadId, sha) => this.#ownsCommit(threadId, sha),
        // An untitled thread gives null, not an empty string.
        threadTitle: (threadId) => threads.get(threadId).title || null,
        alert,
        log,
      },
      changed,
      log,
      ...(now && { now }),
    });
  }

  /** Remembers what an agent wrote in the person's name, so that nobody takes it for a reviewer's words. */
  recordPosted(posted: PostedComment): void {
    this.#store.recordPosted(posted);
  }

  /** Whether what a run was to do on GitHub has been settled there without it. Fails when GitHub does not tell. */
  async isSettled(run: Run): Promise<boolean> {
    // The kind of run is tested first: any other run gives false without a request to GitHub, and
    // so cannot fail here.
    return isCiFix(run) && (await this.watcher.hasNothingToRepair(run.threadId));
  }

  /**
   * True makes the watcher call `changed` for the thread.
   */
  #sync({ headBranch, key, repoDir, threadId }: WatchedPullRequest, snapshot: Snapshot): boolean {
    const delivery = this.#controller.delivery.forRepo(repoDir);
    const { number, repoFullName } = key;
    // Number and repository are not enough: with another head branch it counts as unknown, and
    // nothing is synced.
    const known = delivery
      .pullRequests(threadId)
      .find((pull) => pull.number === number && pull.repoFullName === repoFullName && pull.headBranch === headBranch);
    if (!known) return false;
    // A copy, so the watcher goes on with the head GitHub gave, while storing and comparing below
    // both use the one chosen here.
    const seen = { ...snapshot, headSha: laterHead(delivery.commits(threadId), snapshot.headSha, known.headSha) };
    // The sync has to stand first: `isNews` only narrows the answer, and in front it would keep
    // snapshots without news from being synced.
    return delivery.syncPullRequest(threadId, known, seen) && isNews(seen, known);
  }

  /**
   * Decides whether checks that had already failed at the first look still get a fix: on an own
   * commit they do.
   */
  #ownsCommit(threadId: string, sha: string): boolean {
    const { delivery } = this.#controller;
    // A thread may have branches in several repositories, and one owner is enough: if only the
    // second knows the commit, the answer is true. Without branches it is false.
    return delivery.branches(threadId).some(({ repoDir }) => delivery.forRepo(repoDir).ownsCommit(threadId, sha));
  }
}
