import { LONG_PROMPT_TOKENS, type ModelRates } from "#lib/ai-models/catalog-rules.ts";
import { runEngineFamily } from "#shared/engines/engine-id.ts";
import type { TokenUsage } from "#shared/events/run-result.ts";
import type { UsedModel } from "./catalog.ts";
import { NO_TOKENS, type RecordedCall } from "./recorded-call.ts";

/** What providers ask for each search of the web, in US dollars. The model catalog does not tell it. */
const SEARCH_FEES: Partial<Record<string, number>> = { anthropic: 0.01, openai: 0.01 };

/** Finds what a model's maker asked for it when it was used; null when nobody sells it, or nobody told. */
export type FindRates = (model: UsedModel) => ModelRates | null;

/** What tokens cost in US dollars, or null when a rate that they need is not known. */
function tokenCost(tokens: TokenUsage, rates: ModelRates | null): number | null {
  const { input, output, cacheRead = input, cacheWrite = input } = rates ?? {};
  let sum = 0;
  for (const [count, rate] of [
    [tokens.inputTokens, input],
    [tokens.outputTokens, output],
    [tokens.cacheRead, cacheRead],
    [tokens.cacheCreate, cacheWrite],
  ] as const) {
    if (count === 0) continue;
    if (rate === undefined) return null;
    sum += count * rate;
  }
  return sum / 1_000_000;
}

/**
 * What a call costs at its maker's prices, whoever pays; null when that is not known. A local model costs nothing.
 * Who pays by the token may know what it was charged. What a subscription's caller states is only that it paid no more.
 * Of a call that did not end well the estimate counts, if it got as far as to have one.
 */
export function callCost(call: RecordedCall, findRates: FindRates): number | null {
  const { estimate, payer, state, statedCost } = call;
  if (payer === "local") return 0;
  const stated = payer === "subscription" ? null : statedCost;
  // Callers that know nothing of it state 0.
  if (stated) return stated;
  const tokens = call.tokens ?? (state === "cut" ? estimate : null);
  if (!tokens) return state === "complete" ? stated : 0;
  const cost = tokenCost(tokens, ratesOf(call, tokens, findRates(call)));
  return cost === null ? null : cost + call.searches * (SEARCH_FEES[call.provider] ?? 0);
}

/** Whether a call may have cost more than `callCost` knows. */
export function isAtLeast({ isFast, payer, provider, searches, state, statedCost }: RecordedCall): boolean {
  if (payer === "local" || payer === "subscription" || state === "open") return false;
  return state === "cut" || (!statedCost && (isFast || (searches > 0 && SEARCH_FEES[provider] === undefined)));
}

function ratesOf(call: RecordedCall, tokens: TokenUsage, rates: ModelRates | null): ModelRates | null {
  // What an agent, or a whole run, has used is no single prompt.
  const isRequest = call.callId !== null && runEngineFamily(call.engineId) === "api";
  const isLong = isRequest && total(tokens) - tokens.outputTokens > LONG_PROMPT_TOKENS;
  return isLong && rates?.longPrompt ? rates.longPrompt : rates;
}

/** What the person pays for a call of that cost. */
export function billable({ payer }: Pick<RecordedCall, "payer">, cost: number | null): number | null {
  return payer === "subscription" || payer === "local" ? 0 : cost;
}

/** What a call used between two times, as a call of its own; null when there is no word of it from then. */
export function callWithin<Call extends RecordedCall>(call: Call, from: string, to: string): Call | null {
  const { earlier, recordedAt, statedCost } = call;
  const steps = [...earlier, { recordedAt, tokens: call.tokens }];
  const isWithin = (step: (typeof steps)[number]) => step.recordedAt >= from && step.recordedAt <= to;
  const first = steps.findIndex(isWithin);
  if (first < 0) return null;
  if (earlier.length === 0 || !call.tokens) return call;
  const tokens = difference(steps.findLast(isWithin)?.tokens ?? NO_TOKENS, steps[first - 1]?.tokens ?? NO_TOKENS);
  // What it cost as a whole goes to its days as its tokens do.
  const share = total(tokens) / Math.max(1, total(call.tokens));
  return { ...call, tokens, statedCost: statedCost && statedCost * share };
}

function difference(a: TokenUsage, b: TokenUsage): TokenUsage {
  return {
    inputTokens: Math.max(0, a.inputTokens - b.inputTokens),
    outputTokens: Math.max(0, a.outputTokens - b.outputTokens),
    cacheRead: Math.max(0, a.cacheRead - b.cacheRead),
    cacheCreate: Math.max(0, a.cacheCreate - b.cacheCreate),
  };
}

export const total = ({ inputTokens, outputTokens, cacheRead, cacheCreate }: TokenUsage) =>
  inputTokens + outputTokens + cacheRead + cacheCreate;
