import type { Provider } from "#shared/engines/provider-catalog.ts";

/** The variables that make Claude Code run on an API key. */
export const CLAUDE_CODE_API_KEY_VARIABLES = [
  "ANTHROPIC_API_KEY",
  "ANTHROPIC_AUTH_TOKEN",
  "ANTHROPIC_BASE_URL",
] as const;

/** Where people keep their API key for each provider. */
export const PROVIDER_ENV_KEYS = {
  openai: "OPENAI_API_KEY",
  google: "GEMINI_API_KEY",
  anthropic: "ANTHROPIC_API_KEY",
  openrouter: "OPENROUTER_API_KEY",
  "fireworks-ai": "FIREWORKS_API_KEY",
  cerebras: "CEREBRAS_API_KEY",
  groq: "GROQ_API_KEY",
  opencode: "OPENCODE_API_KEY",
  "zai-coding-plan": "ZAI_API_KEY",
  baseten: "BASETEN_API_KEY",
  togetherai: "TOGETHER_API_KEY",
  meta: "MODEL_API_KEY",
  vercel: "AI_GATEWAY_API_KEY",
  elevenlabs: "ELEVENLABS_API_KEY",
} as const satisfies Partial<Record<Provider, string>>;

const MODEL_KEYS = new Set<string>([...CLAUDE_CODE_API_KEY_VARIABLES, ...Object.values(PROVIDER_ENV_KEYS)]);

export function isModelKey(variable: string): boolean {
  return MODEL_KEYS.has(variable);
}

/** Whether the variable holds a secret, going by what such variables are called. */
export function isSecret(variable: string): boolean {
  return isModelKey(variable) || /_(?:KEY|TOKEN|SECRET|PASSWORD|PASSWD|CREDENTIALS?)(?:_|$)/i.test(variable);
}
