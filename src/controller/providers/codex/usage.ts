/*
 * Asks the Codex program itself for the plan's usage, and only when it does not know that question
 * asks ChatGPT with the sign-in from Codex's home. The program's answer is checked by the schemas
 * and then flattened into one main limit and a list of further ones, with null for what was not
 * told. Whichever way fails, the caller gets the same message, with the real error as its cause.
 */
import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { z } from "zod";
import type { CodexUsage } from "#ipc/provider.ts";
import type { SourceEnvironment } from "#lib/agent-engines/account-environment.ts";
import { AppServerError } from "#lib/agent-engines/codex/app-server-rpc.ts";
import { askAppServer } from "./ask-app-server.ts";
import { type ChatGptSignIn, fetchChatGptUsage } from "./chatgpt-usage.ts";

const MAX_OUTPUT = 128 * 1_024;
/**
 * The code that JSON-RPC reserves for a method the server does not have.
 */
const METHOD_UNKNOWN = -32_601;
const UNAVAILABLE = "Codex subscription usage is unavailable. Try again later.";

export type CodexUsageQuestion = { binary: string; env: SourceEnvironment; signal: AbortSignal };

/** How much of the person's Codex plan is used. */
export async function readCodexUsage({ binary, env, signal }: CodexUsageQuestion): Promise<CodexUsage> {
  try {
    // The `await` matters: without it a rejection would pass by the catch below, and there would
    // be no second way.
    return await askCodex({ binary, env, signal });
  } catch (error) {
    const isOld = error instanceof AppServerError && error.code === METHOD_UNKNOWN;
    // Any other failure, such as an answer that does not fit the schema, ends here, and so does a
    // question that was called off.
    if (!isOld || signal.aborted) throw new Error(UNAVAILABLE, { cause: error });
  }
  try {
    return await fetchChatGptUsage(await readSignIn(env), signal);
  } catch (error) {
    throw new Error(UNAVAILABLE, { cause: error });
  }
}

async function askCodex({ binary, env, signal }: CodexUsageQuestion): Promise<CodexUsage> {
  const answer = await askAppServer({
    binary,
    env,
    client: "tarn_local_usage",
    method: "account/rateLimits/read",
    params: {},
    maxOutput: MAX_OUTPUT,
    signal,
  });
  return parseCodexUsage(answer, new Date());
}

/**
 * A percentage outside 0 to 100 fails the whole answer rather than being clamped. Missing times
 * become null, so readers never meet undefined.
 */
const windowSchema = z
  .object({
    usedPercent: z.number().min(0).max(100),
    windowDurationMins: z.number().positive().nullish(),
    resetsAt: z.number().min(0).nullish(),
  })
  .transform(({ usedPercent, windowDurationMins = null, resetsAt = null }) => {
    return { usedPercent, windowDurationMins, resetsAt };
  });
const limitSchema = z.object({
  limitId: z.string().nullish(),
  limitName: z.string().nullish(),
  planType: z.string().nullish(),
  rateLimitReachedType: z.string().nullish(),
  primary: windowSchema.nullish(),
  secondary: windowSchema.nullish(),
});
const answerSchema = z.object({
  rateLimits: limitSchema,
  rateLimitsByLimitId: z.record(z.string(), limitSchema).nullish(),
  rateLimitResetCredits: z.object({ availableCount: z.int().min(0) }).nullish(),
});
type Limit = z.infer<typeof limitSchema>;

/** The usage in an answer of the App Server. Fails when it tells of none. */
export function parseCodexUsage(value: unknown, now: Date): CodexUsage {
  const { rateLimits: main, rateLimitsByLimitId, rateLimitResetCredits } = answerSchema.parse(value);
  const limits = Object.entries(rateLimitsByLimitId ?? {});
  // A window counts by being there, so one with 0 percent used is still an answer.
  if (![main, ...limits.map(([, limit]) => limit)].some(({ primary, secondary }) => primary || secondary)) {
    throw new Error("Codex did not return subscription usage.");
  }
  // The main limit can appear again under its own id, and is left out of the additional ones. With
  // no limitId and the entries "codex" and "x", only "x" remains.
  const mainId = main.limitId ?? "codex";
  return {
    ...limitOf(main),
    planType: main.planType ?? null,
    additionalLimits: limits
      .filter(([id]) => id !== mainId)
      .map(([id, limit]) => ({ ...limitOf(limit), limitName: limit.limitName ?? id, meteredFeature: id, model: null })),
    resetCreditsAvailable: rateLimitResetCredits?.availableCount ?? null,
    checkedAt: now.toISOString(),
  };
}

/**
 * Being below the limit is no proof that a run is allowed, so both flags are then null, not true
 * and false. A secondary window at 100 gives allowed false and limitReached true, whatever the
 * primary says.
 */
function limitOf({ rateLimitReachedType, primary = null, secondary = null }: Limit) {
  const isReached =
    Boolean(rateLimitReachedType) || [primary, secondary].some((used) => (used?.usedPercent ?? 0) >= 100);
  return { allowed: isReached ? false : null, limitReached: isReached ? true : null, primary, secondary };
}

/**
 * Without an access token there is nothing to ask with, so that fails; an account id of the wrong
 * type is merely dropped.
 */
const signInSchema = z.object({
  tokens: z.object({ access_token: z.string().min(1), account_id: z.string().optional().catch(undefined) }),
});

async function readSignIn(env: SourceEnvironment): Promise<ChatGptSignIn> {
  // With `||` a variable that is set but empty counts as not set.
  const home = env["CODEX_HOME"] || join(env["HOME"] || homedir(), ".codex");
  const { tokens } = signInSchema.parse(JSON.parse(await readFile(join(home, "auth.json"), "utf8")));
  return { access: tokens.access_token, accountId: tokens.account_id };
}
