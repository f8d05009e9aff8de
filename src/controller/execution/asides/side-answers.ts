/*
 * Sets up the two kinds of side answers, questions beside the work and consultations from
 * comments, and starts, stops and cancels them as one. Both share the same services, but each gets
 * its own stage engine, because the label and the replies to a model's own questions differ.
 */
import type { EngineServices } from "../services.ts";
import { StageEngine } from "../stage-engine.ts";
import { type AsideServices, answerUnattended } from "./aside-runs.ts";
import type { LocalConsultationsOptions } from "./consultations.ts";
import { CONSULTATION_ANSWERS, CONSULTATION_LABEL, LocalConsultations } from "./consultations.ts";
import type { LocalContextualAsksOptions } from "./contextual-asks.ts";
import { CONTEXTUAL_ASK_ANSWERS, CONTEXTUAL_ASK_LABEL, LocalContextualAsks } from "./contextual-asks.ts";

/**
 * The omitted services are taken from `engineServices`, so that callers can't pass a second,
 * different set.
 */
type SideAnswersOptions = Omit<AsideServices, "appsOf" | "installationId" | "log" | "runs"> & {
  controller: LocalConsultationsOptions["controller"] & LocalContextualAsksOptions["controller"];
  engineServices: EngineServices;
};

/** Everything that models answer beside threads' work. */
export class SideAnswers {
  readonly contextualAsks: LocalContextualAsks;
  readonly consultations: LocalConsultations;

  constructor({ engineServices, ...options }: SideAnswersOptions) {
    const { appsOf, bus, engine, installationId, log, runs } = engineServices;
    // Builds a stage engine whose questions are answered by answerUnattended with the texts of
    // that kind, as no person is there to reply.
    const stages = (label: string, answers: Parameters<typeof answerUnattended>[1]) =>
      new StageEngine({ ...engineServices, label, onAsk: answerUnattended({ engine, bus }, answers) });
    const services = { ...options, appsOf, bus, runs, installationId, log };
    this.contextualAsks = new LocalContextualAsks({
      ...services,
      stages: stages(CONTEXTUAL_ASK_LABEL, CONTEXTUAL_ASK_ANSWERS),
    });
    this.consultations = new LocalConsultations({
      ...services,
      stages: stages(CONSULTATION_LABEL, CONSULTATION_ANSWERS),
    });
  }

  /** Stops an answer of any kind; null for a run that is none. */
  cancel(runId: string): Promise<{ ok: true }> | null {
    const kinds = [this.consultations.asides, this.contextualAsks.asides];
    // Null tells the caller that the run is no side answer, so that it can be cancelled in another
    // way.
    return kinds.find((asides) => asides.owns(runId))?.cancel(runId) ?? null;
  }

  /** Ends what the last controller left. */
  async recover(): Promise<void> {
    // Consultations have their own recover, because their waiting replies must be ended after the
    // runs. Contextual asks keep no such replies here, so ending their runs is enough.
    await Promise.all([this.consultations.recover(), this.contextualAsks.asides.recover()]);
  }

  /**
   * Closes both kinds at the same time and resolves when both are done; a failure in either
   * rejects.
   */
  async close(): Promise<void> {
    await Promise.all([this.consultations.close(), this.contextualAsks.asides.close()]);
  }
}
