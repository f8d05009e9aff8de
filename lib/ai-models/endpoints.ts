import type { ChatProvider } from "#shared/engines/provider-catalog.ts";
import { Refusal } from "#shared/refusal.ts";

/** Where each provider answers. Bedrock's address follows from its region. */
const BASE_URLS: Partial<Record<ChatProvider, string>> = {
  anthropic: "https://api.anthropic.com/v1",
  openai: "https://api.openai.com/v1",
  google: "https://generativelanguage.googleapis.com/v1beta",
  "fireworks-ai": "https://api.fireworks.ai/inference/v1",
  cerebras: "https://api.cerebras.ai/v1",
  groq: "https://api.groq.com/openai/v1",
  openrouter: "https://openrouter.ai/api/v1",
  "zai-coding-plan": "https://api.z.ai/api/coding/paas/v4",
  baseten: "https://inference.baseten.co/v1",
  togetherai: "https://api.together.xyz/v1",
  meta: "https://api.meta.ai/v1",
  vercel: "https://ai-gateway.vercel.sh/v4/ai",
};

export type Environment = Readonly<Record<string, string | undefined>>;

/** A key with the address that it is for, when that is not the provider's own. */
export type ModelCredential = { apiKey: string; baseUrl?: string | undefined };

/**
 * Adds to a credential what this process's environment says of its provider: another address, or a region of Bedrock.
 * Engines get an environment of their own, so what holds for them must be in the credential.
 */
export function settledCredential(
  provider: ChatProvider,
  { apiKey, baseUrl }: ModelCredential,
  env: Environment = process.env,
): ModelCredential {
  const name = `TARN_${provider.toUpperCase().replaceAll("-", "_")}_BASE_URL`;
  const address = baseUrl || env[name];
  return {
    apiKey: provider === "amazon-bedrock" ? withRegion(apiKey, env) : apiKey,
    ...(address && { baseUrl: address }),
  };
}

/** The address of a provider's interface; undefined where it has none of its own. */
export function baseUrlOf(provider: ChatProvider, { baseUrl }: Pick<ModelCredential, "baseUrl">): string | undefined {
  return baseUrl?.replace(/\/+$/, "") ?? BASE_URLS[provider];
}

/** Declines to ask the person's own server while nobody has told where it answers. */
export class NoServerAddress extends Refusal {
  constructor() {
    super("The key for your own server has no base URL. Delete the key and add it again with one.");
  }
}

const REGION_AND_KEY = /^([a-z]{2,3}(?:-[a-z]+)+-\d+):(.+)$/s;

/** Reads a saved key of Amazon Bedrock: the key alone, or after its region and a colon, as in "eu-central-1:<key>". */
export function decodeBedrockCredential(value: string): { apiKey: string; region?: string } {
  const [, region, apiKey] = REGION_AND_KEY.exec(value.trim()) ?? [];
  return region && apiKey ? { apiKey, region } : { apiKey: value.trim() };
}

function withRegion(value: string, env: Environment): string {
  const { apiKey, region = env["TARN_AWS_REGION"] || env["AWS_REGION"] || "us-east-1" } =
    decodeBedrockCredential(value);
  return `${region}:${apiKey}`;
}
