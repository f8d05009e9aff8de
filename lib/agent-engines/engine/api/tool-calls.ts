/*
 * Carries out the calls that a model left open in the conversation and hands their outcomes back
 * for it to read. openCalls finds them, groupCalls splits them into batches, and runCall takes a
 * call through its events to an outcome. Batches run in turn, and outcomes are stored in the order
 * of the calls, whichever ends first. A call that cannot run gets a failed outcome, so that the
 * model reads why.
 */
import type { ModelMessage, ToolCallPart } from "ai";
import { textEnd } from "#shared/cut-text.ts";
import { type ToolName, toolNameSchema } from "#shared/events/tools.ts";
import { fieldsOf } from "../../loose-json.ts";
import { failedCall, textOfOutcome } from "../call-tool.ts";
import type { Turn } from "../driver.ts";
import type { ToolOutcome } from "../tool.ts";
import { openCalls, toolResult, unreadableArguments, userMessage } from "./conversation.ts";
import type { ModelTool } from "./model-tool.ts";

/** By which a model knows where its arguments broke off. */
const LAST_WORDS = 100;

type ToolCalls = Pick<Turn, "emit" | "results"> & {
  tools: ReadonlyMap<string, ModelTool>;
  seesImages: boolean;
  signal: AbortSignal;
};

/**
 * Runs the tool calls that the model waits for: those that only read side by side, the others one after another.
 * Tells whether there was any.
 */
export async function runOpenCalls(messages: ModelMessage[], run: ToolCalls): Promise<boolean> {
  const { calls, results } = openCalls(messages);
  for (const group of groupCalls(calls, run.tools)) {
    const outcomes = await Promise.all(group.map((call) => runCall(call, run)));
    for (const [index, outcome] of outcomes.entries()) {
      results.push(toolResult(group[index]!, outcome));
      // Most providers take only text as a tool's result.
      const images = outcome.content.filter((part) => part.type === "image");
      if (images.length > 0 && run.seesImages)
        messages.push(userMessage({ text: `[What ${group[index]!.toolName} shows]`, images }));
    }
  }
  return calls.length > 0;
}

/**
 * Keeps the order of the calls. Neighbours that only read share a group, while a changing call
 * gets one of its own and closes the group before it: read, read, write, read becomes [read,
 * read], [write], [read].
 */
function groupCalls(calls: ToolCallPart[], tools: ToolCalls["tools"]): ToolCallPart[][] {
  const groups: ToolCallPart[][] = [];
  let isOpen = false;
  for (const call of calls) {
    // A name without a tool counts as reading, since its call only ends in a failure.
    const changes = tools.get(call.toolName)?.changes ?? false;
    if (isOpen && !changes) groups.at(-1)!.push(call);
    else groups.push([call]);
    isOpen = !changes;
  }
  return groups;
}

/**
 * Emits tool.call before any of the checks and tool.result after them, so that a refused call also
 * shows in the run's events as a pair under one id.
 */
async function runCall(call: ToolCallPart, run: ToolCalls): Promise<ToolOutcome> {
  const { toolCallId: id, toolName, input } = call;
  const { emit, signal } = run;
  const startedAt = Date.now();
  const written = unreadableArguments(call);
  emit({ kind: "tool.call", data: { id, ...eventName(toolName), args: fieldsOf(input), startedAt } });
  const tool = run.tools.get(toolName);
  let outcome: ToolOutcome;
  // The first reason that holds decides. Once the run is stopped no further tool starts, and the
  // calls of later groups fail with the reason for the stop.
  if (signal.aborted) outcome = failedCall(messageOf(signal.reason));
  else if (!tool) outcome = failedCall(`There is no tool ${toolName}.`);
  else if (written !== undefined) outcome = failedCall(noObject(written));
  else outcome = await run.results.fit(await tool.call(input, { id, signal, emit }));
  emit({ kind: "tool.result", data: { id, elapsedMs: Math.max(0, Date.now() - startedAt), ...eventResult(outcome) } });
  return outcome;
}

const noObject = (written: string) =>
  `The arguments must be one whole JSON object. They end with: ${textEnd(written, LAST_WORDS)}\nWrite them again, and a long text in several calls.`;

/** How run events name a tool. */
function eventName(name: string): { name: ToolName; originalName?: string } {
  const known = toolNameSchema.safeParse(name).data;
  return known ? { name: known } : { name: "Fallback", originalName: name };
}

function eventResult(outcome: ToolOutcome): { ok: boolean; result?: unknown; error?: string } {
  const text = textOfOutcome(outcome);
  const result = outcome.result ?? text;
  return outcome.ok
    ? { ok: true, result }
    : { ok: false, error: text, ...(outcome.result !== undefined && { result }) };
}

const messageOf = (reason: unknown) => (reason instanceof Error ? reason.message : String(reason));
