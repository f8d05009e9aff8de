import type { Log } from "#lib/log.ts";
import { IS_MAIN_RUN } from "../../storage/runs/run-kinds.ts";
import type { OwnEnd, RunEnds } from "./end.ts";
import { ENGINE_LOST, STOPPED } from "./end.ts";
import type { FramePump } from "./pump.ts";
import type { RunEvents } from "./run-events.ts";
import { runError } from "./run-events.ts";
import type { CoordinatorOptions } from "./services.ts";
import type { LocalWorkQueue, Release } from "./work-queue.ts";
import { RunControl, type WorkingRuns } from "./working-runs.ts";

/** What became of the runs that the last controller left with an engine. */
export type RecoveryReport = {
  /** The engine works on. */
  adopted: string[];
  /** The engine ended while no controller was there. */
  ingested: string[];
  failed: string[];
};

const NEVER_STARTED: OwnEnd = {
  status: "error",
  code: "LOCAL_INTERRUPTED",
  message: "Tarnwick closed before this run started. Retry to run it.",
  cause: "quit",
};

type RunRecoveryOptions = CoordinatorOptions & {
  log: Log;
  workQueue: LocalWorkQueue;
  working: WorkingRuns;
  events: RunEvents;
  ends: RunEnds;
  pump: FramePump;
  kick(threadId: string): void;
};

/** Takes up what the last controller left. It starts no engine. */
export class RunRecovery {
  readonly #options: RunRecoveryOptions;

  constructor(options: RunRecoveryOptions) {
    this.#options = options;
  }

  /** Call it once, before new work is admitted. What it begins goes on in the background. */
  recover(): RecoveryReport {
    const { events, kick, runs, working } = this.#options;
    this.#tellUntoldEnds();
    this.#requeueStrandedPrompts();
    const { live, finished } = this.#adoptEngines();
    const report: RecoveryReport = { adopted: [], ingested: [], failed: [] };
    for (const { id, threadId } of this.#dispatched()) {
      const outcome = live.includes(id) ? "adopted" : finished.includes(id) ? "ingested" : "failed";
      const checkpoint = runs.suspendCheckpoint(id);
      if (outcome === "failed" && checkpoint && !events.lastTerminal(runs.get(id))) {
        if (checkpoint.answer !== undefined) queueMicrotask(() => kick(threadId));
        continue;
      }
      report[outcome].push(id);
      working.track(outcome === "failed" ? this.#endLost(id, threadId) : this.#follow(id, threadId));
    }
    return report;
  }

  /** A run that ended without its last event would never end for those who read its events. */
  #tellUntoldEnds(): void {
    const { bus, database, log } = this.#options;
    const untold = database.sqlite
      .prepare(
        `SELECT id, status, error_message AS message FROM runs
         WHERE status IN ('error', 'cancelled') AND NOT EXISTS (
           SELECT 1 FROM run_events WHERE run_id = runs.id AND seq = runs.next_seq
             AND json_extract(event_json, '$.kind') IN ('done', 'error'))`,
      )
      .all() as { id: string; status: string; message: string | null }[];
    for (const { id, status, message } of untold) {
      const code = status === "cancelled" ? STOPPED.code : NEVER_STARTED.code;
      try {
        bus.ensureTerminalEvent(id, runError({ code, message: message ?? NEVER_STARTED.message }));
      } catch (error) {
        log("Could not give a finished run its terminal event.", error);
      }
    }
  }

  #requeueStrandedPrompts(): void {
    const { log, runs } = this.#options;
    try {
      runs.restoreStrandedPrompts();
    } catch (error) {
      log("Could not requeue steering prompts left from the last session.", error);
    }
  }

  #adoptEngines(): { live: string[]; finished: string[] } {
    const { engine, log } = this.#options;
    try {
      return engine.adopt();
    } catch (error) {
      log("Engine adoption failed.", error);
      return { live: [], finished: [] };
    }
  }

  /** The thread's own runs that were handed to an engine and have not ended, oldest first. */
  #dispatched(): { id: string; threadId: string }[] {
    return this.#options.database.sqlite
      .prepare(
        `SELECT id, thread_id AS threadId FROM runs
         WHERE ${IS_MAIN_RUN} AND status IN ('preparing', 'running') AND engine_dispatch_key IS NOT NULL
         ORDER BY submitted_at, rowid`,
      )
      .all() as { id: string; threadId: string }[];
  }

  async #endLost(runId: string, threadId: string): Promise<void> {
    const { ends, engine, holds } = this.#options;
    await holds.during(threadId, "run", async () => {
      await this.#endWaiting(threadId);
      await ends.finishWithout(runId, engine.hasReceipt(runId) ? ENGINE_LOST : NEVER_STARTED);
    });
  }

  /** The person's prompts had gone on waiting for a run whose engine turned out to be gone. */
  async #endWaiting(threadId: string): Promise<void> {
    const { ends, runs } = this.#options;
    for (const { id, status } of runs.listForThread(threadId))
      if (status === "queued") await ends.finishWithout(id, NEVER_STARTED);
  }

  /** Reads an engine of the last controller to its end, with its thread taken meanwhile. */
  async #follow(runId: string, threadId: string): Promise<void> {
    const { database, ends, holds, log, pump, runs, working, workQueue } = this.#options;
    const control = new RunControl();
    working.controls.set(runId, control);
    const free = holds.take(threadId, "run");
    let release: Release | undefined;
    try {
      release = workQueue.adopt({ id: runId, threadId, label: "Recovered run" });
      const workspace = database.sqlite.prepare("SELECT id FROM workspaces WHERE thread_id = ?").get(threadId);
      control.workspaceId = (workspace?.["id"] as string | undefined) ?? null;
      if (runs.get(runId).status === "preparing") runs.transition(runId, "running");
      await pump.pump(runId, control);
      if (runs.get(runId).endCause === "lost") await this.#endWaiting(threadId);
    } catch (error) {
      if (!working.stopped || control.quit) {
        log(`Adopted run ${runId} failed.`, error);
        await ends.finishWithout(runId, ENGINE_LOST);
      }
    } finally {
      working.controls.delete(runId);
      release?.();
      free();
    }
  }
}
