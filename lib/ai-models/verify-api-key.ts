import type { ChatProvider, Provider } from "#shared/engines/provider-catalog.ts";
import { CHAT_PROVIDERS, PROVIDER_LABELS } from "#shared/engines/provider-catalog.ts";
import type { TokenUsage } from "#shared/events/run-result.ts";
import type { ModelClient } from "./build-model.ts";
import { buildModel } from "./build-model.ts";
import { decodeBedrockCredential, NoServerAddress, settledCredential } from "./endpoints.ts";
import { redactKeyEcho } from "./redact-key.ts";
import { listServerModels } from "./server-models.ts";

export const CREDENTIAL_VERIFY_TIMEOUT_MS = 20_000;

/** A small model of each provider, to ask one cheap question. */
const TEST_MODELS: Record<Exclude<ChatProvider, "custom-openai">, string> = {
  anthropic: "claude-haiku-4-5",
  openai: "gpt-5.4-nano",
  google: "gemini-flash-lite-latest",
  "fireworks-ai": "accounts/fireworks/models/gpt-oss-20b",
  cerebras: "gpt-oss-120b",
  groq: "openai/gpt-oss-20b",
  openrouter: "openai/gpt-oss-20b",
  "amazon-bedrock": "amazon.nova-micro-v1:0",
  "zai-coding-plan": "glm-4.5-air",
  baseten: "openai/gpt-oss-120b",
  togetherai: "openai/gpt-oss-20b",
  meta: "muse-spark-1.1",
  vercel: "openai/gpt-oss-20b",
};

/** The least that every provider accepts. */
const ANSWER_TOKENS = 16;

export type UnlockedCredential = { provider: Provider; value: string; baseUrl?: string | undefined };

/** What came of trying a key. Nothing of the key is in it. */
export type KeyOutcome = {
  /** "skipped" when no request was made. */
  kind: "done" | "error" | "skipped";
  modelId?: string;
  usage?: TokenUsage;
  elapsedMs?: number;
  result: { ok: boolean; modelTried: string; message?: string };
};

/** Tries a key with one small request. Never fails: what went wrong is in the outcome. */
export async function verifyApiKey(credential: UnlockedCredential, signal: AbortSignal): Promise<KeyOutcome> {
  return redactApiKeyOutcome(await tryKey(credential, signal), credential);
}

async function tryKey({ provider, value, baseUrl }: UnlockedCredential, signal: AbortSignal): Promise<KeyOutcome> {
  const chatProvider = CHAT_PROVIDERS.find((known) => known === provider);
  if (!chatProvider)
    return skipped(`${PROVIDER_LABELS[provider]} serves no chat models, so its key cannot be tested here.`);
  const credential = settledCredential(chatProvider, { apiKey: value, baseUrl });
  let modelId = "(none)";
  const startedAt = Date.now();
  try {
    const found = await cheapTestModelFor(chatProvider, credential, signal);
    if (!found) return skipped("The server lists no models to test the key with.");
    modelId = found;
    const model = await buildModel({ provider: chatProvider, modelId, credential });
    const { usage } = await model.doGenerate({
      prompt: [{ role: "user", content: [{ type: "text", text: "Reply with OK." }] }],
      maxOutputTokens: ANSWER_TOKENS,
      abortSignal: signal,
    });
    return {
      kind: "done",
      modelId,
      usage: credentialTestTokens(usage),
      elapsedMs: Date.now() - startedAt,
      result: { ok: true, modelTried: modelId },
    };
  } catch (error) {
    if (error instanceof NoServerAddress) return skipped(error.message);
    return {
      kind: "error",
      modelId,
      elapsedMs: Date.now() - startedAt,
      result: { ok: false, modelTried: modelId, message: formatVerifyError(error, signal) },
    };
  }
}

function skipped(message: string): KeyOutcome {
  return { kind: "skipped", result: { ok: false, modelTried: "(none)", message } };
}

/** The model to try a key with. A compatible server is asked for the first one it has; null when it has none. */
export async function cheapTestModelFor(
  provider: ChatProvider,
  credential: { apiKey: string; baseUrl?: string | undefined },
  signal: AbortSignal,
): Promise<string | null> {
  if (provider !== "custom-openai") return TEST_MODELS[provider];
  const [first] = await listServerModels(credential, signal);
  return first?.modelId ?? null;
}

type ClientUsage = Awaited<ReturnType<ModelClient["doGenerate"]>>["usage"];

export function credentialTestTokens({ inputTokens, outputTokens }: ClientUsage): TokenUsage {
  const cacheRead = inputTokens.cacheRead ?? 0;
  const cacheCreate = inputTokens.cacheWrite ?? 0;
  return {
    inputTokens: inputTokens.noCache ?? Math.max(0, (inputTokens.total ?? 0) - cacheRead - cacheCreate),
    outputTokens: outputTokens.total ?? 0,
    cacheRead,
    cacheCreate,
  };
}

/** Why a key could not be used, as the provider says it. */
export function formatVerifyError(error: unknown, signal?: AbortSignal): string {
  if (signal?.aborted) return "The provider did not answer in time.";
  const status = (error as { statusCode?: unknown })?.statusCode;
  const message = error instanceof Error ? error.message : String(error);
  return typeof status === "number" ? `${message} (status ${status})` : message;
}

/** Removes the key from an outcome, also in the form in which Bedrock gets it. */
export function redactApiKeyOutcome(outcome: KeyOutcome, { provider, value }: UnlockedCredential): KeyOutcome {
  const keys = provider === "amazon-bedrock" ? [value, decodeBedrockCredential(value).apiKey] : [value];
  const redact = (text: string) => keys.reduce(redactKeyEcho, text);
  const { modelTried, message, ...result } = outcome.result;
  return {
    ...outcome,
    ...(outcome.modelId && { modelId: redact(outcome.modelId) }),
    result: { ...result, modelTried: redact(modelTried), ...(message !== undefined && { message: redact(message) }) },
  };
}
