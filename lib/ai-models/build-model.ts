import type { FetchFunction } from "@ai-sdk/provider-utils";
import type { LanguageModel } from "ai";
import type { Log } from "#lib/log.ts";
import { openWayOut } from "#lib/runtime/way-out.ts";
import type { ChatProvider } from "#shared/engines/provider-catalog.ts";
import type { Environment, ModelCredential } from "./endpoints.ts";
import { baseUrlOf, decodeBedrockCredential, NoServerAddress, settledCredential } from "./endpoints.ts";
import { devModelFetch } from "./model-call-log.ts";
import {
  cerebrasQwenFetch,
  withHeadersTimeout,
  withoutKeyInErrors,
  withoutWebPages,
  withSilenceLimit,
} from "./model-fetch.ts";

/** A model that can be called, alone or through the functions of `ai`. */
export type ModelClient = Extract<LanguageModel, { specificationVersion: "v4" }>;

/** Providers give a sign of life while a model thinks. */
const SILENCE_MS = 5 * 60_000;
const SILENCE_AFTER_WAKING_MS = 30_000;
/** A server of the person's own reads a long prompt this long without a word. */
const OWN_SERVER_SILENCE_MS = 30 * 60_000;

export type ModelOptions = {
  provider: ChatProvider;
  modelId: string;
  /** Without a key for a local server. */
  credential: Partial<ModelCredential>;
  runId?: string;
  log?: Log;
  env?: Environment;
};

/**
 * Makes the client of a model. Fails where the provider has no address. Only the library of this provider is loaded,
 * which counts when an engine starts.
 */
export async function buildModel(options: ModelOptions): Promise<ModelClient> {
  const { provider, modelId, env = process.env } = options;
  // The libraries write what they would change in a request to the output, which here belongs to frames.
  globalThis.AI_SDK_LOG_WARNINGS = false;
  const { apiKey, baseUrl } = settledCredential(provider, { apiKey: "", ...options.credential }, env);
  const baseURL = baseUrlOf(provider, { baseUrl });
  const settings = { apiKey, baseURL: baseURL!, fetch: await modelFetch(options, apiKey) };
  switch (provider) {
    case "anthropic":
      return (await import("@ai-sdk/anthropic")).createAnthropic(settings)(modelId);
    case "openai":
    case "meta":
      return (await import("@ai-sdk/openai")).createOpenAI(settings).responses(modelId);
    case "google":
      return (await import("@ai-sdk/google")).createGoogle(settings)(modelId);
    case "groq":
      return (await import("@ai-sdk/groq")).createGroq(settings)(modelId);
    case "openrouter": {
      const { createOpenRouter } = await import("@openrouter/ai-sdk-provider");
      return createOpenRouter({ ...settings, compatibility: "strict", appName: "Tarn" }).chat(modelId);
    }
    case "amazon-bedrock": {
      const { createAmazonBedrock } = await import("@ai-sdk/amazon-bedrock");
      const decoded = decodeBedrockCredential(apiKey);
      return createAmazonBedrock({ ...settings, ...decoded })(modelId);
    }
    case "vercel":
      return (await import("ai")).createGateway(settings)(modelId);
    case "custom-openai":
      if (!baseURL) throw new NoServerAddress();
  }
  const { createOpenAICompatible } = await import("@ai-sdk/openai-compatible");
  return createOpenAICompatible({ ...settings, name: provider, includeUsage: true }).chatModel(modelId);
}

async function modelFetch({ provider, runId, log, env }: ModelOptions, apiKey: string): Promise<FetchFunction> {
  const { fetch } = await import("undici");
  // Its own limits would be over when the machine wakes.
  const dispatcher = await openWayOut({ headersTimeout: 0, bodyTimeout: 0 });
  const patient = ((input: string, init: object) => fetch(input, { ...init, dispatcher })) as unknown as FetchFunction;
  const logged = devModelFetch(patient, { label: provider, apiKey, ...(runId && { runId }), ...(env && { env }) });
  const isOwnServer = provider === "custom-openai";
  const safe = withoutKeyInErrors(withoutWebPages(logged, isOwnServer), apiKey);
  if (isOwnServer) {
    return withHeadersTimeout(withSilenceLimit(safe, OWN_SERVER_SILENCE_MS), { ms: OWN_SERVER_SILENCE_MS, log });
  }
  const inTime = withHeadersTimeout(withSilenceLimit(safe, SILENCE_MS, SILENCE_AFTER_WAKING_MS), { log });
  return provider === "cerebras" ? cerebrasQwenFetch(inTime) : inTime;
}
