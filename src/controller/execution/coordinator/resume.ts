import type { SuspendCheckpoint } from "../../storage/runs/engine-progress.ts";
import type { ResumeInput } from "./services.ts";

/** What the engine that paused stored of its question. */
type Ask = { token: string; toolName: string; args?: unknown; toolCallId?: string };

/** With what the next engine goes on: the conversation so far, and the answer as the result of the tool that asked. */
export function resumeInput(checkpoint: SuspendCheckpoint & { answer: string }): ResumeInput {
  const { toolCallId, toolName } = checkpoint.ask as Ask;
  return {
    messages: buildSuspendResumeMessages(checkpoint),
    ...(toolCallId && { toolResult: { toolCallId, toolName, answer: resultOf(toolName, checkpoint.answer) } }),
  };
}

/** A tool that asks before it works has not worked yet, which the agent could take for done. */
function resultOf(toolName: string, answer: string): string {
  return toolName === "AskUser"
    ? answer
    : `${answer}\n\n[Nothing is done yet. Call ${toolName} again, which goes by this answer.]`;
}

export function buildSuspendResumeMessages({ ask, answer = "", priorMessages }: SuspendCheckpoint): unknown[] {
  const { token: toolCallId, toolName, args } = ask as Ask;
  const result = {
    type: "tool-result",
    toolCallId,
    toolName,
    output: { type: "text", value: resultOf(toolName, answer) },
  };
  return [
    ...(Array.isArray(priorMessages) ? priorMessages : []),
    { role: "assistant", content: [{ type: "tool-call", toolCallId, toolName, input: args }] },
    { role: "tool", content: [result] },
  ];
}
