import type { GithubFollowUpCapabilities } from "#ipc/github.ts";
import type { Log } from "#lib/log.ts";
import type { CheckFailureContext } from "#lib/runtime/github/check-failures.ts";
import { GithubRateLimitError } from "#lib/runtime/github/rate-limit.ts";
import type { GithubWatchStore, PullRequestKey, WatchedPullRequest, WatchMarks } from "../storage/github-watch.ts";
import type { PullRequestDetail } from "./feedback.ts";
import { fetchDetail } from "./feedback.ts";
import type { FollowUpDecision } from "./follow-up-decision.ts";
import { baselineMarks, decideFollowUp } from "./follow-up-decision.ts";
import type { DispatchOutcome, FollowUpServices } from "./follow-ups.ts";
import {
  dispatchCiFix,
  dispatchReviewFollowUp,
  noteChecksPassed,
  noticeHeldFeedback,
  withdrawCiFix,
} from "./follow-ups.ts";
import type { Ask, RateLimit, Snapshot } from "./snapshots.ts";
import { fetchFingerprints, prKeyString } from "./snapshots.ts";
import type { GithubToken } from "./token.ts";
import { isUnauthorized } from "./token.ts";

const WATCH_TICK_MS = 15_000;
const NUDGE_MS = 1_000;
/** How soon to look again where something goes on, or failed. */
export const ACTIVE_CHECK_MS = 30_000;
export const QUIET_CHECK_MS = 120_000;
export const UNAVAILABLE_RETRY_MS = 300_000;
/** How long something goes on in a thread after the last that happened there. */
const RECENT_ACTIVITY_MS = 600_000;
/** What is left of GitHub's budget for the person's own use. */
const RATE_LIMIT_FLOOR = 500;
const UNKNOWN_RESET_MS = 900_000;
const FINGERPRINT_BATCH = 50;

export type PrWatcherOptions = {
  store: Pick<GithubWatchStore, "watched" | "save" | "touch" | "posted" | "openCount">;
  token: Pick<GithubToken, "get" | "invalidate">;
  api: Ask["api"];
  capabilities(): GithubFollowUpCapabilities;
  /** Keeps what GitHub says of a pull request; true when a window shows something else by that. */
  syncPullRequest(pull: WatchedPullRequest, snapshot: Snapshot): boolean;
  /** What the failed checks of a commit say. */
  checkFailures(token: string, key: PullRequestKey, headSha: string): Promise<CheckFailureContext>;
  followUps: FollowUpServices;
  /** Whoever shows the thread should look again. */
  changed(threadId: string): void;
  log: Log;
  now?: () => number;
  tickMs?: number;
};

/**
 * Follows the open pull requests of all threads, and has their agents work on what fails or is asked for there. What was
 * handled is stored with the run that does it, so nothing is done twice and nothing is passed over, whenever this ends.
 */
export class PrWatcher {
  readonly #options: PrWatcherOptions;
  readonly #now: () => number;
  readonly #tickMs: number;
  /** When each pull request is looked at next; now when it is not here. */
  readonly #due = new Map<string, number>();
  /** When something last happened in a thread. */
  readonly #activity = new Map<string, number>();
  /** The threads that had a pull request to follow at the last look. */
  #watchedThreads: ReadonlySet<string> = new Set();
  readonly #viewedAt = new Map<string, number>();
  #pausedUntil = 0;
  #saidUnavailable = false;
  #timer: NodeJS.Timeout | undefined;
  #running: Promise<void> | null = null;
  #lastTickAt: number | null = null;
  #closed = false;

  constructor(options: PrWatcherOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
    this.#tickMs = options.tickMs ?? WATCH_TICK_MS;
  }

  start(): void {
    if (!this.#timer) this.#schedule(0);
  }

  /** What GitHub was asked is not waited for, since nothing comes of the answer any more. */
  close(): void {
    this.#closed = true;
    clearTimeout(this.#timer);
  }

  /** Something happened in the thread that GitHub will answer to. */
  nudge(threadId: string): void {
    if (this.#closed) return;
    this.#activity.set(threadId, this.#now());
    for (const key of this.#due.keys()) if (key.endsWith(`@${threadId}`)) this.#due.delete(key);
    this.#schedule(NUDGE_MS);
  }

  /** Somebody looks at the thread's pull requests. */
  viewed(threadId: string): void {
    const now = this.#now();
    if (this.#closed || now - (this.#viewedAt.get(threadId) ?? Number.NEGATIVE_INFINITY) < ACTIVE_CHECK_MS) return;
    this.#viewedAt.set(threadId, now);
    this.nudge(threadId);
  }

  /**
   * Whether the thread's pull requests leave no check to repair: each is merged or closed, or its checks pass. GitHub is
   * asked for that, since Tarnwick may have been closed for a while. Fails when it does not tell.
   */
  async hasNothingToRepair(threadId: string): Promise<boolean> {
    const { api, changed, store, syncPullRequest, token: tokens } = this.#options;
    const pulls = store.watched().filter((pull) => pull.threadId === threadId);
    if (pulls.length === 0) return true;
    const given = await tokens.get();
    if (!given.ok) throw new Error(given.message);
    const keys = pulls.map(({ key }) => key);
    const { snapshots } = await fetchFingerprints({ api, token: given.token }, keys);
    if (this.#closed) return false;
    const seen = pulls.map((pull) => ({ pull, snapshot: snapshots.get(prKeyString(pull.key)) }));
    for (const { pull, snapshot } of seen) if (snapshot && syncPullRequest(pull, snapshot)) changed(threadId);
    return seen.every(({ snapshot }) => snapshot && (snapshot.status !== "open" || snapshot.checks === "passing"));
  }

  /** Looks now at what is due. Whoever asks meanwhile joins in. Never fails. */
  tick(): Promise<void> {
    this.#running ??= this.#check()
      .catch((error: unknown) => this.#options.log("Checking pull requests failed.", error))
      .finally(() => {
        this.#lastTickAt = this.#now();
        this.#running = null;
      });
    return this.#running;
  }

  /** There is one next time, whoever asked for it last. */
  #schedule(delayMs: number): void {
    if (this.#closed) return;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.tick().then(() => this.#schedule(this.#tickMs)), delayMs).unref();
  }

  async #check(): Promise<void> {
    const { api, log, store, token: tokens } = this.#options;
    const now = this.#now();
    // The machine slept.
    if (this.#lastTickAt !== null && now - this.#lastTickAt > 4 * this.#tickMs) this.#due.clear();
    const watched = store.watched();
    await this.#withdrawUnwatched(watched);
    if (this.#isPaused()) return;
    const due = this.#dueOf(watched);
    if (due.length === 0) return;

    const given = await tokens.get();
    if (!given.ok) {
      if (!this.#saidUnavailable) log(`Not following pull requests: ${given.message}`);
      this.#saidUnavailable = true;
      this.#pause(UNAVAILABLE_RETRY_MS);
      return;
    }
    this.#saidUnavailable = false;
    const ask = { api, token: given.token };
    for (let from = 0; from < due.length && !this.#closed && !this.#isPaused(); from += FINGERPRINT_BATCH)
      await this.#checkBatch(ask, due.slice(from, from + FINGERPRINT_BATCH));
  }

  #dueOf(watched: readonly WatchedPullRequest[]): WatchedPullRequest[] {
    const now = this.#now();
    const keys = new Set(watched.map(dueKey));
    for (const key of this.#due.keys()) if (!keys.has(key)) this.#due.delete(key);
    return watched.filter((pull) => (this.#due.get(dueKey(pull)) ?? 0) <= now);
  }

  /** With the last pull request of a thread, wherever it was merged or closed, no check is left to repair. */
  async #withdrawUnwatched(watched: readonly WatchedPullRequest[]): Promise<void> {
    const { followUps, store } = this.#options;
    const threadIds = new Set(watched.map(({ threadId }) => threadId));
    const left = this.#watchedThreads.difference(threadIds);
    this.#watchedThreads = threadIds;
    for (const threadId of left) if (store.openCount(threadId) === 0) await withdrawCiFix(followUps, threadId);
  }

  async #checkBatch(ask: Ask, pulls: readonly WatchedPullRequest[]): Promise<void> {
    const { log } = this.#options;
    let snapshots: ReadonlyMap<string, Snapshot | null>;
    try {
      const answer = await fetchFingerprints(
        ask,
        pulls.map(({ key }) => key),
      );
      this.#limited(answer.rateLimit);
      snapshots = answer.snapshots;
    } catch (error) {
      log("Reading pull requests from GitHub failed.", error);
      this.#pause(ACTIVE_CHECK_MS);
      this.#afterFailure(error);
      return;
    }
    for (const pull of pulls) {
      if (this.#closed) return;
      try {
        await this.#checkOne(ask, pull, snapshots.get(prKeyString(pull.key)) ?? null);
      } catch (error) {
        log(`Following ${placeOf(pull)} failed.`, error);
        this.#dueIn(pull, ACTIVE_CHECK_MS);
        this.#afterFailure(error);
      }
    }
  }

  async #checkOne(ask: Ask, pull: WatchedPullRequest, snapshot: Snapshot | null): Promise<void> {
    const { changed, store, syncPullRequest } = this.#options;
    const { threadId, watch } = pull;
    if (!snapshot) return this.#dueIn(pull, UNAVAILABLE_RETRY_MS);
    if (syncPullRequest(pull, snapshot)) changed(threadId);
    if (snapshot.status !== "open") return void this.#due.delete(dueKey(pull));
    const isActive = this.#now() - (this.#activity.get(threadId) ?? Number.NEGATIVE_INFINITY) < RECENT_ACTIVITY_MS;
    this.#dueIn(pull, snapshot.checks === "pending" || isActive ? ACTIVE_CHECK_MS : QUIET_CHECK_MS);
    if (watch?.fingerprint === snapshot.fingerprint) return store.touch(pull);

    if (this.#isPaused()) return;
    const detail = await fetchDetail(ask, pull.key);
    if (!detail || this.#limited(detail.rateLimit) || this.#closed) return;
    const marks = watch?.marks ?? this.#firstMarks(pull, detail);
    await this.#followUp(ask, { pull, marks, detail, fingerprint: snapshot.fingerprint });
  }

  /** What was there before anybody watched is no news, but for checks that failed on the thread's own commit. */
  #firstMarks({ threadId }: WatchedPullRequest, detail: PullRequestDetail): WatchMarks {
    const marks = baselineMarks(detail);
    const isOwn = detail.headSha !== null && this.#options.followUps.ownsCommit(threadId, detail.headSha);
    return isOwn ? { ...marks, ciHandledSha: null } : marks;
  }

  async #followUp(
    { token }: Ask,
    { detail, fingerprint, marks, pull }: Looked & { marks: WatchMarks; fingerprint: string },
  ): Promise<void> {
    const { capabilities, changed, followUps, log, store } = this.#options;
    if (detail.checks === "passing") {
      noteChecksPassed(followUps, pull);
      // It may also be about another one.
      if (store.openCount(pull.threadId) === 1) await withdrawCiFix(followUps, pull.threadId);
    }
    const decision = decideFollowUp({
      detail,
      marks,
      posted: store.posted(pull.key),
      capabilities: capabilities(),
      now: this.#now(),
    });
    const { address, failingSha, held, waitingForQuiet } = decision;
    if (failingSha) {
      const failureText = await this.#failureText(token, pull, failingSha);
      if (this.#closed) return;
      // The reviews are still to be handled.
      const handled = () =>
        store.save(pull, { fingerprint: null, marks: { ...marks, ciHandledSha: decision.marks.ciHandledSha } });
      const outcome = dispatchCiFix(followUps, pull, { headSha: failingSha, failureText, handled });
      log(`CI is failing on ${placeOf(pull)}: ${toldOf(outcome)}.`);
      this.#acted(pull);
    }
    // Before anything counts as handled: the inbox takes the same notice once only.
    noticeHeldFeedback(followUps, pull, held);
    if (address.length > 0) this.#answerReview({ pull, detail }, decision);
    store.save(pull, { fingerprint: waitingForQuiet ? null : fingerprint, marks: decision.marks });
    if (waitingForQuiet) this.#dueIn(pull, ACTIVE_CHECK_MS);
    if (failingSha || address.length > 0) changed(pull.threadId);
  }

  #answerReview({ detail, pull }: Looked, { address, marks }: FollowUpDecision): void {
    const { followUps, log, store } = this.#options;
    const handled = () => store.save(pull, { fingerprint: null, marks });
    const outcome = dispatchReviewFollowUp(followUps, pull, { items: address, detail, handled });
    log(`Review feedback on ${placeOf(pull)}: ${toldOf(outcome)}.`);
    this.#acted(pull);
  }

  /** Empty when GitHub does not tell: the agent then reads the checks by itself. */
  async #failureText(token: string, pull: WatchedPullRequest, headSha: string): Promise<string> {
    const { checkFailures, log } = this.#options;
    try {
      const { failedCount, text } = await checkFailures(token, pull.key, headSha);
      return failedCount > 0 ? text : "";
    } catch (error) {
      // Later GitHub tells.
      if (error instanceof GithubRateLimitError) throw error;
      log(`Reading the failing checks of ${placeOf(pull)} failed.`, error);
      return "";
    }
  }

  #acted({ threadId }: WatchedPullRequest): void {
    this.#activity.set(threadId, this.#now());
  }

  #afterFailure(error: unknown): void {
    if (isUnauthorized(error)) this.#options.token.invalidate();
    if (error instanceof GithubRateLimitError) this.#pausedUntil = Math.max(this.#pausedUntil, error.retryAt);
  }

  /** Leaves the rest of the budget, which is the person's own, until GitHub gives a new one. */
  #limited(rateLimit: RateLimit): boolean {
    if (!rateLimit || rateLimit.remaining >= RATE_LIMIT_FLOOR) return false;
    const until = Date.parse(rateLimit.resetAt ?? "") || this.#now() + UNKNOWN_RESET_MS;
    this.#pausedUntil = until;
    this.#options.log(
      `GitHub's API budget is low (${rateLimit.remaining} left): following pull requests again after ${new Date(until).toISOString()}.`,
    );
    return true;
  }

  #isPaused(): boolean {
    return this.#now() < this.#pausedUntil;
  }

  #pause(ms: number): void {
    this.#pausedUntil = this.#now() + ms;
  }

  #dueIn(pull: WatchedPullRequest, ms: number): void {
    this.#due.set(dueKey(pull), this.#now() + ms);
  }
}

type Looked = { pull: WatchedPullRequest; detail: PullRequestDetail };

function dueKey({ key, threadId }: WatchedPullRequest): string {
  return `${prKeyString(key)}@${threadId}`;
}

function toldOf(outcome: DispatchOutcome): string {
  return outcome.status === "paused" ? "paused" : `${outcome.status} run ${outcome.runId}`;
}

function placeOf({ key }: WatchedPullRequest): string {
  return `${key.repoFullName}#${key.number}`;
}
