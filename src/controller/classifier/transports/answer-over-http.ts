import { type Fields, fieldsOf, recordsOf, textOf } from "#lib/agent-engines/loose-json.ts";
import type { ModelRequest } from "#lib/agent-runs/classifier-http/endpoint.ts";
import { parseUsageTokens, type TokenCounts } from "#lib/agent-runs/classifier-http/token-counts.ts";
import type { TokenUsage } from "#shared/events/run-result.ts";

/** What a model said, and what it used as far as that is known. */
export type Completion = {
  text: string;
  usage: TokenUsage | null;
  tokens?: TokenCounts | undefined;
  /** It had more to say than it was allowed to. */
  isCutOff?: boolean;
};

export type HttpQuestion = {
  url: string;
  headers?: Readonly<Record<string, string>>;
  body: object;
  signal: ModelRequest["signal"];
};

/** A model's server refused a question. */
export class AnswerRefused extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/** Sends a question to a model's server and gives the object that it answers. `refusal` words a refusal. */
export async function askServer(
  { url, headers, body, signal }: HttpQuestion,
  refusal: (status: number, said: string) => string,
): Promise<Fields> {
  const response = await fetch(url, {
    method: "POST",
    headers: { "content-type": "application/json", ...headers },
    body: JSON.stringify(body),
    // A key and the person's words go to this address and to no other.
    redirect: "error",
    signal,
  });
  if (!response.ok) throw new AnswerRefused(response.status, refusal(response.status, await response.text()));
  return fieldsOf(await response.json());
}

/** Reads an answer in the form of chat completions. */
export function chatCompletion(answer: Fields): Completion {
  const [choice] = recordsOf(answer["choices"]);
  const text = textOf(fieldsOf(choice?.["message"])["content"]) ?? "";
  return { text, isCutOff: choice?.["finish_reason"] === "length", ...countedUsage(answer["usage"]) };
}

/** What the provider counted. What it read from its cache is no new input. */
export function countedUsage(usage: unknown): Pick<Completion, "usage" | "tokens"> {
  const tokens = parseUsageTokens(usage);
  if (!tokens?.total) return { usage: null };
  const cacheRead = Math.min(tokens.prompt, tokens.cached);
  const counts = { inputTokens: tokens.prompt - cacheRead, outputTokens: tokens.completion, cacheRead, cacheCreate: 0 };
  return { usage: counts, tokens };
}
