import { z } from "zod";
import type { Log } from "#lib/log.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { Answers } from "./answers.ts";
import type { RunEnds } from "./end.ts";
import { ENGINE_LOST, QUIT } from "./end.ts";
import { EngineReader } from "./engine-reader.ts";
import { runError, type TerminalEvent, toldBy } from "./run-events.ts";
import type { CoordinatorOptions } from "./services.ts";
import type { TurnChanges } from "./turn-changes.ts";
import type { RunControl, WorkingRuns } from "./working-runs.ts";

type FramePumpOptions = CoordinatorOptions & {
  log: Log;
  changes: TurnChanges;
  answers: Answers;
  working: WorkingRuns;
  ends: RunEnds;
};

/** What the answer to a question needs; the rest is the engine's own. */
const checkpointSchema = z.looseObject({ ask: z.looseObject({ token: z.string(), toolName: z.string() }) });

/** Follows the engines of threads' own runs to the end of these. */
export class FramePump {
  readonly #options: FramePumpOptions;
  readonly #reader: EngineReader;

  constructor(options: FramePumpOptions) {
    this.#options = options;
    this.#reader = new EngineReader(options);
  }

  /** Stores an engine's frames until it has ended, and then ends its run. A pump goes on where an earlier one stopped. */
  async pump(runId: string, control: RunControl): Promise<void> {
    const { ends, runs, working } = this.#options;
    const run = runs.get(runId);
    const { cursor, state } = await this.#reader.read(run, {
      label: "run",
      isStopped: () => working.stopped,
      lastEvent: (event) => this.#lastEvent(run, event, control),
      pause: (checkpoint) => this.#pause(run, checkpoint),
      stored: (event) => this.#stored(run, event),
    });
    if (state === "lost") await ends.finishWithout(runId, ENGINE_LOST);
    if (state === "ended") await ends.finalize(runId, cursor, control);
  }

  /** What an agent says of its end when the application quits is not why its run ended. */
  async #lastEvent({ id }: Run, event: TerminalEvent, control: RunControl): Promise<TerminalEvent> {
    if (control.quit) return toldBy(event).status === "done" ? event : runError(QUIT);
    await this.#options.changes.publishMeasuredChanges(id);
    return event;
  }

  #pause({ id }: Run, raw: unknown): void {
    const { log, runs } = this.#options;
    const checkpoint = checkpointSchema.parse(raw);
    // Read again after a restart, it would take away the answer that came since.
    if (runs.suspendCheckpoint(id)?.ask.token === checkpoint.ask.token) return;
    if (!runs.saveSuspendCheckpoint(id, checkpoint))
      log(`Run ${id} paused after it ended; its checkpoint was not kept.`);
  }

  async #stored(run: Run, event: TarnEvent): Promise<void> {
    const { activity, answers, log, questionAsked } = this.#options;
    const { id, threadId } = run;
    if (event.kind === "status") activity.activity(threadId, id, event.data.label);
    if (event.kind === "workers.waiting")
      activity.activity(threadId, id, event.data.waitingOn.length > 0 ? "Waiting on agents" : null);
    if (event.kind !== "question.ask" && event.kind !== "permission.ask") return;
    activity.change(threadId, id);
    try {
      if (event.kind === "question.ask") await questionAsked?.(id);
    } catch (error) {
      log(`Could not notify the commissioning coordinator about run ${id}'s question.`, error);
    }
    await answers.answerForumTurnAsk(run, event);
  }
}
