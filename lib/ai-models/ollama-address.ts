/** Where Ollama answers on this machine, in the OpenAI-compatible form. */
export const OLLAMA_BASE_URL = "http://127.0.0.1:11434/v1";

/** The address of Ollama's own interface. */
export function ollamaNativeBaseUrl(baseUrl: string = OLLAMA_BASE_URL): string {
  return baseUrl.replace(/\/+$/, "").replace(/\/v1$/, "");
}
