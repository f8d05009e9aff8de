/*
 * Asks one model endpoint what a run's final response still needs from the person, and returns a
 * classification in every outcome it handles. `classifyResponse` builds the messages from
 * excerpts, reads the reply against the full response and the open pull requests, and adds the
 * timing and the model's name. An error or an unreadable reply ends in
 * `failedResponseClassification` instead. There is one call and no second try.
 */
import type { Log } from "#lib/log.ts";
import { promptText } from "#lib/prompt-text.ts";
import { cutText, textEnd } from "#shared/cut-text.ts";
import type { RunMode } from "#shared/product/conversation.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { type ModelEndpoint, nameOfEndpoint } from "../classifier-http/endpoint.ts";
import type { ClassifierFailure } from "../prompt-classifier/prompt-classification.ts";
import type { ChatMessage } from "../prompt-classifier/prompt-question.ts";
import { readResponseAnswer } from "./response-answer.ts";
import type { ResponseClassification } from "./response-classification.ts";

const PROMPT_TRUNCATE_CHARS = 2_000;
const RESPONSE_TRUNCATE_CHARS = 6_000;
const MAX_OUTPUT_TOKENS = 400;
const OMITTED = "\n[...middle omitted...]\n";

/** A run's response, and what it has to be read against. */
export type ResponseQuestion = {
  response: string;
  userPrompt: string;
  mode: RunMode;
  openPullRequests?: readonly { url: string }[];
};

/** Has a model say what a response leaves for the person. Never fails: without a verdict it leaves nothing. */
export async function classifyResponse(
  endpoint: ModelEndpoint,
  question: ResponseQuestion,
  { limitMs, signal, log }: { limitMs: number; signal: AbortSignal; log: Log },
): Promise<ResponseClassification> {
  const startedAt = performance.now();
  const { response, openPullRequests = [] } = question;
  try {
    // Whichever comes first, the caller's abort or the time limit, ends the call.
    const { text, tokens } = await endpoint.complete({
      messages: responseClassifierMessages(question),
      maxOutputTokens: MAX_OUTPUT_TOKENS,
      signal: AbortSignal.any([signal, timeLimit(limitMs)]),
    });
    const verdict = readResponseAnswer(text, { response, openPullRequests });
    const elapsedMs = Math.round(performance.now() - startedAt);
    const classifierModel = nameOfEndpoint(endpoint);
    // Without a verdict the code runs on to the failed result below; unlike an exception, that
    // leaves no log line here.
    if (verdict) return { ...verdict, ...(tokens && { tokens }), failed: false, classifierModel, elapsedMs };
  } catch (error) {
    // Only the caller's own signal silences the log, so running out of time is reported.
    if (!signal.aborted)
      log("response classifier attempt failed; moving to next model (response_classifier.attempt_failed)", error);
  }
  return failedResponseClassification(startedAt, "all_attempts_failed");
}

/** A response without a verdict asks nothing of the person. */
export function failedResponseClassification(
  startedAt: number,
  failureReason: ClassifierFailure,
): ResponseClassification {
  // `failed` marks this apart from a model's real "complete", which has the same disposition.
  return {
    disposition: "complete",
    reason: null,
    awaitedAction: null,
    awaitedPrUrls: [],
    summary: null,
    failed: true,
    classifierModel: "",
    elapsedMs: Math.round(performance.now() - startedAt),
    failureReason,
  };
}

function responseClassifierMessages({
  response,
  userPrompt,
  mode,
  openPullRequests = [],
}: ResponseQuestion): ChatMessage[] {
  // The texts travel as JSON fields, so quotes and line breaks in them are escaped and cannot blur
  // where one ends and the next begins.
  const told = {
    latestUserPrompt: classifierExcerpt(userPrompt, PROMPT_TRUNCATE_CHARS),
    openPullRequests,
    runMode: mode,
    finalAssistantResponse: classifierExcerpt(response, RESPONSE_TRUNCATE_CHARS),
  };
  return [
    { role: "system", content: promptText("agent-runs/response-classifier-core/texts/response-classifier.md") },
    { role: "user", content: JSON.stringify(told) },
  ];
}

/** The beginning and the end of a text that is too long. */
export function classifierExcerpt(text: string, limit: number): string {
  if (text.length <= limit) return text;
  // The marker counts towards the limit. With 2,000 and its 24 characters, 1,976 remain, 988 for
  // each end; an odd one goes to the end of the text. A limit has to be larger than the marker.
  const kept = limit - OMITTED.length;
  const head = Math.floor(kept / 2);
  // Half a character at either end would not travel as JSON.
  return cutText(text, head) + OMITTED + textEnd(text, kept - head);
}
