import type { Log } from "#lib/log.ts";
import { endReason, fireDecision, nextOccurrence } from "#lib/thread-wakeups/fire.ts";
import { wakeupNote } from "#lib/thread-wakeups/texts.ts";
import type { Wakeup } from "#lib/thread-wakeups/wakeup.ts";
import type { Controller } from "../facade/controller.ts";
import { wakeupRunId } from "../storage/runs/derived-run-ids.ts";

/** A timer stands still while the machine sleeps, so it looks at the clock at least this often. */
const MAX_SLEEP_MS = 60_000;
const MAX_REASON = 300;
/** How often a thread is left to wait for what it needs, about once a minute: half a day of a machine awake. */
const MOST_WAITS = 12 * 60;

type WakeupTimerOptions = {
  controller: Pick<Controller, "isClosing" | "projects" | "runs" | "submitWakeupRun" | "threads" | "wakeups">;
  /** What a run of the thread would have to wait for now, or null. */
  whyNotNow(threadId: string): Promise<string | null>;
  /** Whoever shows the thread should look again. */
  changed(threadId: string): void;
  log: Log;
};

/** Starts the run of each wake-up and schedule that is due, once for each of its times. */
export class ThreadWakeupTimer {
  readonly #options: WakeupTimerOptions;
  /** The wake-ups that are due and wait for what their threads need, and how often each may do so again. */
  #waiting = new Map<string, { threadId: string; waitsLeft: number }>();
  #timer: NodeJS.Timeout | undefined;
  #isClosed = false;

  constructor(options: WakeupTimerOptions) {
    this.#options = options;
  }

  start(delayMs: number): void {
    clearTimeout(this.#timer);
    if (!this.#isClosed) this.#timer = setTimeout(() => this.tick(), delayMs).unref();
  }

  /** Fires what is due, and sleeps until something is again. Never fails. */
  tick(): void {
    this.#sweep(new Set());
    if (this.#waiting.size > 0) void this.#fireReady();
  }

  /** After a login Docker may start later than the application, and at night a model may be signed out. */
  async #fireReady(): Promise<void> {
    const { log, whyNotNow } = this.#options;
    const threadIds = new Set([...this.#waiting.values()].map(({ threadId }) => threadId));
    const ready = new Set<string>();
    for (const threadId of threadIds) {
      try {
        if ((await whyNotNow(threadId)) === null) ready.add(threadId);
      } catch (error) {
        log(`Could not find out whether thread ${threadId} can wake up.`, error);
      }
    }
    if (ready.size > 0) this.#sweep(ready);
  }

  #sweep(ready: ReadonlySet<string>): void {
    const { controller, log } = this.#options;
    const waiting = this.#waiting;
    this.#waiting = new Map();
    if (this.#isClosed || controller.isClosing) return;
    let sleepMs = MAX_SLEEP_MS;
    try {
      const now = new Date();
      for (const wakeup of controller.wakeups.due(now))
        this.#fire(wakeup, ready.has(wakeup.threadId) ? 0 : (waiting.get(wakeup.id)?.waitsLeft ?? MOST_WAITS));
      const next = controller.wakeups.nextDueAt(now);
      if (next) sleepMs = Math.min(MAX_SLEEP_MS, Math.max(0, Date.parse(next) - Date.now()));
    } catch (error) {
      log("The wake-up sweep failed; it runs again shortly.", error);
    }
    this.start(sleepMs);
  }

  close(): void {
    this.#isClosed = true;
    clearTimeout(this.#timer);
  }

  #fire(wakeup: Wakeup, waitsLeft: number): void {
    const { changed, controller, log } = this.#options;
    const { createdAt, id, kind, threadId } = wakeup;
    const { wakeups } = controller;
    const firedAt = new Date();
    const decision = fireDecision(wakeup, {
      now: firedAt,
      threadGone: this.#isGone(threadId),
      personPromptedSince: wakeups.personPromptedSince(threadId, createdAt),
    });
    if (decision.kind === "drop") {
      if (wakeups.drop(wakeup, decision.state, decision.reason)) changed(threadId);
      return;
    }
    if (waitsLeft > 0) {
      this.#waiting.set(id, { threadId, waitsLeft: waitsLeft - 1 });
      return;
    }

    const { late } = decision;
    let nextFireAt: string | null = null;
    let failure = "its turn could not be started";
    try {
      const scheduledFor = wakeup.nextFireAt!;
      nextFireAt = nextOccurrence(wakeup, scheduledFor, firedAt);
      // Else a thread that asks the person something at night has a dozen turns to run before their next prompt.
      if (nextFireAt && this.#isQueued(wakeup.lastRunId)) {
        if (wakeups.skip(wakeup, nextFireAt)) changed(threadId);
        return;
      }
      const fireRunId = wakeupRunId(id, wakeup.occurrences + 1);
      const claim = { runId: fireRunId, firedAt, nextFireAt, endedReason: endReason(wakeup) };
      const runId = controller.submitWakeupRun({
        runId: fireRunId,
        threadId,
        prompt: wakeupNote(wakeup, { scheduledFor, firedAt, late, nextFireAt }),
        setterRunId: wakeup.createdByRunId ?? undefined,
        claim: () => wakeups.claimFire(wakeup, claim),
      });
      if (runId) log(`Woke thread ${threadId} (${kind} ${id}${late ? ", late" : ""}): run ${runId}.`);
    } catch (error) {
      log(`Could not start the ${kind} ${id} on thread ${threadId}.`, error);
      if (error instanceof Error && error.message) failure = error.message.slice(0, MAX_REASON);
    }
    // This changes nothing when the fire was taken.
    if (nextFireAt) wakeups.skip(wakeup, nextFireAt);
    else wakeups.drop(wakeup, "failed", failure);
    changed(threadId);
  }

  #isQueued(runId: string | null): boolean {
    return runId !== null && this.#options.controller.runs.latestFor(runId)?.status === "queued";
  }

  #isGone(threadId: string): boolean {
    const { projects, threads } = this.#options.controller;
    try {
      const { archivedAt, projectId } = threads.get(threadId);
      return archivedAt !== null || projects.get(projectId).removedAt !== null;
    } catch {
      return true;
    }
  }
}
