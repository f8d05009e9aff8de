/*
 * Answers questions that a person asks beside a thread's work, each as a side run of its own. A
 * request is matched to an engine, checked for whether it can be answered, stored through the
 * controller and then handed to AsideRuns. The checks come before the storing, so a refused
 * question leaves nothing behind. The asker's run id makes requests repeatable: one that is
 * already stored skips the checks and starts no new run.
 */
import type { ContextMessage } from "#lib/agent-engines/run-payload.ts";
import { resolveLocalEngine } from "#lib/agent-runs/payload/engine.ts";
import type { Controller } from "../../facade/controller.ts";
import { ContextualAskRefused } from "../../storage/runs/asides.ts";
import { CONTEXTUAL_ASK_BOT_SLUG } from "../../storage/runs/run-kinds.ts";
import { latestEngine } from "../../storage/runs/thread-engine.ts";
import type { RunBus } from "../../streams/run-bus.ts";
import type { StageEngine } from "../stage-engine.ts";
import { AsideRuns, type AsideServices } from "./aside-runs.ts";
import { sideConversation } from "./contextual-followup.ts";

export const CONTEXTUAL_ASK_LABEL = "By the way answer";
/** For what its model asks. */
export const CONTEXTUAL_ASK_ANSWERS = {
  text: "Nobody can answer questions in this side conversation. Answer with what you know, and say what you would need to know to be sure.",
  answered: "Answered its own question: nobody can reply in this side conversation",
  declined: "Declined an approval: a side conversation is read-only",
};

const MODEL_GONE = "That model is no longer available. Choose another model.";

export type LocalContextualAsksOptions = AsideServices & {
  controller: Pick<Controller, "acceptContextualAsk" | "attachments" | "database">;
  bus: RunBus;
  stages: StageEngine;
};

export type ContextualQuestion = {
  /**
   * Chosen by the asker. Sending it again marks the request as a repeat.
   */
  runId: string;
  threadId: string;
  prompt: string;
  /**
   * When left out, a new question goes to the thread's latest engine.
   */
  engineId?: string | undefined;
  attachments?: readonly unknown[] | undefined;
  /** The newest answer of the side conversation that goes on with this. */
  contextualFollowupOfRunId?: string | null | undefined;
};

/** Answers the person's questions beside a thread's work. */
export class LocalContextualAsks {
  readonly #options: LocalContextualAsksOptions;
  readonly asides: AsideRuns;

  constructor(options: LocalContextualAsksOptions) {
    this.#options = options;
    // Unlike the consultations, this passes neither a time limit nor a text for running out of
    // time.
    this.asides = new AsideRuns({
      ...options,
      botSlug: CONTEXTUAL_ASK_BOT_SLUG,
      texts: {
        interrupted: "Tarnwick closed before this answer finished. Ask again to retry.",
        engineExited: "The engine stopped before the answer finished.",
        failed: "The question could not be answered.",
      },
    });
  }

  /** Takes a question and has it answered. The same request again starts nothing. */
  async ask(question: ContextualQuestion): Promise<{ runId: string; status: "preparing" | "streaming" }> {
    const { controller, runs } = this.#options;
    const { runId, threadId, prompt, attachments, contextualFollowupOfRunId } = question;
    const stored = runs.find(runId);
    // A repeat that names no engine keeps the one stored with the run. The thread's latest engine
    // may have changed since, and the repeat would then differ from the first request.
    const engine = stored && !question.engineId ? stored.intent : this.#engineFor(question);
    // A stored question must skip the checks. If q2 follows q1 and is sent again, followedTurns
    // would find q2 itself as the newer follow-up of q1 and refuse it.
    const conversation = stored ? [] : await this.#readyFor(question, engine.engineId!);
    const { run, replay } = await controller.acceptContextualAsk({
      runId,
      threadId,
      intent: { prompt, engineId: engine.engineId, model: engine.model },
      ...(attachments && { attachments }),
      ...(contextualFollowupOfRunId && { contextualFollowupOfRunId }),
    });
    // `replay` decides, not `stored`: two equal requests can both find nothing stored while they
    // wait for the gate.
    if (!replay) this.asides.start({ run, conversation, attachments: () => controller.attachments.forRun(run.id) });
    // Whatever is no longer preparing is reported as streaming, which includes a repeat whose run
    // has already ended.
    return { runId, status: run.status === "preparing" ? "preparing" : "streaming" };
  }

  /** Refuses what could not be answered, so that nothing of it is stored. */
  async #readyFor(
    { threadId, contextualFollowupOfRunId }: ContextualQuestion,
    engineId: string,
  ): Promise<ContextMessage[]> {
    const { bus, controller, log, models, runs } = this.#options;
    const { attachments } = controller;
    const gate = await models.gate(engineId);
    if (!gate.ok) throw new ContextualAskRefused(`That model is not ready on this Mac: ${gate.message}`);
    // A question that follows nothing starts with an empty conversation.
    if (!contextualFollowupOfRunId) return [];
    return sideConversation({ runs, attachments, bus, log }, threadId, contextualFollowupOfRunId);
  }

  /**
   * Picks the engine for a question that isn't stored yet, or for a repeat that names one. Both
   * ways of failing throw ContextualAskRefused: no engine to be found, and an id that can't be
   * resolved.
   */
  #engineFor({ threadId, engineId }: ContextualQuestion): { engineId: string; model: string } {
    const chosen = engineId ?? latestEngine(this.#options.controller.database, threadId)?.engineId;
    if (!chosen) throw new ContextualAskRefused("Choose a model for this question.");
    try {
      return resolveLocalEngine(chosen);
    } catch {
      throw new ContextualAskRefused(MODEL_GONE);
    }
  }
}
