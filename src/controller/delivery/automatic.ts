import { setImmediate as otherWork } from "node:timers/promises";
import { z } from "zod";
import type { CommitResult, PullRequestResult } from "#ipc/delivery.ts";
import type { Log } from "#lib/log.ts";
import type { Controller } from "../facade/controller.ts";
import { LookedAtRuns } from "../storage/delivery/looked-at-runs.ts";
import type { Run } from "../storage/runs/run.ts";
import type { LocalDelivery } from "./local-delivery.ts";

type AutomaticDeliveryOptions = {
  controller: Pick<Controller, "database" | "delivery" | "holds" | "runs" | "settings" | "threads">;
  delivery: Pick<LocalDelivery, "afterRun" | "commit" | "look" | "pullRequest" | "state">;
  log: Log;
};

/** When delivery first began here. Work that had ended before must not be committed by surprise. */
const SINCE_SETTING = "delivery.since";
const sinceSchema = z.iso.datetime().nullable().catch(null);

/** What GitHub reported of the thread's own pull request, which is no help before it is pushed. */
const followUpSchema = z.object({ trigger: z.enum(["ci_failure", "review_feedback"]) });

/** Commits the work of threads when they have nothing left to do, and opens pull requests where the person wants that. */
export class AutomaticDelivery {
  readonly #options: AutomaticDeliveryOptions;
  readonly #lookedAt: LookedAtRuns;
  readonly #working = new Map<string, Promise<void>>();
  #isClosed = false;

  constructor(options: AutomaticDeliveryOptions) {
    this.#options = options;
    this.#lookedAt = new LookedAtRuns(options.controller.database);
  }

  /** Delivers what the thread's runs left. Whoever asks meanwhile joins in. Never fails. */
  afterRun(threadId: string): Promise<void> {
    if (this.#isClosed) return Promise.resolve();
    let working = this.#working.get(threadId);
    if (!working) {
      working = this.#options.controller.holds.during(threadId, "delivery", () => this.#finish(threadId));
      this.#working.set(threadId, working);
    }
    return working;
  }

  /** Takes up what the last controller did not get to, one thread after another. */
  async recover(): Promise<void> {
    const { delivery } = this.#options.controller;
    const awaited = [...delivery.pendingRecommits(), ...delivery.pendingMergeResolutions()];
    const threadIds = [...this.#lookedAt.threadsLeft(this.#since()), ...awaited.map(({ threadId }) => threadId)];
    for (const threadId of new Set(threadIds)) await this.afterRun(threadId);
  }

  /** Begins nothing more. What is under way stops at its next step, and the next start goes on. */
  close(): void {
    this.#isClosed = true;
  }

  async #finish(threadId: string): Promise<void> {
    try {
      await otherWork();
      await this.#deliver(threadId);
    } catch (error) {
      if (!this.#isClosed) this.#options.log(`Automatic delivery for thread ${threadId} failed.`, error);
    }
    this.#working.delete(threadId);
  }

  async #deliver(threadId: string): Promise<void> {
    const { controller, delivery } = this.#options;
    const { deliverySettings, place } = controller.threads.get(threadId);
    if (place === "directory") return this.#lookedAt.addEnded(threadId);
    const commits = (run: Run | undefined) => deliverySettings.autoCommit || isGithubFollowUp(run);
    const followed = await delivery.afterRun(threadId, { autoCommit: commits(this.#latest(threadId)) });
    if (this.#mustWait(threadId)) return;

    const latest = this.#latest(threadId);
    if (!latest || this.#lookedAt.has(latest.id)) return;
    const work = this.#finishedWork(threadId);
    const isCommitted = work !== null && commits(work);
    if (!isCommitted) await delivery.look(threadId);
    if (work) {
      if (isCommitted) await this.#commit(threadId, followed?.results ?? []);
      // A prompt that came meanwhile keeps the other repositories from being committed now.
      if (this.#mustWait(threadId)) return;
      if (deliverySettings.prAutoCreate && !this.#isAutonomous(threadId)) await this.#openPullRequests(threadId);
      if (this.#isClosed) return;
    }
    this.#lookedAt.addEnded(threadId);
  }

  /** The run whose work is still to be delivered. Questions that followed it, and withdrawn prompts, change nothing. */
  #finishedWork(threadId: string): Run | null {
    const run = this.#options.controller.runs.listForThread(threadId).findLast(mayChangeFiles);
    const isFinished = run?.status === "done" && !run.botSlug && !run.parentRunId;
    return isFinished && !this.#lookedAt.has(run.id) && run.endedAt! >= this.#since() ? run : null;
  }

  #since(): string {
    const { settings } = this.#options.controller;
    const known = sinceSchema.parse(settings.get(SINCE_SETTING));
    if (known) return known;
    const now = new Date().toISOString();
    settings.set(SINCE_SETTING, now);
    return now;
  }

  /** Leaves out the repositories whose delivery has just gone on. */
  async #commit(threadId: string, followed: readonly CommitResult[]): Promise<void> {
    const { delivery } = this.#options;
    let repoDirs: string[] | undefined;
    if (followed.length > 0) {
      const repos = await this.#repos(threadId);
      repoDirs = repos
        .filter(({ dir, uncommitted }) => uncommitted && !followed.some((result) => result.dir === dir))
        .map(({ dir }) => dir);
      if (repoDirs.length === 0) return;
    }
    this.#logRefusals("commit", (await delivery.commit(threadId, { repoDirs, unasked: true })).results);
  }

  async #openPullRequests(threadId: string): Promise<void> {
    const repoDirs = (await this.#repos(threadId))
      .filter(({ merge, pullRequests, remote, tipSha, uncommitted }) => {
        const isOnItsWay = merge.state === "resolving" || merge.state === "merged";
        if (!remote?.github || !tipSha || uncommitted || isOnItsWay) return false;
        // What was proposed once, and merged or turned down since, is not proposed again.
        return pullRequests.length === 0 || remote.ahead;
      })
      .map(({ dir }) => dir);
    if (repoDirs.length === 0) return;
    this.#logRefusals(
      "pull request",
      (await this.#options.delivery.pullRequest(threadId, { repoDirs, unasked: true })).results,
    );
  }

  async #repos(threadId: string) {
    const state = await this.#options.delivery.state(threadId);
    return state.kind === "git" ? state.repos : [];
  }

  #logRefusals(what: string, results: readonly (CommitResult | PullRequestResult)[]): void {
    for (const result of results)
      if (result.status === "refused")
        this.#options.log(`Automatic ${what} for ${result.dir || "."}: ${result.message}`);
  }

  #latest(threadId: string): Run | undefined {
    return this.#options.controller.runs.listForThread(threadId).at(-1);
  }

  /** The next idle moment, or the next start, looks again. */
  #mustWait(threadId: string): boolean {
    const { runs } = this.#options.controller;
    return this.#isClosed || runs.hasActive(threadId);
  }

  /** Whether the own agent leads the thread without asking. */
  #isAutonomous(threadId: string): boolean {
    const workstream = "SELECT 1 FROM tarn_workstreams WHERE thread_id = ? AND autonomy = 'autonomous'";
    return this.#options.controller.database.sqlite.prepare(workstream).get(threadId) !== undefined;
  }
}

function mayChangeFiles({ intent, mode, startedAt }: Run): boolean {
  return startedAt !== null && (mode ?? intent.mode) === "implementing";
}

function isGithubFollowUp(run: Run | undefined): boolean {
  return run?.promptOrigin === "automation" && followUpSchema.safeParse(run.githubContext).success;
}
