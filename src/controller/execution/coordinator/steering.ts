import { randomUUID } from "node:crypto";
import type { EngineHost } from "#lib/desktop-agent/engine-host.ts";
import type { Log } from "#lib/log.ts";
import { Refusal } from "#shared/refusal.ts";
import { timeLimit } from "#shared/time-limit.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { Runs } from "../../storage/runs/runs.ts";
import type { RunBus } from "../../streams/run-bus.ts";
import type { RunCoordinator } from "./coordinator.ts";

// What an engine takes for a signal is the answer "approve" to a question that it never asked.
const STEER_NOW = "steer-now:";
const PROMPT_WAITING = "prompt-waiting:";
const BACKGROUND_NOW = "background-now:";

const BACKGROUND_REPLY_WAIT_MS = 3_000;
/** How the engine tells what it moved. */
const MOVED = /^(?:Moved (\d+)|Nothing to move) to the background$/;

/** Declines guidance that no run can take into its turn. */
export class SteeringRefused extends Refusal {}

type SteeringOptions = {
  runs: Runs;
  engine: Pick<EngineHost, "answer">;
  bus: RunBus;
  coordinator: Pick<RunCoordinator, "workingRun">;
  /** Whether a model takes pictures. */
  seesPictures(engineId: string): boolean;
  log: Log;
};

/** Tells the engine at work in a thread what the person wants of it meanwhile. */
export class Steering {
  readonly #options: SteeringOptions;

  constructor(options: SteeringOptions) {
    this.#options = options;
  }

  /**
   * Tells the thread's working run of each prompt that it may take into its turn. An engine hears each token once, so
   * `again` is for prompts that it could not take when it heard of them.
   */
  async signalWaiting(threadId: string, { again = false } = {}): Promise<void> {
    const { coordinator, log, runs } = this.#options;
    const working = coordinator.workingRun(threadId);
    if (!working) return;
    for (const { id } of runs.listForThread(threadId).filter(waitsForCurrentWork)) {
      try {
        await this.#signal(working, PROMPT_WAITING + id + (again ? `:${randomUUID()}` : ""));
      } catch (error) {
        log(`Could not signal the working run about steering prompt ${id}.`, error);
      }
    }
  }

  /** Has the working run take a waiting prompt at once. */
  async acceptNow(promptId: string): Promise<{ ok: true }> {
    const { coordinator, runs, seesPictures } = this.#options;
    const prompt = runs.find(promptId);
    if (!prompt) throw new SteeringRefused("This guidance no longer exists.");
    if (!waitsForCurrentWork(prompt)) throw new SteeringRefused("This guidance has already been applied or removed.");
    const working = coordinator.workingRun(prompt.threadId);
    if (!working) throw new SteeringRefused("The run is no longer working. This guidance will start as its own turn.");
    const obstacle = runs.obstacleToTaking(prompt, seesPictures(working.intent.engineId ?? ""));
    if (obstacle === promptId)
      throw new SteeringRefused("This guidance needs a turn of its own. It will start after the current run.");
    if (obstacle)
      throw new SteeringRefused(
        "An earlier prompt stands in the way. Delete it, or let both wait for the end of this run.",
      );
    runs.clearQueuedPromptHold(promptId);
    // An engine hears each token once, and the person may have to ask again.
    await this.#signal(working, `${STEER_NOW}${promptId}:${randomUUID()}`);
    return { ok: true };
  }

  /** Has a run go on without waiting for its workers and commands. Tells how many those were, null when it did not say. */
  async backgroundWaiting(runId: string): Promise<{ ok: boolean; moved: number | null }> {
    const { bus, runs } = this.#options;
    const run = runs.find(runId);
    if (run?.status !== "running" || run.parentRunId || runs.suspendCheckpoint(runId))
      return { ok: false, moved: null };
    const before = await bus.latestSeq(runId);
    await this.#signal(run, BACKGROUND_NOW + randomUUID());
    for await (const event of bus.subscribe(runId, before, timeLimit(BACKGROUND_REPLY_WAIT_MS))) {
      const told = event.kind === "status" && MOVED.exec(event.data.label);
      if (told) return { ok: true, moved: Number(told[1] ?? 0) };
    }
    return { ok: true, moved: null };
  }

  #signal({ id, engineGeneration }: Run, token: string): Promise<void> {
    return this.#options.engine.answer(id, engineGeneration, token, { decision: "approve" });
  }
}

function waitsForCurrentWork({ status, intent, parentRunId }: Run): boolean {
  return status === "queued" && intent.queueIntent === "current_work" && !parentRunId;
}
