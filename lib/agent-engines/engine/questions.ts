import { randomUUID } from "node:crypto";
import type { EngineAnswer } from "#lib/desktop-agent/engine-exchange.ts";
import type { QuestionAsk } from "#shared/events/asks.ts";
import { sleep, unlessAborted } from "#shared/waiting.ts";
import type { Answers } from "./answers.ts";
import type { PauseCheckpoint } from "./frames.ts";
import type { RunningWork } from "./running-work.ts";
import type { ToolUse } from "./tool.ts";

/** About as long as providers cache a prompt: an answer within it costs no more than a process that waits. */
const PATIENCE_MS = 5 * 60_000;

export type Question = {
  ask: Omit<QuestionAsk, "token">;
  /** The tool call that asks. */
  toolName: string;
  args: Record<string, unknown>;
};

/** Asks the person, one question after another: a run can pause on a single one. */
export class Questions {
  readonly #answers: Answers;
  readonly #work: RunningWork;
  readonly #pause: ((ask: PauseCheckpoint["ask"]) => void) | null;
  #last: Promise<unknown> = Promise.resolve();
  #open: PauseCheckpoint["ask"] | null = null;

  /** `pause` ends the process, and is null where nobody would start it again. */
  constructor({
    answers,
    work,
    pause,
  }: {
    answers: Answers;
    work: RunningWork;
    pause: ((ask: PauseCheckpoint["ask"]) => void) | null;
  }) {
    this.#answers = answers;
    this.#work = work;
    this.#pause = pause;
  }

  /** Gives the person's answer, unless the process ends first: then the next one has it. */
  ask(question: Question, use: ToolUse): Promise<string> {
    const answer = this.#last.then(() => this.#ask(question, use));
    this.#last = answer.catch(() => {}); // Who asked hears of it.
    return answer;
  }

  /** Pauses the run on the question that is open. Tells whether there is one that it can pause on. */
  pause(): boolean {
    if (!this.#open || !this.#pause) return false;
    this.#pause(this.#open);
    return true;
  }

  async #ask({ ask, toolName, args }: Question, use: ToolUse): Promise<string> {
    use.signal.throwIfAborted();
    const token = randomUUID();
    const arrival = Promise.withResolvers<EngineAnswer>();
    const stopListening = this.#answers.on((answered, answer) => {
      if (answered !== token) return;
      this.#open = null;
      arrival.resolve(answer);
    });
    const over = new AbortController();
    this.#open = { token, toolName, args, toolCallId: use.id };
    use.emit({ kind: "question.ask", data: { ...ask, token } });
    this.#pauseLater(over.signal);
    try {
      const { decision, text = "" } = await unlessAborted(arrival.promise, use.signal, () => {
        throw use.signal.reason;
      });
      const answer = decision === "deny" ? "The person declined to answer." : text;
      use.emit({ kind: "question.answered", data: { token, answer, answeredAt: Date.now() } });
      return answer;
    } finally {
      this.#open = null;
      stopListening();
      over.abort();
    }
  }

  async #pauseLater(over: AbortSignal): Promise<void> {
    await sleep(PATIENCE_MS, over);
    await this.#work.settled();
    if (over.aborted) return;
    // The answer may have come since the last look.
    this.#answers.look();
    this.pause();
  }
}
