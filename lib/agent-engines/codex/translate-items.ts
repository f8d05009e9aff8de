/*
 * Turns Codex's items into run events, from their start through their deltas to their completion.
 * The item's type picks a reader from one of two tables, one for texts and one for tool calls;
 * other types are counted as unhandled, save the few that are handled by name. Open texts and the
 * start times of tools are kept in the turn's state by item id: a start or a first delta enters
 * them, a completion takes them out. `closeParts` ends the texts that are still open, so it
 * belongs at the end of the turn.
 */
import type { MessagePart } from "#shared/events/messages.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { ToolCall } from "#shared/events/tools.ts";
import { taskModel, unwrapMcpTextResult, withExplorer } from "../agent-tools.ts";
import { countUnhandled } from "../event-counts.ts";
import { countOf, type Fields, fieldsOf, recordsOf, textOf } from "../loose-json.ts";
import { codexToolName } from "./tool-names.ts";
import type { CodexTranslateState } from "./translate-state.ts";

const CODEX_TOOL_ERROR_MAX = 4_000;
export const UNHANDLED_KEY_MAX = 120;

/** What the items say that are words of the model. */
const TEXTS: Record<string, (item: Fields) => string> = {
  agentMessage: ({ text }) => textOf(text) ?? "",
  plan: ({ text }) => textOf(text) ?? "",
  reasoning: ({ summary }) => (Array.isArray(summary) ? summary.filter((part) => textOf(part)).join("\n") : ""),
};

/** How the call of each kind of tool item reads. */
const TOOLS: Record<string, (item: Fields, state: CodexTranslateState) => Omit<ToolCall, "id" | "startedAt">> = {
  dynamicToolCall: offeredTool,
  mcpToolCall: offeredTool,
  commandExecution: ({ command }) => ({ name: "Bash", args: { command: textOf(command) ?? "" }, runtime: "sandbox" }),
  fileChange: ({ changes }) => ({
    name: "ApplyPatch",
    args: { changes: Array.isArray(changes) ? changes : [] },
    runtime: "sandbox",
  }),
  webSearch: ({ query }) => ({ name: "WebSearch", args: { query: textOf(query) ?? "" } }),
};

/**
 * `resolvedModel` is read when the call begins, so a reroute earlier in the turn is taken into
 * account. Only a "Task" call is marked as queued, and it names a model only if role models were
 * given and one was found.
 */
function offeredTool(item: Fields, { taskRoleModels, resolvedModel }: CodexTranslateState) {
  const naming = codexToolName(item);
  const args = fieldsOf(item["arguments"]);
  const call = { ...naming, args, runtime: "env" as const };
  if (naming.name !== "Task") return call;
  const model = taskRoleModels && taskModel(withExplorer(taskRoleModels, resolvedModel), args);
  return { ...call, executionState: "queued" as const, ...(model && { model }) };
}

/** An item that begins: a piece of the answer, or a tool's work. */
export function startItem(item: Fields, state: CodexTranslateState, now: number): TarnEvent[] {
  const type = textOf(item["type"]);
  const id = textOf(item["id"]);
  if (!type || !id || type === "userMessage") return [];
  if (type === "contextCompaction") return [{ kind: "status", data: { label: "Codex compacted context" } }];
  // The type comes from outside, so only the table's own keys may match: a plain lookup of
  // "constructor" would find a member that every object inherits and call it.
  if (Object.hasOwn(TEXTS, type)) {
    const text = TEXTS[type]!(item);
    const part = partOf(type, text, item);
    state.openParts.set(id, { type: part.type, text, startedAt: now });
    return [{ kind: "message.part", data: { ...part, partId: id } }];
  }
  if (Object.hasOwn(TOOLS, type)) {
    state.startedTools.set(id, now);
    return [{ kind: "tool.call", data: { id, ...TOOLS[type]!(item, state), startedAt: now } }];
  }
  countUnhandled(state.unhandled, `item.started.${type}`, UNHANDLED_KEY_MAX);
  return [];
}

export function completeItem(item: Fields, state: CodexTranslateState, now: number): TarnEvent[] {
  const type = textOf(item["type"]);
  const id = textOf(item["id"]);
  if (!type || !id || type === "userMessage" || type === "contextCompaction") return [];
  if (Object.hasOwn(TEXTS, type)) {
    const open = state.openParts.get(id);
    state.openParts.delete(id);
    // The completed item's own text wins. If it is empty, the text gathered from the deltas stays,
    // so that a part which was streamed does not end blank.
    const text = TEXTS[type]!(item) || (open?.text ?? "");
    const part = partOf(type, text, item);
    // An asynchronous message is a remark on the way.
    if (type === "agentMessage" && text.trim() !== "" && item["delivery"] !== "async") state.finalMessage = text;
    // Only reasoning carries a duration. Without a recorded start it is `now - now`, which is 0.
    const durationMs = part.type === "reasoning" ? { durationMs: now - (open?.startedAt ?? now) } : {};
    return [{ kind: "message.part", data: { ...part, final: true, partId: id, ...durationMs } }];
  }
  if (Object.hasOwn(TOOLS, type)) {
    const startedAt = state.startedTools.get(id) ?? now;
    state.startedTools.delete(id);
    // Codex's own duration goes first. If that counts as 0, the time since the recorded start is
    // used, and a call whose start was never recorded gets 0.
    const elapsedMs = countOf(item["durationMs"]) || Math.max(0, now - startedAt);
    return [{ kind: "tool.result", data: { id, ...outcomeOf(item), elapsedMs } }];
  }
  countUnhandled(state.unhandled, `item.completed.${type}`, UNHANDLED_KEY_MAX);
  return [];
}

/** Words of a part as they come. */
export function continuePart(
  type: MessagePart["type"],
  { itemId, delta }: Fields,
  state: CodexTranslateState,
  now: number,
): TarnEvent[] {
  const partId = textOf(itemId);
  const words = textOf(delta);
  if (!partId || !words) return [];
  const event: TarnEvent = { kind: "message.part.delta", data: { partId, delta: words } };
  const open = state.openParts.get(partId);
  if (open) {
    open.text += words;
    return [event];
  }
  // Words can come for an item with no open part. An empty part is announced first, so that the
  // delta has something to add to; the words themselves go out only in the delta and are not shown
  // twice.
  state.openParts.set(partId, { type, text: words, startedAt: now });
  return [{ kind: "message.part", data: { type, text: "", partId } }, event];
}

/** Closes what the turn left open, in the order in which it was begun. */
export function closeParts(state: CodexTranslateState, now: number): TarnEvent[] {
  // Copied before the map is cleared, since clearing empties the very map that would be read. A
  // Map keeps the order of insertion, and a second call finds nothing to close.
  const parts = [...state.openParts];
  state.openParts.clear();
  return parts.map(([partId, { type, text, startedAt }]) => {
    if (type === "text") return { kind: "message.part", data: { type, text, final: true, partId } };
    return {
      kind: "message.part",
      data: { type, text, final: true, partId, durationMs: Math.max(0, now - startedAt) },
    };
  });
}

function partOf(itemType: string, text: string, { phase }: Fields): MessagePart {
  if (itemType === "reasoning") return { type: "reasoning", text };
  return { type: "text", text, ...((phase === "commentary" || phase === "final_answer") && { phase }) };
}

function outcomeOf(item: Fields): { ok: true; result?: unknown } | { ok: false; error: string } {
  const { success, error, status } = item;
  const result = resultOf(item);
  // All three must agree: a missing status counts as a failure, even with no error given.
  if (success !== false && !error && (status === "completed" || status === "success")) {
    return { ok: true, ...(result !== undefined && { result }) };
  }
  const reason = textOf(fieldsOf(error)["message"]) ?? textOf(error) ?? "";
  return { ok: false, error: failureText(reason || (status === "declined" ? "Tool call declined" : ""), result) };
}

/**
 * The first field that is filled decides. An empty `aggregatedOutput` is still a result, while an
 * item with none of these fields gives undefined, and the event then has no `result` key.
 */
function resultOf({ result, aggregatedOutput, contentItems, changes }: Fields): unknown {
  // An MCP tool's texts, without the envelope that its protocol puts around them.
  if (result !== undefined && result !== null) return unwrapMcpTextResult(fieldsOf(result)["content"] ?? result);
  if (typeof aggregatedOutput === "string") return aggregatedOutput;
  if (Array.isArray(contentItems))
    return recordsOf(contentItems)
      .map(({ text }) => textOf(text) ?? "")
      .join("\n");
  return Array.isArray(changes) ? changes : undefined;
}

/** The error and what the tool had put out, of which the end tells most. */
function failureText(error: string, result: unknown): string {
  // `JSON.stringify` returns undefined for an undefined result, hence the last fallback before
  // `trim`.
  const output = (textOf(result) ?? JSON.stringify(result) ?? "").trim();
  // Of 5,008 characters the last 4,000 stay; the line with the marker comes on top of that limit.
  const detail = output.length > CODEX_TOOL_ERROR_MAX ? `…(truncated)\n${output.slice(-CODEX_TOOL_ERROR_MAX)}` : output;
  return [error, detail].filter((text) => text !== "").join("\n") || "Codex tool call failed";
}
