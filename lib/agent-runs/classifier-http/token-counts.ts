import { countOf, fieldsOf, isFields, numberOf } from "#lib/agent-engines/loose-json.ts";
import type { TokenUsage } from "#shared/events/run-result.ts";

/** What a call used, as it is kept with what it gave. `prompt` has all input in it, also what came from a cache. */
export type TokenCounts = { total: number; prompt: number; completion: number; cached: number };

/** Reads a provider's usage, whichever names it has for it; undefined where it told none. */
export function parseUsageTokens(usage: unknown): TokenCounts | undefined {
  if (!isFields(usage)) return undefined;
  const first = (...values: unknown[]) => countOf(values.find((value) => numberOf(value) !== undefined));
  const prompt = first(usage["prompt_tokens"], usage["input_tokens"]);
  const completion = first(usage["completion_tokens"], usage["output_tokens"]);
  const details = fieldsOf(usage["prompt_tokens_details"] ?? usage["input_tokens_details"]);
  const cached = first(details["cached_tokens"], usage["cache_read_input_tokens"], usage["cache_read_tokens"]);
  return { total: countOf(usage["total_tokens"]) || prompt + completion, prompt, completion, cached };
}

/** The same from the usage of a run, which counts cached input apart. */
export function classificationTokens({ inputTokens, outputTokens, cacheRead, cacheCreate }: TokenUsage): TokenCounts {
  const prompt = inputTokens + cacheRead + cacheCreate;
  return { total: prompt + outputTokens, prompt, completion: outputTokens, cached: cacheRead };
}
