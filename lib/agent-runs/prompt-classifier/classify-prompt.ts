/*
 * Sends a prompt to one model endpoint and turns the reply into the classification that is stored
 * with a run. `classifyPrompt` calls `attempt` in a loop, records each call in `attempts`, and
 * returns on the first readable answer. `attempt` turns thrown errors into a failed outcome, so
 * the loop sees a value either way. When the loop ends without an answer,
 * `safeDefaultClassification` builds a result from the prompt itself.
 */
import type { Log } from "#lib/log.ts";
import { cutText } from "#shared/cut-text.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { type ModelEndpoint, nameOfEndpoint } from "../classifier-http/endpoint.ts";
import type { TokenCounts } from "../classifier-http/token-counts.ts";
import { classificationFromMode, readPromptAnswer } from "./prompt-answer.ts";
import type {
  ClassifiedPrompt,
  ClassifierAttempt,
  ClassifierFailure,
  PromptClassification,
} from "./prompt-classification.ts";
import { classifiedPart, type PriorMode, promptClassifierMessages } from "./prompt-question.ts";

const DEFAULT_CLASSIFIER_MAX_OUTPUT_TOKENS = 400;
const MAX_ERROR = 500;
/** A model that says nothing is asked once more. */
const MAX_ATTEMPTS = 2;

export type PromptQuestion = {
  prompt: string;
  priorMode?: PriorMode | undefined;
  /** How long one attempt may take. */
  attemptMs: number;
  signal: AbortSignal;
  log: Log;
};

/**
 * The two shapes are told apart by the key `classified`. The second uses the field names of
 * `ClassifierAttempt`, so it can be spread straight into the record of a failed call.
 */
type Outcome =
  | { classified: ClassifiedPrompt; tokens: TokenCounts | undefined }
  | Pick<ClassifierAttempt, "reason" | "error" | "tokens">;

/** Has a model classify a prompt. Never fails: what no model could say is made from the prompt. */
export async function classifyPrompt(endpoint: ModelEndpoint, question: PromptQuestion): Promise<PromptClassification> {
  const { log, prompt, signal } = question;
  const { provider, modelId } = endpoint;
  const model = nameOfEndpoint(endpoint);
  const startedAt = performance.now();
  const attempts: ClassifierAttempt[] = [];
  // Only an empty response leads to a second round. An exception or an unparseable answer ends the
  // loop after one call, and so does an abort by the caller.
  do {
    const begunAt = performance.now();
    const outcome = await attempt(endpoint, question);
    const call = { provider, modelId, model, elapsedMs: msSince(begunAt) };
    if ("classified" in outcome) {
      const { classified, tokens } = outcome;
      const used = tokens && { tokens };
      attempts.push({ ...call, status: "success", ...used });
      const found = { mode: classified.intent, ...used, failed: false, classifierModel: model, attempts };
      // The total counts from the start of the first attempt, while each entry in `attempts` holds
      // the time of its own call.
      return { ...classified, ...found, elapsedMs: msSince(startedAt) };
    }
    attempts.push({ ...call, status: "failed", ...outcome });
  } while (attempts.length < MAX_ATTEMPTS && attempts.at(-1)!.reason === "empty_response" && !signal.aborted);
  if (!signal.aborted) log("classifier exhausted all models; defaulting to asking (classifier.all_attempts_failed)");
  // An aborted run gets this result too, with the same failure reason; it is only the log line
  // that is left out.
  return safeDefaultClassification(prompt, { attempts, failureReason: "all_attempts_failed", startedAt });
}

/** What is stored for a prompt that no model classified: it asks for nothing special, and has a title. */
export function safeDefaultClassification(
  prompt: string,
  {
    attempts,
    failureReason,
    startedAt,
  }: { attempts?: ClassifierAttempt[]; failureReason: ClassifierFailure; startedAt: number },
): PromptClassification {
  return {
    ...classificationFromMode("asking", prompt),
    mode: "asking",
    failed: true,
    classifierModel: "",
    ...(attempts && { attempts }),
    failureReason,
    elapsedMs: msSince(startedAt),
  };
}

async function attempt(
  endpoint: ModelEndpoint,
  { prompt, priorMode, attemptMs, signal, log }: PromptQuestion,
): Promise<Outcome> {
  // The model is asked about this part and its answer is read against the same part, so names and
  // wishes taken from the prompt come from text the model has seen.
  const part = classifiedPart(prompt);
  try {
    const { text, tokens } = await endpoint.complete({
      messages: promptClassifierMessages(part, priorMode),
      maxOutputTokens: DEFAULT_CLASSIFIER_MAX_OUTPUT_TOKENS,
      signal: AbortSignal.any([signal, timeLimit(attemptMs)]),
    });
    const classified = readPromptAnswer(text, part);
    if (classified) return { classified, tokens };
    // Whitespace alone counts as empty and so earns the second attempt.
    const reason = text.trim() ? "unparseable_response" : "empty_response";
    return { reason, error: cutText(text, MAX_ERROR), ...(tokens && { tokens }) };
  } catch (error) {
    // `signal` is the caller's own, not the combined one, so an attempt that runs out of time is
    // still logged while a cancelled one stays quiet.
    if (!signal.aborted) log("classifier attempt threw; moving to next model (classifier.attempt_failed)", error);
    return { reason: "exception", error: error instanceof Error ? error.message : String(error) };
  }
}

const msSince = (start: number) => Math.round(performance.now() - start);
