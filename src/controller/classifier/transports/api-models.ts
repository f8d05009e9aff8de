import { fieldsOf, isFields, recordsOf, textOf } from "#lib/agent-engines/loose-json.ts";
import type { ModelRequest } from "#lib/agent-runs/classifier-http/endpoint.ts";
import { baseUrlOf, type ModelCredential } from "#lib/ai-models/endpoints.ts";
import type { ResolvedReasoning } from "#lib/reasoning/resolve-reasoning.ts";
import { parseApiEngineId } from "#shared/engines/engine-id.ts";
import type { CatalogProvider } from "#shared/engines/provider-catalog.ts";
import { AnswerRefused, askServer, type Completion, chatCompletion, countedUsage } from "./answer-over-http.ts";

/** The providers that take chat completions, or in Meta's case responses. */
const CALLABLE: readonly string[] = [
  "openai",
  "openrouter",
  "fireworks-ai",
  "groq",
  "cerebras",
  "baseten",
  "togetherai",
  "meta",
  "vercel",
] satisfies CatalogProvider[];
/** The gateway has chat completions in another place than what its own client speaks. */
const VERCEL_CHAT = "https://ai-gateway.vercel.sh/v1";
/** Whose requests these are, as one provider wants to know. The application has no address on the web. */
const SENDER = { "HTTP-Referer": "https://tarnwick.invalid/", "X-Title": "Tarn" };

/** These models think also when they are told not to, and their thoughts count. */
const MIN_GPT_OSS_TOKENS = 1_000;

/** Whether a provider's models can be asked questions beside the runs. */
export function classifierCanCall(apiProvider: string): boolean {
  return CALLABLE.includes(apiProvider);
}

type ApiQuestion = ModelRequest & {
  engineId: string;
  reasoning: ResolvedReasoning;
  /** Unlocks the person's key for this one call. */
  apiKey(provider: CatalogProvider): Promise<ModelCredential>;
};

/** Asks a model that the person pays for. */
export async function apiCompletion(question: ApiQuestion): Promise<Completion> {
  const { engineId, apiKey, signal } = question;
  const model = parseApiEngineId(engineId);
  if (!model) throw new Error("This classifier model is not an API model.");
  const { provider } = model;
  if (!classifierCanCall(provider)) throw new Error("This provider’s models cannot be used for classification.");
  const credential = await apiKey(provider);
  const address = provider === "vercel" && !credential.baseUrl ? VERCEL_CHAT : baseUrlOf(provider, credential);
  const isMeta = provider === "meta";
  const ask = (body: object) =>
    askServer(
      {
        url: `${address}/${isMeta ? "responses" : "chat/completions"}`,
        headers: { authorization: `Bearer ${credential.apiKey}`, ...(provider === "openrouter" && SENDER) },
        body,
        signal,
      },
      (status) => `The classifier’s provider answered HTTP ${status}.`,
    );
  const body = requestBody(provider, model.modelId, question);
  const answer = await ask(body).catch((error) => {
    // Some models that reason refuse a temperature, and then every question would fail.
    if (!(error instanceof AnswerRefused && error.status === 400 && "temperature" in body)) throw error;
    const { temperature: _, ...rest } = body;
    return ask(rest);
  });
  if (!isMeta) return chatCompletion(answer);
  return {
    text: responseText(answer),
    isCutOff: answer["status"] === "incomplete",
    ...countedUsage(answer["usage"]),
  };
}

function requestBody(
  provider: CatalogProvider,
  model: string,
  { messages, maxOutputTokens, reasoning }: ApiQuestion,
): Record<string, unknown> {
  const content = provider === "meta" ? { model, input: messages } : { model, messages, temperature: 0, stream: false };
  return { ...content, ...outputLimit(provider, model, maxOutputTokens), ...reasoningFields(provider, reasoning) };
}

function outputLimit(provider: CatalogProvider, model: string, limit: number): Record<string, unknown> {
  const isQwen = /qwen/i.test(model);
  const isGptOss = /gpt-oss/i.test(model);
  switch (provider) {
    case "meta":
      return { max_output_tokens: limit };
    case "groq":
      return {
        max_completion_tokens: isGptOss ? Math.max(MIN_GPT_OSS_TOKENS, limit) : limit,
        ...(isQwen && { reasoning_effort: "none" }),
        ...(isGptOss && { reasoning_effort: "low" }),
      };
    case "cerebras":
    case "openai":
      return { max_completion_tokens: limit };
    case "openrouter":
      return { max_tokens: limit, ...(isQwen && { reasoning: { effort: "none" } }) };
    default:
      return { max_tokens: limit };
  }
}

/** The options of the model client, as the provider's own interface takes them. */
function reasoningFields(provider: CatalogProvider, reasoning: ResolvedReasoning): Record<string, unknown> {
  if (reasoning.resolution !== "explicit") return {};
  const { providerOptions } = reasoning;
  if (provider === "vercel") return { providerOptions };
  const options = fieldsOf(providerOptions[provider === "meta" ? "openai" : provider]);
  const { reasoningEffort: effort, reasoningSummary: summary, include, reasoning: own } = options;
  if (provider === "openrouter") return isFields(own) ? { reasoning: own } : {};
  if (provider === "meta") return { reasoning: { effort, summary }, include };
  return effort === undefined ? {} : { reasoning_effort: effort };
}

function responseText(answer: Readonly<Record<string, unknown>>): string {
  const whole = textOf(answer["output_text"]);
  if (whole !== undefined) return whole;
  const parts = recordsOf(answer["output"]).flatMap(({ content }) => recordsOf(content));
  return parts.flatMap(({ type, text }) => (type === "output_text" ? (textOf(text) ?? "") : "")).join("");
}
