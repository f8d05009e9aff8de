import { randomUUID } from "node:crypto";
import type { ModelMessage } from "ai";
import { z } from "zod";
import { contextHandoffSchema, renderContextHandoff } from "../../history/context-handoff.ts";
import { chunkHistoryEntry, type HistoryEntry, historyText } from "../../history/history-entries.ts";
import type { ControllerChannel } from "../controller-channel.ts";
import { textResult, toolBody } from "../tools/toolkit.ts";
import { callIdsOf, runOf } from "./conversation.ts";
import { type ModelTool, modelTool } from "./model-tool.ts";

export type FreshContextOptions = {
  runId: string;
  channel: Pick<ControllerChannel, "postToThread">;
  /** The conversation, which begins anew in place. */
  messages: ModelMessage[];
  /** The tokens that the next request may take, where that is known. */
  inputBudget: number | null;
  /** About how many tokens a request with these messages takes, or with the conversation as it stands. */
  size(messages?: ModelMessage[]): number;
  /** Called when the conversation has begun anew. */
  onFresh(): void;
};

/** Lets a model see how full its context window is, and begin a fresh one with working notes of its own. */
export function contextTools(options: FreshContextOptions): ModelTool[] {
  const { inputBudget, size } = options;
  const remaining = toolBody({
    description: "Tells how much more this conversation can hold before its older part is summarized.",
    input: z.object({}),
    run: async () => textResult(`About ${Math.max(0, inputBudget! - size())} of ${inputBudget} tokens remain.`),
  });
  const begin = toolBody({
    description:
      "Begins a fresh context window: the conversation so far gives way to the notes that you write here, and the run " +
      "goes on. Use it between the stages of long work, when what you read for one stage only distracts from the next. " +
      "What the person asked in this run stays. Everything else is stored and can be found with history_search.\n" +
      "- goal: what the work is for\n- constraints: limits that the person set, in their words\n" +
      "- decisions: what is settled, and why\n- unfinished: what remains to be done, the next step first\n" +
      "- sources: files, addresses and results to look at again",
    input: contextHandoffSchema,
    run: async (handoff, { id: toolCallId, signal }) => {
      const { channel, messages, runId, onFresh } = options;
      const id = randomUUID();
      // The calls that it is made with stay, since their results are yet to be read.
      const start = messages.findLastIndex(({ role }) => role === "assistant");
      const older = messages.slice(0, start);
      const fresh: ModelMessage[] = [
        { role: "user", content: renderContextHandoff(id, handoff) },
        ...older.filter((message) => runOf(message) === runId),
      ];
      const window = {
        id,
        toolCallId,
        batchToolCallIds: callIdsOf(messages[start]!),
        handoff,
        fromTokens: size(),
        toTokens: size([...fresh, ...messages.slice(start)]),
        archive: archiveOf(older),
      };
      await channel.postToThread("/api/thread-mcp/context-window", window, z.object({ id: z.uuid() }), { signal });
      messages.splice(0, start, ...fresh);
      onFresh();
      return textResult("A fresh context window has begun. Your notes stand at its beginning.");
    },
  });
  const tools = [modelTool({ ...begin, name: "NewContext", wireName: "new_context", changes: true })];
  if (inputBudget !== null)
    tools.push(
      modelTool({ ...remaining, name: "GetContextRemaining", wireName: "get_context_remaining", changes: false }),
    );
  return tools;
}

/** What is left behind, to be searched and read. What has a run of its own is stored with that run. */
function archiveOf(messages: ModelMessage[]): HistoryEntry[] {
  return messages.flatMap((message, index) => {
    if (runOf(message) || message.role === "system") return [];
    return chunkHistoryEntry(String(index), message.role, textOf(message));
  });
}

function textOf({ content }: ModelMessage): string {
  if (typeof content === "string") return content;
  return content
    .flatMap((part) => {
      if (part.type === "text") return part.text;
      if (part.type === "tool-call") return `${part.toolName}\nArguments: ${historyText(part.input)}`;
      if (part.type === "tool-result") return `${part.toolName}\nResult: ${historyText(part.output)}`;
      return [];
    })
    .join("\n");
}
