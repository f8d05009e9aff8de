import { given } from "./given.ts";
import type { ToolCall } from "./tools.ts";
import type { TranscriptState } from "./transcript-state.ts";

/** The call that a repeated `tool.call` leaves: the new one wins, but what only the earlier one knew stays. */
export function mergeToolCallUpdate(call: ToolCall, previous: ToolCall): ToolCall {
  return {
    ...previous,
    ...given(call),
    startedAt: previous.startedAt,
    args: previous.args["subagent_type"] === "guide" ? { ...previous.args, ...call.args } : call.args,
    ...(previous.executionState === "running" && { executionState: "running" }),
  };
}

/** Whether the call asks the person a question. */
export function isAskUserCall(call: Pick<ToolCall, "name" | "originalName">): boolean {
  return (call.originalName ?? call.name).toLowerCase() === "askuser";
}

/** The open call that asks the person this question, or else the newest that has no answer yet. */
export function findUnresolvedAskUserToolId(state: Pick<TranscriptState, "tools">, prompt?: string): string | null {
  let unresolved: string | null = null;
  for (const [id, { call, result }] of state.tools) {
    if (result !== null || !isAskUserCall(call)) continue;
    if (prompt !== undefined && call.args["prompt"] === prompt) return id;
    unresolved = id;
  }
  return unresolved;
}

/** Whether a result only says that a background task was started. Its real result comes later. */
export function isBackgroundTaskAcceptance(value: unknown): boolean {
  return (
    typeof value === "string" &&
    /^Background Task bg-\d+ started \(mode=(?:explore|implement)\):/.test(value) &&
    value.includes("It is running now.")
  );
}
