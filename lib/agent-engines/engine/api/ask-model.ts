import {
  type AssistantModelMessage,
  JSONParseError,
  jsonSchema,
  type ModelMessage,
  streamText,
  type ToolSet,
  TypeValidationError,
} from "ai";
import { ProviderSilence } from "#lib/ai-models/model-fetch.ts";
import { cutText } from "#shared/cut-text.ts";
import { sleep } from "#shared/waiting.ts";
import { isFields } from "../../loose-json.ts";
import type { Turn } from "../driver.ts";
import { unreachableText } from "../unreachable.ts";
import { AnswerWriter } from "./answer-writer.ts";
import { noteUnreadable, runOf } from "./conversation.ts";
import type { ModelTool } from "./model-tool.ts";
import { isUnreachable, retryDelay } from "./retry.ts";
import type { RunModel } from "./run-model.ts";
import type { Call, UsageAccount } from "./usage-account.ts";

/** Marks where providers are to keep a prompt that begins the same again. Each reads its own mark. */
const KEEP_IN_CACHE = {
  anthropic: { cacheControl: { type: "ephemeral" } },
  bedrock: { cachePoint: { type: "default" } },
  openrouter: { cacheControl: { type: "ephemeral" } },
};

const MAX_REASON = 500;
/** Its client would show the whole answer. */
const UNREADABLE = "The answer is in a form that Tarnwick cannot read. Try again, or choose another model.";

export type ModelQuestion = {
  model: RunModel;
  turn: Turn;
  messages: ModelMessage[];
  /** About how many tokens it all takes. */
  promptTokens: number;
  tools: ReadonlyMap<string, ModelTool>;
  usage: UsageAccount;
  signal: AbortSignal;
  /** Stops the answer, but not the turn: what it said so far stays. */
  cut: AbortSignal;
  /** Called when the model begins to answer, so that it has read everything. */
  onRead(): void;
};

export type ModelAnswer = {
  /** Null when the model said nothing. */
  message: AssistantModelMessage | null;
  text: string;
  /** Why it ended, in the client's words and in the provider's. Null for one that was cut. */
  finishReason: string | null;
  providerReason?: string | undefined;
  responseId?: string | undefined;
  resolvedModel?: string | undefined;
};

/** Asks the model for the next step. A request that fails is sent again as long as that may help. */
export async function askModel(question: ModelQuestion): Promise<ModelAnswer> {
  const { turn, model, promptTokens, usage, signal, cut } = question;
  const writer = new AnswerWriter(turn.emit);
  for (let failures = 1; ; failures++) {
    signal.throwIfAborted();
    if (cut.aborted) return cutAnswer(writer);
    const call = usage.begin(promptTokens);
    let isAnswered = false;
    const onRead = () => {
      isAnswered = true;
      question.onRead();
    };
    try {
      return await streamAnswer({ ...question, onRead }, writer, call);
    } catch (error) {
      const isStopped = signal.aborted || cut.aborted;
      // What was sent and heard so far is paid for, but nobody told how much it was.
      if (isAnswered || isStopped) usage.cut(call);
      else usage.refused(call);
      signal.throwIfAborted();
      if (isStopped) return cutAnswer(writer);
      const delay = retryDelay(error, failures);
      if (delay === null) throw new Error(failureOf(error, model), { cause: error });
      writer.retract("The connection to the model broke, so it begins this answer again.");
      const retryAt = Math.round(Date.now() + delay);
      turn.emit({ kind: "rate-limit", data: { retryAt, attempt: failures, message: failureOf(error, model) } });
      await sleep(delay, AbortSignal.any([signal, cut]));
    }
  }
}

async function streamAnswer(
  { model, turn, messages, tools, usage, signal, cut, onRead }: ModelQuestion,
  writer: AnswerWriter,
  call: Call,
): Promise<ModelAnswer> {
  const answer = streamText({
    model: model.client,
    instructions: { role: "system", content: turn.systemPrompt, providerOptions: KEEP_IN_CACHE },
    messages: markEnds(messages, turn.runId),
    tools: offered(tools),
    maxRetries: 0,
    ...(model.maxOutputTokens && { maxOutputTokens: model.maxOutputTokens }),
    providerOptions: providerOptionsOf(turn),
    abortSignal: AbortSignal.any([signal, cut]),
    // It comes out of the stream as well.
    onError() {},
  });
  let end: Omit<ModelAnswer, "message" | "text"> = { finishReason: null };
  const unreadable = new Map<string, string>();
  for await (const part of answer.stream) {
    turn.heard?.();
    if (part.type === "error") {
      // Providers add kinds of events, which say nothing that was not there before.
      if (TypeValidationError.isInstance(part.error)) continue;
      throw part.error;
    }
    if (part.type === "abort") throw new Error("The answer was cut.");
    if (part.type === "start-step") onRead();
    writer.take(part);
    if (part.type === "text-delta" || part.type === "reasoning-delta") call.heardCharacters += part.text.length;
    if (part.type === "tool-input-delta") call.heardCharacters += part.delta.length;
    if (part.type === "tool-call" && !isFields(part.input))
      unreadable.set(part.toolCallId, typeof part.input === "string" ? part.input : JSON.stringify(part.input));
    if (part.type !== "finish-step") continue;
    usage.complete(call, part.usage);
    const { id: responseId, modelId: resolvedModel } = part.response;
    end = { finishReason: part.finishReason, providerReason: part.rawFinishReason, responseId, resolvedModel };
  }
  writer.end();
  const message = (await answer.responseMessages).find(({ role }) => role === "assistant");
  return {
    message: message ? noteUnreadable(message as AssistantModelMessage, unreadable) : null,
    text: writer.text,
    ...end,
  };
}

function providerOptionsOf({
  promptCacheKey,
  reasoning,
}: Turn): NonNullable<Parameters<typeof streamText>[0]["providerOptions"]> {
  const { openai, ...others } = reasoning?.providerOptions ?? {};
  // Without it the provider keeps the person's code.
  return { ...others, openai: { store: false, ...(promptCacheKey && { promptCacheKey }), ...openai } };
}

function failureOf(error: unknown, { label }: RunModel): string {
  if (isUnreachable(error)) return `${label}: ${unreachableText(error)}`;
  if (TypeValidationError.isInstance(error) || JSONParseError.isInstance(error)) return `${label}: ${UNREADABLE}`;
  const reason = error instanceof Error && error.cause instanceof ProviderSilence ? error.cause : error;
  // Some tell all that they got.
  return `${label}: ${cutText(reason instanceof Error ? reason.message : String(reason), MAX_REASON)}`;
}

function cutAnswer(writer: AnswerWriter): ModelAnswer {
  writer.end();
  const { text } = writer;
  return { message: text ? { role: "assistant", content: text } : null, text, finishReason: null };
}

/**
 * The next request begins with all of this one. The next run begins with the earlier runs, and finds their end again by the
 * mark that it sets there itself.
 */
function markEnds(messages: ModelMessage[], runId: string): ModelMessage[] {
  const isOf = (message: ModelMessage, runs: (string | undefined)[]) => runs.includes(runOf(message));
  const latest = messages.findLastIndex((message) => !isOf(message, [undefined, runId]));
  const before = messages.findLastIndex(
    (message) => !isOf(message, [undefined, runId, messages[latest] && runOf(messages[latest])]),
  );
  const ends = [before, latest, messages.length - 1];
  return messages.map((message, index) =>
    ends.includes(index) ? { ...message, providerOptions: { ...message.providerOptions, ...KEEP_IN_CACHE } } : message,
  );
}

function offered(tools: ReadonlyMap<string, ModelTool>): ToolSet {
  return Object.fromEntries(
    [...tools].map(([name, { description, inputSchema }]) => [
      name,
      { description, inputSchema: jsonSchema(inputSchema) },
    ]),
  );
}
