import type { EngineAnswer } from "#lib/desktop-agent/engine-exchange.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { RunEvents } from "./run-events.ts";
import type { CoordinatorOptions } from "./services.ts";

type PausedAnswersOptions = Pick<CoordinatorOptions, "runs" | "engine" | "activity"> & { events: RunEvents };

/** Gives paused runs the answers with which they go on. */
export class PausedAnswers {
  readonly #options: PausedAnswersOptions;

  constructor(options: PausedAnswersOptions) {
    this.#options = options;
  }

  /** False when the run waits for no answer to this question. */
  async give(run: Run, token: string, text: string): Promise<boolean> {
    const { runs, events } = this.#options;
    if (!runs.answerSuspended(run.id, token, text)) return false;
    await events.publish(run.id, {
      kind: "question.answered",
      data: { token, answer: text, answeredAt: Date.now() },
    });
    this.clearAttention(run, token);
    return true;
  }

  /** Takes an answer that was accepted after the engine had looked for one the last time. */
  async takeUnseen(run: Run): Promise<void> {
    const { runs, engine } = this.#options;
    const token = runs.suspendCheckpoint(run.id)?.ask.token;
    const answer = token === undefined ? null : engine.answered(run.id, run.engineGeneration, token);
    if (answer) await this.give(run, token!, asText(answer));
  }

  /** The person need not look at the question any more. */
  clearAttention({ id, threadId }: Run, token: string): void {
    const { runs, activity } = this.#options;
    if (runs.clearPendingAttention(id, token)) activity.change(threadId, id);
  }
}

function asText({ decision, text = "" }: EngineAnswer): string {
  return decision === "deny" ? "The person declined to answer." : text;
}
