import { isDeepStrictEqual } from "node:util";
import type { RunAnswer } from "#ipc/runs.ts";
import { COORDINATOR_BOT, isCoordinationAgent } from "#lib/bots/coordination-agents.ts";
import type { EngineAnswer } from "#lib/desktop-agent/engine-exchange.ts";
import type { Log } from "#lib/log.ts";
import { SandboxSecretRefused } from "#sandbox/secrets/declared-secrets.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { Refusal } from "#shared/refusal.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { PausedAnswers } from "./paused-answers.ts";
import type { RunEvents } from "./run-events.ts";
import type { CoordinatorOptions } from "./services.ts";
import type { WorkingRuns } from "./working-runs.ts";

/** Declines an answer to a question that waits no longer. */
class RunAnswerRefused extends Refusal {
  constructor() {
    super("This question is no longer available. Refresh the thread before replying.");
  }
}

/** Who answers, when it is not the person in the chat. */
export type AnswerSource = {
  /** The secret form has stored the value. */
  sandboxSecretSaved?: boolean;
  /** The controller itself, for a run that nobody can see. */
  unattended?: boolean;
};

const NOBODY_REPLIES =
  "Nobody can reply during a forum turn. Work with what you have, and say in your forum_reply what you assumed and what is still open.";
const ASK_IN_CONVERSATION =
  "Ask the person in the Tarn conversation with tarn_reply. This hidden coordinator turn cannot wait for an answer.";

type AnswersOptions = Pick<CoordinatorOptions, "runs" | "engine" | "secretReceipts"> & {
  log: Log;
  events: RunEvents;
  pausedAnswers: PausedAnswers;
  working: Pick<WorkingRuns, "controls">;
  /** Starts what the thread can go on with. */
  kick(threadId: string): void;
};

/** Brings answers to the runs that asked. */
export class Answers {
  readonly #options: AnswersOptions;

  constructor(options: AnswersOptions) {
    this.#options = options;
  }

  /** Answers a run that waits, whether its engine still runs or has stopped for the time. */
  async answer(runId: string, answer: RunAnswer, source: AnswerSource = {}): Promise<void> {
    const { engine, events, kick, pausedAnswers, runs, working } = this.#options;
    const { token } = answer;
    const run = runs.find(runId);
    if (run?.status !== "running" || !run.engineDispatchKey) throw new RunAnswerRefused();
    // Its end is told, but could not be recorded yet, or its engine was told to stop.
    if (events.lastTerminal(run) || working.controls.get(runId)?.cancelRequested) throw new RunAnswerRefused();
    if (!source.unattended) this.#assertNoSecretInChat(runId, answer, source);

    if (runs.suspendCheckpoint(runId)) {
      if (answer.decision !== "answer" || !(await pausedAnswers.give(run, token, answer.text)))
        throw new RunAnswerRefused();
      kick(run.threadId);
      return;
    }
    const given = forEngine(answer);
    await engine.answer(runId, run.engineGeneration, token, given);
    pausedAnswers.clearAttention(run, token);
    // The first answer holds, which another window may have given.
    if (!isDeepStrictEqual(engine.answered(runId, run.engineGeneration, token), given)) throw new RunAnswerRefused();
  }

  /** Answers what a run asks that nobody can see. Never fails. */
  async answerForumTurnAsk(
    { id, botSlug }: Run,
    { kind, data: { token } }: Extract<TarnEvent, { kind: "question.ask" | "permission.ask" }>,
  ): Promise<void> {
    const { events, log } = this.#options;
    if (!isCoordinationAgent(botSlug)) return;
    const isQuestion = kind === "question.ask";
    const text = botSlug === COORDINATOR_BOT ? ASK_IN_CONVERSATION : NOBODY_REPLIES;
    try {
      await this.answer(id, isQuestion ? { token, decision: "answer", text } : { token, decision: "deny" }, {
        unattended: true,
      });
      const label = isQuestion
        ? "Answered its own question: nobody can reply during a forum turn"
        : "Declined an approval: a forum turn cannot wait for one";
      await events.publish(id, { kind: "status", data: { label } });
    } catch (error) {
      log(`Could not answer the forum turn's ${isQuestion ? "question" : "approval"} (run ${id}).`, error);
    }
  }

  /** The value of a secret must never become part of the chat, so only the secret form answers such a question. */
  #assertNoSecretInChat(runId: string, answer: RunAnswer, { sandboxSecretSaved }: AnswerSource): void {
    const { runs, secretReceipts } = this.#options;
    const request = runs.pendingQuestion(runId, answer.token)?.sandboxSecret;
    if (!request) return;
    const isReceipt = answer.decision === "answer" && secretReceipts?.(request).includes(answer.text);
    if (!sandboxSecretSaved || !isReceipt)
      throw new SandboxSecretRefused(
        "Use the secure secret form in Tarnwick; do not send this value as a chat answer.",
      );
  }
}

function forEngine(answer: RunAnswer): EngineAnswer {
  if (answer.decision === "answer") return { decision: "answer", text: answer.text };
  return { decision: answer.decision, ...(answer.decision === "approve" && answer.always && { always: true }) };
}
