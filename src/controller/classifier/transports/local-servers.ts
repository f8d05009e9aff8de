/*
 * Puts one question to an Ollama or a Marlow server, without streaming in Ollama's case. Both ways
 * go through askServer, which throws with the wording given here when the status is not OK.
 * Marlow's answer is read by the shared chatCompletion, while Ollama's native reply has other
 * field names and is unpacked here.
 */
import { countOf, fieldsOf, textOf } from "#lib/agent-engines/loose-json.ts";
import type { ModelRequest } from "#lib/agent-runs/classifier-http/endpoint.ts";
import { ollamaNativeBaseUrl } from "#lib/ai-models/ollama-address.ts";
import { MARLOW_BASE_URL } from "#shared/engines/marlow-model.ts";
import { askServer, type Completion, chatCompletion } from "./answer-over-http.ts";

const MAX_REFUSAL = 300;
/** These models think also when they are told not to, and their thoughts count. */
const MIN_GPT_OSS_TOKENS = 1_000;

export type AnswerFormat = "json" | "text";

type LocalQuestion = ModelRequest & { modelId: string; format: AnswerFormat };

/** Asks a model of the local Ollama server. */
export async function ollamaCompletion(
  { modelId, messages, maxOutputTokens, format, signal }: LocalQuestion,
  baseUrl: string | undefined,
): Promise<Completion> {
  // For a gpt-oss model a limit of 200 becomes 1000 and 4000 stays; other models keep the caller's
  // limit.
  const room = /gpt-oss/i.test(modelId) ? Math.max(MIN_GPT_OSS_TOKENS, maxOutputTokens) : maxOutputTokens;
  // askServer parses the whole reply as one JSON value, so streaming must stay off.
  const body = {
    model: modelId,
    messages,
    stream: false,
    ...(format === "json" && { format }),
    think: false,
    options: { temperature: 0, num_predict: room },
  };
  // An empty refusal body is filtered out, which leaves "Ollama answered 404" without a dangling
  // colon.
  const answer = await askServer({ url: `${ollamaNativeBaseUrl(baseUrl)}/api/chat`, body, signal }, (status, said) =>
    [`Ollama answered ${status}`, said.slice(0, MAX_REFUSAL)].filter(Boolean).join(": "),
  );
  return {
    text: textOf(fieldsOf(answer["message"])["content"]) ?? "",
    isCutOff: answer["done_reason"] === "length",
    usage: {
      inputTokens: countOf(answer["prompt_eval_count"]),
      outputTokens: countOf(answer["eval_count"]),
      cacheRead: 0,
      cacheCreate: 0,
    },
  };
}

/** Asks a model of the local Marlow server. */
export async function marlowCompletion({
  modelId,
  messages,
  maxOutputTokens,
  format,
  signal,
}: LocalQuestion): Promise<Completion> {
  const body = {
    model: modelId,
    messages,
    max_tokens: maxOutputTokens,
    reasoning_effort: "none",
    ...(format === "json" && { response_format: { type: "json_object" } }),
  };
  const question = { url: `${MARLOW_BASE_URL}/chat/completions`, body, signal };
  // Usage is null here when the server reports no token total.
  return chatCompletion(await askServer(question, (status) => `Marlow answered HTTP ${status}.`));
}
