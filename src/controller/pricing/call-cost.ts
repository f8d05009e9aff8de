import type { ModelRates } from "#lib/ai-models/catalog-rules.ts";
import type { TokenUsage } from "#shared/events/run-result.ts";
import type { RecordedCall } from "./recorded-call.ts";

/** A model as it was used; the engine tells whose prices hold. */
export type PricedModel = { engineId: string; model: string };

/** Finds what a model's maker asks for it; null when nobody sells it, or nobody told. */
export type FindRates = (model: PricedModel) => ModelRates | null;

/** What tokens cost in US dollars, or null when a rate that they need is not known. */
export function tokenCost(tokens: TokenUsage, rates: ModelRates | null): number | null {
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
 */
export function callCost(call: RecordedCall, findRates: FindRates): number | null {
  const { payer, statedCost, tokens } = call;
  if (payer === "local") return 0;
  const stated = payer === "subscription" ? null : statedCost;
  // Callers that know nothing of it state 0.
  return stated || ((tokens && tokenCost(tokens, findRates(call))) ?? stated);
}

/** What the person pays for a call of that cost. */
export function billable({ payer }: Pick<RecordedCall, "payer">, cost: number | null): number | null {
  return payer === "subscription" || payer === "local" ? 0 : cost;
}
