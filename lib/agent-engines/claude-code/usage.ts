/*
 * Turns the token counts that Claude Code reports into one shape and keeps running totals of them.
 * Counts on message lines go through `noteUsage`, which raises the message's own usage, adds only
 * the growth to `state.latestUsage` and emits the new total with the context size. Counts per
 * model take a separate path: `modelUsageOf` converts one report, and `addModelUsage` merges two
 * such records without changing either.
 */
import type { ProviderRunDetails, TokenUsage } from "#shared/events/run-result.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { countOf, type Fields, fieldsOf, isFields, numberOf, textOf } from "../loose-json.ts";
import type { ClaudeCodeTranslateState, ClaudeMessage } from "./translate-state.ts";

type ModelUsage = NonNullable<ProviderRunDetails["modelUsage"]>;

const KINDS = ["inputTokens", "outputTokens", "cacheRead", "cacheCreate"] as const;

/** The counts of Claude Code, which names them in two ways. */
export function usageOf(counts: Fields): TokenUsage {
  // `??` moves on to the next name only for null or undefined, so a reported 0 under the first
  // name stands.
  return {
    inputTokens: countOf(counts["input_tokens"] ?? counts["inputTokens"]),
    outputTokens: countOf(counts["output_tokens"] ?? counts["outputTokens"]),
    cacheRead: countOf(counts["cache_read_input_tokens"] ?? counts["cacheReadInputTokens"] ?? counts["cacheRead"]),
    cacheCreate: countOf(
      counts["cache_creation_input_tokens"] ?? counts["cacheCreationInputTokens"] ?? counts["cacheCreate"],
    ),
  };
}

const each = (count: (kind: (typeof KINDS)[number]) => number): TokenUsage => ({
  inputTokens: count("inputTokens"),
  outputTokens: count("outputTokens"),
  cacheRead: count("cacheRead"),
  cacheCreate: count("cacheCreate"),
});

export const sumOf = (usages: TokenUsage[]): TokenUsage =>
  each((kind) => usages.reduce((sum, usage) => sum + usage[kind], 0));

/** Takes in what a message has used so far, which each of its lines tells again. */
export function noteUsage(
  counts: unknown,
  message: ClaudeMessage,
  line: Fields,
  state: ClaudeCodeTranslateState,
): TarnEvent[] {
  if (!isFields(counts)) return [];
  const reported = usageOf(counts);
  const before = message.usage;
  // The larger count wins for each kind, so a repeated or lower report never takes anything back.
  // If output is reported as 10, then 25, then 25, `more` is 10, 15 and 0, and the total grows by
  // 25 rather than 60.
  message.usage = each((kind) => Math.max(before[kind], reported[kind]));
  const more = each((kind) => message.usage[kind] - before[kind]);
  const { inputTokens, cacheRead, cacheCreate } = message.usage;
  // A sub-agent has a context of its own.
  if (!line["parent_tool_use_id"]) state.lastContextTokens = inputTokens + cacheRead + cacheCreate;
  // A message already marked as counted still updates its own usage and the context size above,
  // but adds nothing to the total. Without growth there is no event either.
  if (message.isCounted || KINDS.every((kind) => more[kind] === 0)) return [];
  state.latestUsage = sumOf([state.latestUsage, more]);
  return [{ kind: "usage", data: { ...state.latestUsage, ...contextOf(state) } }];
}

export const contextOf = ({ lastContextTokens: contextTokens }: ClaudeCodeTranslateState) =>
  contextTokens > 0 ? { contextTokens } : {};

/** What each model used, and what that cost. */
export function modelUsageOf(models: Fields): ModelUsage {
  return Object.fromEntries(
    Object.entries(models).map(([model, value]) => {
      const fields = fieldsOf(value);
      const contextWindow = countOf(fields["contextWindow"]);
      const maxOutputTokens = countOf(fields["maxOutputTokens"]);
      // A window or output limit of 0 is left out, while a reported 0 of web searches is kept. A
      // missing or negative cost becomes 0.
      const details = {
        ...usageOf(fields),
        cost: Math.max(0, numberOf(fields["costUSD"]) ?? 0),
        ...(fields["webSearchRequests"] !== undefined && { webSearchRequests: countOf(fields["webSearchRequests"]) }),
        ...(contextWindow > 0 && { contextWindow }),
        ...(maxOutputTokens > 0 && { maxOutputTokens }),
        canonicalModel: textOf(fields["canonicalModel"]),
        provider: textOf(fields["provider"]),
      };
      return [model, details];
    }),
  );
}

export function addModelUsage(before: ModelUsage, since: ModelUsage): ModelUsage {
  const sums = Object.entries(since).map(([model, usage]) => {
    const known = before[model];
    if (!known) return [model, usage] as const;
    const webSearchRequests = (known.webSearchRequests ?? 0) + (usage.webSearchRequests ?? 0);
    // The order matters: the sums must follow `...usage` to replace its counts. What cannot be
    // added up, such as the context window, comes from `since`.
    return [model, { ...usage, ...sumOf([known, usage]), cost: known.cost + usage.cost, webSearchRequests }] as const;
  });
  // Models that occur only in `before` stay as they were.
  return { ...before, ...Object.fromEntries(sums) };
}
