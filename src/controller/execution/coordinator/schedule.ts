import type { Log } from "#lib/log.ts";
import { RUN_RULES } from "#shared/product/run-rules.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { sentenceOf } from "../../base/sentence-of.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { RunDrive } from "./drive.ts";
import type { RunEnds } from "./end.ts";
import type { CoordinatorOptions } from "./services.ts";
import type { LocalWorkQueue, Release } from "./work-queue.ts";
import { WorkQueueStopped } from "./work-queue.ts";
import type { WorkingRuns } from "./working-runs.ts";

/** A hold that ends at this very moment still counts. */
const AFTER_HOLD_MS = 50;
/** How soon it is looked again whether there is what a run waits for. */
const LOOK_AGAIN_MS = 60_000;
const OPEN_FOR_EDITING = "Waits while a queued prompt is open for editing";

type RunScheduleOptions = Pick<CoordinatorOptions, "activity" | "holds" | "runs" | "whyNotNow"> & {
  log: Log;
  workQueue: LocalWorkQueue;
  working: WorkingRuns;
  ends: RunEnds;
  drive: RunDrive;
};

/** Decides which run of a thread goes next. One at a time works in a thread. */
export class RunSchedule {
  readonly #options: RunScheduleOptions;
  /** Runs that wait for their place in the work queue. */
  readonly #waiting = new Map<string, AbortController>();
  readonly #holdTimers = new Map<string, NodeJS.Timeout>();
  /** By thread, the run that was said to wait for the person's editing. */
  readonly #behindEditing = new Map<string, string>();
  /** Runs that wait until Docker, their model, or whatever else they need is there. Others of their thread may go first. */
  readonly #notReady = new Map<string, NodeJS.Timeout>();

  constructor(options: RunScheduleOptions) {
    this.#options = options;
    options.holds.onReleased((threadId) => this.kick(threadId));
  }

  /** Starts the thread's next run, unless something holds the thread. Never fails. */
  kick(threadId: string): void {
    const { ends, holds, log, working, workQueue } = this.#options;
    // A closed queue turns every run away at once, and each end of such a task kicks the thread again.
    if (working.closing || workQueue.closedForNewWork) return;
    if (holds.isHeld(threadId, "run") || ends.isBlocked(threadId)) return;
    let reading = "stage runs";
    try {
      if (this.#isHeldByOthers(threadId)) return;
      reading = "paused runs";
      const answered = this.#answeredPause(threadId);
      if (answered) return this.schedule(answered, { resume: true });
      reading = "queued-prompt holds";
      if (this.#isHeldByPerson(threadId)) return;
      reading = "runs";
      const next = this.#next(threadId);
      if (next) this.schedule(next, { resume: false });
    } catch (error) {
      log(`Could not read the thread’s ${reading}.`, error);
    }
  }

  schedule(run: Run, options: { resume: boolean }): void {
    const { holds, working } = this.#options;
    const wait = new AbortController();
    this.#waiting.set(run.id, wait);
    // Before anything waits, so that a second kick finds the thread taken.
    const free = holds.take(run.threadId, "run");
    working.track(this.#work(run, options, wait.signal).finally(free));
  }

  /** Kicks the thread once the hold on its queue has lapsed. */
  kickAfterHold(threadId: string, until: string): void {
    clearTimeout(this.#holdTimers.get(threadId));
    const timer = setTimeout(
      () => {
        this.#holdTimers.delete(threadId);
        this.kick(threadId);
      },
      Math.max(0, Date.parse(until) - Date.now()) + AFTER_HOLD_MS,
    );
    this.#holdTimers.set(threadId, timer.unref());
  }

  /** Whether something that the run needs is missing, for however long. */
  waitsUntilReady(runId: string): boolean {
    return this.#notReady.has(runId);
  }

  /** Ends the run's wait for its place, if it waits. */
  stopWaiting(runId: string): void {
    this.#waiting.get(runId)?.abort();
  }

  close(): void {
    for (const wait of this.#waiting.values()) wait.abort();
    for (const timer of this.#holdTimers.values()) clearTimeout(timer);
    this.#holdTimers.clear();
    for (const timer of this.#notReady.values()) clearTimeout(timer);
    this.#notReady.clear();
  }

  async #work(run: Run, { resume }: { resume: boolean }, signal: AbortSignal): Promise<void> {
    const { drive, ends, log, runs, working, workQueue } = this.#options;
    const { id, threadId } = run;
    let release: Release | undefined;
    try {
      release = await workQueue.acquire({ id, threadId, label: resume ? "Resume run" : "Run" }, signal);
      this.#waiting.delete(id);
      if (working.closing || signal.aborted) return;
      const current = runs.find(id);
      if (!current || hasEnded(current.status) || ends.isFinishing(id)) return;
      if (!resume && !this.#isStillNext(current)) return;
      if (resume || RUN_RULES[current.kind].notReady === "waits") {
        const reason = await this.#options.whyNotNow?.(current);
        if (working.closing || signal.aborted || hasEnded(runs.get(id).status)) return;
        if (reason) return this.#waitUntilReady(current, reason);
      }
      const admitted = current.status === "queued" ? runs.transition(id, "preparing") : current;
      await drive.drive(admitted, { resume });
    } catch (error) {
      if (error instanceof WorkQueueStopped) return;
      log("Could not admit a run.", error);
      const message = sentenceOf(error, "The run could not start.");
      await ends.finishWithout(id, { status: "error", code: "LOCAL_NOT_STARTED", message });
    } finally {
      this.#waiting.delete(id);
      release?.();
    }
  }

  #waitUntilReady({ id, threadId }: Run, reason: string): void {
    const { activity, runs } = this.#options;
    runs.putBack(id);
    activity.hold(threadId, id, reason);
    const again = () => {
      this.#notReady.delete(id);
      this.kick(threadId);
    };
    this.#notReady.set(id, setTimeout(again, LOOK_AGAIN_MS).unref());
  }

  /** A newer prompt may have overtaken the run while it waited, or something else taken the thread. */
  #isStillNext({ id, threadId }: Run): boolean {
    return !this.#isHeldByOthers(threadId) && !this.#isHeldByPerson(threadId) && this.#next(threadId)?.id === id;
  }

  #isHeldByOthers(threadId: string): boolean {
    const { holds, runs } = this.#options;
    return holds.keepsFiles(threadId) || runs.hasActiveStage(threadId);
  }

  /** Whether the person edits a waiting prompt. The thread is looked at again when that is over. */
  #isHeldByPerson(threadId: string): boolean {
    const { activity, runs } = this.#options;
    const until = runs.activeHoldUntil(threadId);
    if (until) this.kickAfterHold(threadId, until);
    const told = this.#behindEditing.get(threadId);
    const waiting = until ? this.#next(threadId)?.id : undefined;
    if (told === waiting) return until !== null;
    if (told) activity.activity(threadId, told, null);
    if (waiting) {
      this.#behindEditing.set(threadId, waiting);
      activity.hold(threadId, waiting, OPEN_FOR_EDITING);
    } else this.#behindEditing.delete(threadId);
    return until !== null;
  }

  #answeredPause(threadId: string): Run | undefined {
    const { ends, runs } = this.#options;
    return runs
      .listForThread(threadId)
      .find(
        ({ id, status }) =>
          status === "running" &&
          !this.#notReady.has(id) &&
          !ends.isFinishing(id) &&
          runs.suspendCheckpoint(id)?.answer !== undefined,
      );
  }

  #next(threadId: string): Run | undefined {
    const runs = this.#options.runs.listForThread(threadId);
    // Also one that waits for an answer owns the thread.
    if (runs.some(({ status }) => status === "running")) return undefined;
    const open = runs.filter(({ id }) => !this.#options.ends.isFinishing(id) && !this.#notReady.has(id));
    const queued = open.filter(({ status }) => status === "queued");
    return (
      open.find(({ status, engineDispatchKey }) => status === "preparing" && !engineDispatchKey) ??
      queued.find(({ intent }) => intent.queueIntent === "current_work") ??
      queued[0]
    );
  }
}
