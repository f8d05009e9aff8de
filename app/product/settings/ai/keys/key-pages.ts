import type { Provider } from "#shared/engines/provider-catalog.ts";

/** Where the providers that most people begin with hand out keys. */
export const keyPages: Partial<Record<Provider, string>> = {
  openai: "https://platform.openai.com/api-keys",
  anthropic: "https://console.anthropic.com/settings/keys",
  google: "https://aistudio.google.com/apikey",
  openrouter: "https://openrouter.ai/settings/keys",
};
