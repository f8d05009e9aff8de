/** The engines that a stored API key can belong to. */
export const ENGINES = ["api"] as const;

export const PROVIDERS = [
  "anthropic",
  "openai",
  "google",
  "openrouter",
  "amazon-bedrock",
  "fireworks-ai",
  "cerebras",
  "groq",
  "opencode",
  "zai-coding-plan",
  "baseten",
  "togetherai",
  "meta",
  "vercel",
  "elevenlabs",
  "custom-openai",
] as const;
/** Whose key a stored API key is. */
export type Provider = (typeof PROVIDERS)[number];

export const PROVIDER_LABELS: Readonly<Record<Provider, string>> = {
  anthropic: "Anthropic",
  openai: "OpenAI",
  google: "Google Gemini",
  openrouter: "OpenRouter",
  "amazon-bedrock": "AWS Bedrock",
  "fireworks-ai": "Fireworks",
  cerebras: "Cerebras",
  groq: "Groq",
  opencode: "OpenCode (hosted)",
  "zai-coding-plan": "Z.AI Coding Plan",
  baseten: "Baseten",
  togetherai: "Together AI",
  meta: "Meta",
  vercel: "Vercel AI Gateway",
  elevenlabs: "ElevenLabs",
  "custom-openai": "Custom (OpenAI-compatible)",
};

/** The providers whose models the public model catalog lists. */
export const CATALOG_PROVIDERS = [
  "anthropic",
  "openai",
  "google",
  "fireworks-ai",
  "cerebras",
  "groq",
  "openrouter",
  "amazon-bedrock",
  "zai-coding-plan",
  "baseten",
  "togetherai",
  "meta",
  "vercel",
] as const satisfies readonly Provider[];
export type CatalogProvider = (typeof CATALOG_PROVIDERS)[number];

/** The providers whose keys serve chat models. */
export const CHAT_PROVIDERS = [...CATALOG_PROVIDERS, "custom-openai"] as const;
export type ChatProvider = (typeof CHAT_PROVIDERS)[number];

/** The longest fields of a stored API credential, in characters. */
export const CREDENTIAL_INPUT_LIMITS = { label: 120, value: 8_000, baseUrl: 2_000 } as const;
