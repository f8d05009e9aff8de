/*
 * Puts questions about prompts and responses to the model that ClassifierSelection names for a
 * run. Both kinds take the same path: get a target, work out a time limit, build an endpoint that
 * reports its calls as usage, and ask. A missing target or an error turns into a made-up answer
 * instead of a rejection. One abort signal is shared by the questions, and a set of running work
 * lets `close` wait for them.
 */
import type { ModelEndpoint } from "#lib/agent-runs/classifier-http/endpoint.ts";
import { classifyPrompt, safeDefaultClassification } from "#lib/agent-runs/prompt-classifier/classify-prompt.ts";
import type { PromptClassification } from "#lib/agent-runs/prompt-classifier/prompt-classification.ts";
import type { PriorMode } from "#lib/agent-runs/prompt-classifier/prompt-question.ts";
import {
  classifyResponse,
  failedResponseClassification,
  type ResponseQuestion,
} from "#lib/agent-runs/response-classifier-core/classify-response.ts";
import type { ResponseClassification } from "#lib/agent-runs/response-classifier-core/response-classification.ts";
import type { Log } from "#lib/log.ts";
import { inTime } from "#shared/waiting.ts";
import type { Usage } from "../pricing/usage.ts";
import type { Run } from "../storage/runs/run.ts";
import { classifierTimeoutMs, localModelEndpoint, type ModelTransport } from "./endpoint.ts";
import type { ModelTarget } from "./model-target.ts";
import type { ClassifierSelection } from "./selection.ts";
import { type ClassificationPurpose, UsageReceipts } from "./usage-receipts.ts";

const CLOSE_TIMEOUT_MS = 1_500;

type LocalClassifierOptions = {
  selection: Pick<ClassifierSelection, "target">;
  usage: Pick<Usage, "record">;
  installationId: string;
  transport: ModelTransport;
  log: Log;
};

type ClassifiedRun = Pick<Run, "id" | "intent">;

/** Asks the person's classification model what prompts and responses are. It always has an answer. */
export class LocalClassifier {
  readonly #options: LocalClassifierOptions;
  readonly #receipts: UsageReceipts;
  /**
   * Not replaced once aborted, so a closed classifier stays closed.
   */
  readonly #closing = new AbortController();
  readonly #inflight = new Set<Promise<unknown>>();

  constructor(options: LocalClassifierOptions) {
    this.#options = options;
    this.#receipts = new UsageReceipts(options);
  }

  /** Once true, answers are made up for want of a model, and not worth keeping. */
  get closed(): boolean {
    // RunClassification reads this after an answer arrives and stores nothing when it is true.
    return this.#closing.signal.aborted;
  }

  classifyPrompt({ id: runId, intent }: ClassifiedRun, priorMode?: PriorMode): Promise<PromptClassification> {
    const { engineId, prompt } = intent;
    const { log, selection, transport } = this.#options;
    // Taken before the model is looked up, so that a made-up answer can count that time as well.
    const startedAt = performance.now();
    return this.#tracked(async () => {
      try {
        const answer = await selection.target(engineId);
        if (!answer.ok) return safeDefaultClassification(prompt, { ...answer, startedAt });
        const attemptMs = classifierTimeoutMs(transport, answer.target.provider);
        const { signal } = this.#closing;
        const question = { prompt, priorMode, attemptMs, signal, log };
        // The await matters: without it a rejection would pass by the catch below and reach the
        // caller.
        return await classifyPrompt(this.#endpoint(runId, "prompt", answer.target), question);
      } catch (error) {
        log(`The prompt classifier failed for run ${runId}.`, error);
        return safeDefaultClassification(prompt, { failureReason: "classifier_error", startedAt });
      }
    });
  }

  classifyResponse({ id: runId, intent }: ClassifiedRun, question: ResponseQuestion): Promise<ResponseClassification> {
    const { log, selection, transport } = this.#options;
    const startedAt = performance.now();
    return this.#tracked(async () => {
      try {
        const answer = await selection.target(intent.engineId);
        if (!answer.ok) return failedResponseClassification(startedAt, answer.failureReason);
        const limitMs = classifierTimeoutMs(transport, answer.target.provider);
        const { signal } = this.#closing;
        return await classifyResponse(this.#endpoint(runId, "response", answer.target), question, {
          limitMs,
          signal,
          log,
        });
      } catch (error) {
        log(`The response classifier failed for run ${runId}.`, error);
        return failedResponseClassification(startedAt, "classifier_error");
      }
    });
  }

  #endpoint(runId: string, purpose: ClassificationPurpose, target: ModelTarget): ModelEndpoint {
    return localModelEndpoint(target, this.#options.transport, {
      // Ties a call's usage to the run and to what was asked, as one run can have both its prompt
      // and its response classified.
      onCall: (call) => this.#receipts.record(runId, purpose, target, call),
    });
  }

  async #tracked<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = work();
    // Work joins the set before anything is awaited here, so `close` also waits for a question
    // whose model is still being picked.
    this.#inflight.add(result);
    try {
      return await result;
    } finally {
      this.#inflight.delete(result);
    }
  }

  /** Cancels every call, and waits a while for what they still tell. Never fails. */
  async close(timeoutMs: number = CLOSE_TIMEOUT_MS): Promise<void> {
    // Aborting comes first, so the wait is for work that has been told to stop. The receipts close
    // last, so that a call ending within the wait can still be recorded.
    this.#closing.abort();
    await inTime(Promise.allSettled(this.#inflight), timeoutMs, () => {});
    this.#receipts.close();
  }
}
