/*
 * Fetches plan usage over HTTP and reshapes the answer into the app's own usage record. The
 * schemas are lenient field by field: an unreadable part becomes null, an empty list or zero, and
 * the rest survives. What remains must still hold at least one usage window, or the lookup fails.
 * The caller's signal and a time limit can both end the request.
 */
import { z } from "zod";
import type { CodexUsage } from "#ipc/provider.ts";
import { timeLimit } from "#shared/time-limit.ts";

const CHATGPT_URL = "https://chatgpt.com";
const CHATGPT_REQUEST_TIMEOUT_MS = 15_000;
const ERROR_DETAIL_MAX = 500;

export type ChatGptSignIn = { access: string; accountId?: string | undefined };

/**
 * The catch covers a missing field as well as one of the wrong type, so both read as null.
 */
const text = z.string().nullable().catch(null);
const number = z.number().nullable().catch(null);

/**
 * A window stands or falls with used_percent: without a number there, the whole window is null.
 * Percentages are clamped, so 130 becomes 100, and seconds become minutes, so 18000 becomes 300.
 */
const windowSchema = z
  .object({ used_percent: z.number(), limit_window_seconds: number, reset_at: number })
  .transform(({ used_percent, limit_window_seconds, reset_at }) => ({
    usedPercent: Math.min(100, Math.max(0, used_percent)),
    windowDurationMins: limit_window_seconds === null ? null : limit_window_seconds / 60,
    resetsAt: reset_at,
  }))
  .nullable()
  .catch(null);
const flag = z.boolean().nullable().catch(null);
/**
 * The catch comes before the transform, so its fallback uses the service's field names and is
 * renamed like a real answer.
 */
const limitSchema = z
  .object({ allowed: flag, limit_reached: flag, primary_window: windowSchema, secondary_window: windowSchema })
  .catch({ allowed: null, limit_reached: null, primary_window: null, secondary_window: null })
  .transform(({ allowed, limit_reached, primary_window, secondary_window }) => {
    return { allowed, limitReached: limit_reached, primary: primary_window, secondary: secondary_window };
  });
/**
 * Both names are required here. An entry that lacks one fails, turns into null in the answer's
 * list and is filtered out later, without costing the other entries.
 */
const additionalLimitSchema = z
  .object({ limit_name: z.string(), metered_feature: z.string(), normal_model_slug: text, rate_limit: limitSchema })
  .transform(({ limit_name, metered_feature, normal_model_slug, rate_limit }) => {
    return { ...rate_limit, limitName: limit_name, meteredFeature: metered_feature, model: normal_model_slug };
  });

/** What the service tells, as far as it can be read. */
const answerSchema = z.object({
  plan_type: text,
  rate_limit: limitSchema,
  additional_rate_limits: z.array(additionalLimitSchema.nullable().catch(null)).catch([]),
  rate_limit_reset_credits: z.object({ available_count: z.number() }).catch({ available_count: 0 }),
});

/** Asks ChatGPT itself how much of the plan is used, for a Codex that is too old to tell. */
export async function fetchChatGptUsage(
  signIn: ChatGptSignIn,
  signal: AbortSignal,
  serviceUrl = CHATGPT_URL,
): Promise<CodexUsage> {
  const response = await fetch(`${serviceUrl}/backend-api/wham/usage`, {
    headers: {
      Accept: "application/json",
      Authorization: `Bearer ${signIn.access}`,
      originator: "tarnwick",
      "User-Agent": "tarnwick/0.1",
      ...(signIn.accountId && { "ChatGPT-Account-Id": signIn.accountId }),
    },
    signal: AbortSignal.any([signal, timeLimit(CHATGPT_REQUEST_TIMEOUT_MS)]),
  });
  if (!response.ok) {
    // The error body is cut to 500 characters to keep the message short; an empty body adds no
    // colon.
    const detail = (await response.text()).slice(0, ERROR_DETAIL_MAX);
    throw new Error(`ChatGPT usage lookup failed (${response.status})${detail && `: ${detail}`}`);
  }
  // A body that is not JSON, or not an object, still throws here, since the answer as a whole has
  // no fallback.
  const answer = answerSchema.parse(await response.json());
  const usage = {
    ...answer.rate_limit,
    planType: answer.plan_type,
    additionalLimits: answer.additional_rate_limits.filter((limit) => limit !== null),
    resetCreditsAvailable: Math.max(0, Math.floor(answer.rate_limit_reset_credits.available_count)),
    checkedAt: new Date().toISOString(),
  };
  // One window anywhere is enough, be it in the main limit or in an additional one.
  if (![usage, ...usage.additionalLimits].some(({ primary, secondary }) => primary || secondary)) {
    throw new Error("ChatGPT did not return subscription usage.");
  }
  return usage;
}
