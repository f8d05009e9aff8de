import type { SuspendCheckpoint } from "../../storage/runs/engine-progress.ts";
import type { ResumeInput } from "./services.ts";

/** What the engine that paused stored of its question. */
type Ask = { token: string; toolName: string; args?: unknown; toolCallId?: string };

/** With what the next engine goes on: the conversation so far, and the answer as the result of the tool that asked. */
export function resumeInput(checkpoint: SuspendCheckpoint & { answer: string }): ResumeInput {
  const { toolCallId, toolName } = checkpoint.ask as Ask;
  return {
    messages: buildSuspendResumeMessages(checkpoint),
    ...(toolCallId && { toolResult: { toolCallId, toolName, answer: checkpoint.answer } }),
  };
}

export function buildSuspendResumeMessages({ ask, answer = "", priorMessages }: SuspendCheckpoint): unknown[] {
  const { token: toolCallId, toolName, args } = ask as Ask;
  const result = { type: "tool-result", toolCallId, toolName, output: { type: "text", value: answer } };
  return [
    ...(Array.isArray(priorMessages) ? priorMessages : []),
    { role: "assistant", content: [{ type: "tool-call", toolCallId, toolName, input: args }] },
    { role: "tool", content: [result] },
  ];
}
