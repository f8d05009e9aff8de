/*
 * Turns the whole messages of Claude Code's output, and the tool results that come back, into
 * events. Most blocks are already in the shared state from streaming, so an item is first matched
 * to such a block, which it then confirms and ends. Tool results close the timing that began when
 * the call was opened. Retraction goes the other way: it removes blocks from the state and names
 * their ids in one event.
 */
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { unwrapMcpTextResult } from "../agent-tools.ts";
import { countUnhandled } from "../event-counts.ts";
import { type Fields, fieldsOf, recordsOf, textOf } from "../loose-json.ts";
import { addPart, finalizeBlock, growPart, openTool, type Place, partEvent } from "./blocks.ts";
import {
  type Block,
  belongsTo,
  type ClaudeCodeTranslateState,
  type ClaudeMessage,
  messageOf,
  noteModel,
  type PartBlock,
  status,
  type ToolBlock,
  type Translating,
  UNHANDLED_KEY_MAX,
} from "./translate-state.ts";
import { noteUsage } from "./usage.ts";

/** A message, or a block of it, as a whole. Most of it has streamed in before. */
export function translateAssistant(line: Fields, { state, now }: Translating): TarnEvent[] {
  // Comes first, so that blocks taken back can no longer be matched with the new content.
  const replaced = retract(line["supersedes"], "Claude replaced an earlier response", state);
  const whole = fieldsOf(line["message"]);
  const message = messageOf(state, textOf(whole["id"]), "assistant");
  belongsTo(message, line, state);
  noteModel(whole["model"], state);
  const usage = noteUsage(whole["usage"], message, line, state);
  // A line without a stop reason keeps the earlier one; the issue below, in contrast, is cleared
  // by a line without an error.
  state.lastStopReason = textOf(whole["stop_reason"]) ?? state.lastStopReason;
  const content = Array.isArray(whole["content"]) ? whole["content"].map(fieldsOf) : [];
  const blocks = content.flatMap((item, index) => confirmItem(item, { message, index, state, now }));
  const error = textOf(line["error"]);
  state.lastIssue = error ? { kind: error, line: textOf(line["uuid"]) } : undefined;
  const issue = error ? status("Claude response issue", error.replaceAll("_", " ")) : [];
  return [...replaced, ...usage, ...blocks, ...issue];
}

function confirmItem(item: Fields, place: Place): TarnEvent[] {
  const type = textOf(item["type"]) ?? "unknown";
  if (type === "text") return confirmPart("text", textOf(item["text"]) ?? "", place);
  if (type === "thinking") return confirmPart("reasoning", textOf(item["thinking"]) ?? "", place);
  if (type === "redacted_thinking") {
    // Redacted thinking brings no readable text, so it only ends reasoning that is already there.
    const part = findBlock(isPart("reasoning"), () => true, place);
    if (!part) return [];
    part.confirmed = true;
    return finalizeBlock(part, place.now);
  }
  const id = textOf(item["id"]);
  const name = textOf(item["name"]);
  if ((type === "tool_use" || type === "server_tool_use") && id && name) {
    const tool = findBlock(isTool, ({ toolId }) => toolId === id, place) ?? openTool(id, name, {}, place);
    // Streaming may have ended the call already. Setting final back to false makes finalizeBlock
    // give an event once more, and emptying json keeps the streamed pieces from replacing the
    // whole input.
    Object.assign(tool, { confirmed: true, final: false, args: fieldsOf(item["input"]), json: "" });
    return finalizeBlock(tool, place.now);
  }
  countUnhandled(place.state.unhandled, `assistant.block.${type}`, UNHANDLED_KEY_MAX);
  return [];
}

function confirmPart(kind: PartBlock["kind"], text: string, place: Place): TarnEvent[] {
  // Say reasoning streamed at 0 and text at 1, and a line holds that text alone, at index 0. The
  // kind at 0 does not fit, so the text at 1 is found. Equal text is tried first, so that of
  // several open parts the right one is taken.
  const part =
    findBlock(isPart(kind), (block) => block.text === text, place) ??
    findBlock(isPart(kind), ({ confirmed }) => !confirmed, place) ??
    addPart(kind, "", place);
  part.confirmed = true;
  if (part.final && part.text === text) return [];
  // growPart appends: without this, a streamed Hel and a whole Hello would give HelHello.
  part.text = "";
  growPart(part, text, place.state);
  part.final = true;
  // Built directly, since finalizeBlock stays silent for a part that streaming has already ended.
  return [partEvent(part, place.now)];
}

const isPart =
  (kind: PartBlock["kind"]) =>
  (block: Block): block is PartBlock =>
    block.kind === kind;
const isTool = (block: Block): block is ToolBlock => block.kind === "tool";

/** The fitting block at the item's place, else the first that nothing has confirmed: a line may hold one block only. */
function findBlock<Kind extends Block>(
  isKind: (block: Block) => block is Kind,
  fits: (block: Kind) => boolean,
  { message, index }: Place,
): Kind | undefined {
  const there = message.blocks.get(index);
  if (there && isKind(there) && fits(there)) return there;
  // At the item's own place a confirmed block fits too, so a repeated line finds it again.
  // Elsewhere confirmed blocks are passed over, or two equal items could land on one block.
  return [...message.blocks.values()].filter(isKind).find((block) => !block.confirmed && fits(block));
}

/** What came back from tools, on a line that Claude Code words as the user's. */
export function translateUser(line: Fields, { state, now }: Translating): TarnEvent[] {
  const results = recordsOf(fieldsOf(line["message"])["content"]).filter(({ type }) => type === "tool_result");
  return results.flatMap((result): TarnEvent[] => {
    const id = textOf(result["tool_use_id"]);
    if (!id) return [];
    const ended = { id, elapsedMs: endTool(id, state, now) };
    const { content } = result;
    if (result["is_error"] === true) {
      return [{ kind: "tool.result", data: { ...ended, ok: false, error: contentText(content) || "Tool failed" } }];
    }
    const given = line["tool_use_result"] ?? null;
    // Only null or a missing value falls back to the text of the content; false or 0 is a result
    // of its own.
    const output = given === null ? contentText(content) : unwrapMcpTextResult(given);
    return [{ kind: "tool.result", data: { ...ended, ok: true, result: output } }];
  });
}

/** How long the tool call took, which ends with this. */
export function endTool(id: string, { startedTools }: ClaudeCodeTranslateState, now: number): number {
  // An unknown id, or a second result for the same call, gives 0.
  const startedAt = startedTools.get(id) ?? now;
  startedTools.delete(id);
  return Math.max(0, now - startedAt);
}

/** Takes back what these lines brought. */
export function retract(lines: unknown, reason: string, state: ClaudeCodeTranslateState): TarnEvent[] {
  const uuids = Array.isArray(lines) ? lines.filter((line) => typeof line === "string") : [];
  // Whole messages go, including blocks that came on other lines of theirs.
  const messages = new Set(uuids.flatMap((uuid) => state.messagesByLine.get(uuid) ?? []));
  return retractBlocks([...messages], () => true, reason, state);
}

/** Takes back the blocks of these messages whose place fits. */
export function retractBlocks(
  messages: readonly ClaudeMessage[],
  fits: (index: number) => boolean,
  reason: string,
  state: ClaudeCodeTranslateState,
): TarnEvent[] {
  const toolIds: string[] = [];
  const partIds: string[] = [];
  for (const { blocks } of messages) {
    for (const [index, block] of blocks) {
      if (!fits(index)) continue;
      if (block.kind === "tool") toolIds.push(block.toolId);
      if ("partId" in block) partIds.push(block.partId);
      // The end of the turn would show again what is still open.
      blocks.delete(index);
    }
  }
  // Ignored blocks have no id to report, so when nothing else was removed there is no event.
  if (toolIds.length + partIds.length === 0) return [];
  // A call that is opened again under the same id is then timed afresh.
  for (const id of toolIds) state.startedTools.delete(id);
  state.lastNonEmptyText = "";
  return [{ kind: "transcript.retract", data: { partIds, toolIds, reason } }];
}

function contentText(content: unknown): string {
  if (!Array.isArray(content)) return textOf(content) ?? "";
  return content.map(partText).join("\n");
}

function partText(part: unknown): string {
  const { type, text, source } = fieldsOf(part);
  // A failed look at a page brings a picture for the model, which nobody can read as text.
  if (type === "image") return `[${textOf(fieldsOf(source)["media_type"]) ?? "image"}]`;
  // Tried in order: a text field, a part that is itself a string, and last its JSON.
  return textOf(text) ?? textOf(part) ?? JSON.stringify(part);
}
