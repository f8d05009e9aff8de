import { randomUUID } from "node:crypto";
import type { AssistantModelMessage, ModelMessage, ToolCallPart, ToolResultPart } from "ai";
import { acceptableToolName } from "../../acceptable-tool-name.ts";
import type { ContextMessage } from "../../run-payload.ts";
import { textOfOutcome } from "../call-tool.ts";
import type { Turn } from "../driver.ts";
import type { PromptImage } from "../prompt-image.ts";
import { today } from "../today.ts";
import type { ToolOutcome } from "../tool.ts";

/** The conversation with which a turn begins, or goes on after a question that paused it. */
export function beginConversation({ runId, history, prompt, resume }: Turn): ModelMessage[] {
  if (resume) return resumedConversation(resume);
  // Not in the instructions or before the history, which providers keep from day to day.
  const dated = { ...prompt, text: `${today()}\n\n${prompt.text}` };
  return [...history.flatMap(toModelMessages), promptMessage(runId, dated)];
}

/** What the person asked in this run, which stays when the rest of the conversation gives way. */
export function promptMessage(runId: string, prompt: Turn["prompt"]): ModelMessage {
  return ofRun(runId, userMessage(prompt));
}

/** The run that a message comes from: an earlier one of the thread, or this one for its prompt. */
export function runOf({ providerOptions }: ModelMessage): string | undefined {
  return providerOptions?.["tarnwick"]?.["runId"] as string | undefined;
}

/** Notes the run where no provider looks, and where it outlasts a pause. */
function ofRun(runId: string | undefined, message: ModelMessage): ModelMessage {
  if (!runId) return message;
  return { ...message, providerOptions: { ...message.providerOptions, tarnwick: { runId } } };
}

/** A message of the history, in the model client's own form where it has one. */
function toModelMessages({ role, text, messages, runId }: ContextMessage): ModelMessage[] {
  const own: ModelMessage[] = messages?.length ? (messages as ModelMessage[]) : [{ role, content: text }];
  return own.map((message) => ofRun(runId, message));
}

export function userMessage({ text, images }: { text: string; images: PromptImage[] }): ModelMessage {
  if (images.length === 0) return { role: "user", content: text };
  const files = images.map(({ mediaType, base64 }) => ({ type: "file" as const, mediaType, data: base64 }));
  return { role: "user", content: [{ type: "text", text }, ...files] };
}

export function toolResult({ toolCallId, toolName }: ToolCallPart, outcome: ToolOutcome): ToolResultPart {
  const output = { type: outcome.ok ? ("text" as const) : ("error-text" as const), value: textOfOutcome(outcome) };
  return { type: "tool-result", toolCallId, toolName, output };
}

/**
 * The tool calls of the latest answer that have no result yet, and the list that takes their results. It lies in the
 * message after the answer, which `answerMessages` adds.
 */
export function openCalls(messages: ModelMessage[]): { calls: ToolCallPart[]; results: ToolResultPart[] } {
  const at = messages.findLastIndex(({ role }) => role === "assistant");
  const following = messages[at + 1];
  if (following?.role !== "tool") return { calls: [], results: [] };
  const results = following.content as ToolResultPart[];
  const known = new Set(results.map(({ toolCallId }) => toolCallId));
  const { content } = messages[at] as AssistantModelMessage;
  const calls = typeof content === "string" ? [] : content.filter((part) => part.type === "tool-call");
  return { calls: calls.filter((call) => !call.providerExecuted && !known.has(call.toolCallId)), results };
}

/** Notes what a model wrote as the arguments of a call when that is no object, which no provider takes back as it is. */
export function noteUnreadable(
  answer: AssistantModelMessage,
  unreadable: ReadonlyMap<string, string>,
): AssistantModelMessage {
  if (typeof answer.content === "string" || unreadable.size === 0) return answer;
  const content = answer.content.map((part) => {
    const written = part.type === "tool-call" && unreadable.get(part.toolCallId);
    return typeof written === "string" ? { ...part, input: {}, providerOptions: { tarnwick: { written } } } : part;
  });
  return { ...answer, content };
}

/** What stands in the place of the call's arguments. */
export function unreadableArguments({ providerOptions }: ToolCallPart): string | undefined {
  return providerOptions?.["tarnwick"]?.["written"] as string | undefined;
}

export function callIdsOf({ content }: ModelMessage): string[] {
  if (typeof content === "string") return [];
  return content.flatMap((part) => (part.type === "tool-call" ? part.toolCallId : []));
}

/**
 * The answer as the next request can hold it. A tool call whose id is taken gets a new one, since some servers number
 * the calls of every answer anew; its ids are then taken as well. A tool that the model made up may need another name.
 */
export function repeatableAnswer(answer: AssistantModelMessage, taken: Turn["callIds"]): AssistantModelMessage {
  if (typeof answer.content === "string") return answer;
  const content = answer.content.map((part) => {
    if (part.type !== "tool-call" || part.providerExecuted) return part;
    const toolCallId = taken.has(part.toolCallId) ? randomUUID() : part.toolCallId;
    taken.add(toolCallId);
    return { ...part, toolCallId, toolName: acceptableToolName(part.toolName) };
  });
  return { ...answer, content };
}

/** A model's answer as the conversation keeps it, with the place for the results of its tool calls. */
export function answerMessages(answer: AssistantModelMessage): ModelMessage[] {
  const calls = typeof answer.content === "object" && answer.content.some(({ type }) => type === "tool-call");
  return calls ? [answer, { role: "tool", content: [] }] : [answer];
}

function resumedConversation({ messages, toolResult: answered }: NonNullable<Turn["resume"]>): ModelMessage[] {
  // The last two are for a model that never saw the question as its own call.
  const prior = messages.slice(0, -2) as ModelMessage[];
  const { calls, results } = openCalls(prior);
  const call = calls.find(({ toolCallId }) => toolCallId === answered?.toolCallId);
  if (!call || !answered) return messages as ModelMessage[];
  results.push(toolResult(call, { ok: true, content: [{ type: "text", text: answered.answer }] }));
  return prior;
}
