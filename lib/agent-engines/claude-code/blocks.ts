import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { taskModel, withExplorer } from "../agent-tools.ts";
import { type Fields, filledTextOf, parseFields } from "../loose-json.ts";
import { parsePartialArguments } from "./partial-arguments.ts";
import { claudeToolName } from "./tool-names.ts";
import type { Block, ClaudeCodeTranslateState, ClaudeMessage, PartBlock, ToolBlock } from "./translate-state.ts";

const PARTIAL_TOOL_ARGS_THROTTLE_MS = 100;
const PARTIAL_TOOL_ARGS_GROWTH = 1_024;
/** Blocks without a place of their own come after all that have one. */
const FALLBACK_INDEX = 1_000_000;

/** Where a block is, and the state that it changes. */
export type Place = { message: ClaudeMessage; index: number; state: ClaudeCodeTranslateState; now: number };

/** An unused place at the end of the message. */
export function lastPlace(message: ClaudeMessage, state: ClaudeCodeTranslateState): number {
  let index = FALLBACK_INDEX + state.blockSeq;
  while (message.blocks.has(index)) index += 1;
  return index;
}

export function partAt(kind: PartBlock["kind"], { message, index }: Place): PartBlock | undefined {
  const there = message.blocks.get(index);
  return there?.kind === kind ? there : undefined;
}

/** A new part at this place, or at the end when something else is there. */
export function addPart(kind: PartBlock["kind"], text: string, { message, index, state, now }: Place): PartBlock {
  const place = message.blocks.has(index) ? lastPlace(message, state) : index;
  const partId = `${state.partIdPrefix}-${kind}-${++state.blockSeq}`;
  const part: PartBlock = { kind, partId, text: "", startedAt: now, final: false, confirmed: false };
  message.blocks.set(place, part);
  if (kind === "text") state.sawText = true;
  growPart(part, text, state);
  return part;
}

export function growPart(part: PartBlock, text: string, state: ClaudeCodeTranslateState): void {
  part.text += text;
  if (part.kind === "text" && filledTextOf(part.text)) state.lastNonEmptyText = part.text;
}

/** The event that shows a part as it stands. */
export function partEvent({ kind, partId, text, final, startedAt }: PartBlock, now: number): TarnEvent {
  if (kind === "text") return { kind: "message.part", data: { type: kind, text, partId, ...(final && { final }) } };
  const ended = final ? { final, durationMs: Math.max(0, now - startedAt) } : {};
  return { kind: "message.part", data: { type: kind, text, partId, ...ended } };
}

/** The block of this tool call, opened when it isn't there. */
export function openTool(toolId: string, toolName: string, args: Fields, place: Place): ToolBlock {
  const { message, state, now } = place;
  const there = message.blocks.get(place.index);
  if (there?.kind === "tool" && there.toolId === toolId) return there;
  const startedAt = state.startedTools.get(toolId) ?? now;
  state.startedTools.set(toolId, startedAt);
  const tool: ToolBlock = {
    kind: "tool",
    toolId,
    toolName,
    taskModels: withExplorer(state.taskRoleModels, state.resolvedModel),
    args,
    json: "",
    partial: { at: now, length: 0 },
    startedAt,
    final: false,
    confirmed: false,
  };
  message.blocks.set(there ? lastPlace(message, state) : place.index, tool);
  return tool;
}

/** The event that shows a tool call with the arguments that are known. */
export function toolEvent({ toolId, toolName, taskModels, args, startedAt, final }: ToolBlock): TarnEvent {
  const naming = claudeToolName(toolName);
  const call = { id: toolId, ...naming, args, startedAt, runtime: "env" as const };
  if (naming.name !== "Task") return { kind: "tool.call", data: call };
  const model = taskModel(taskModels, args);
  const executionState = final ? ("queued" as const) : ("preparing" as const);
  return { kind: "tool.call", data: { ...call, executionState, ...(model && { model }) } };
}

/** Takes in more of a call's arguments. They are shown now and then only, since each time reads them all again. */
export function growArguments(tool: ToolBlock, json: string, now: number): TarnEvent[] {
  tool.json += json;
  const { at, length } = tool.partial;
  const hasGrown = length === 0 || tool.json.length >= Math.max(2 * length, length + PARTIAL_TOOL_ARGS_GROWTH);
  if (now - at < PARTIAL_TOOL_ARGS_THROTTLE_MS || !hasGrown) return [];
  tool.partial = { at: now, length: tool.json.length };
  const args = parsePartialArguments(tool.json);
  return args ? [toolEvent({ ...tool, args })] : [];
}

/** Ends a block. Only the first time gives an event. */
export function finalizeBlock(block: Block, now: number): TarnEvent[] {
  if (block.final) return [];
  block.final = true;
  if (block.kind === "ignored") return [];
  if (block.kind !== "tool") return [partEvent(block, now)];
  block.args = parseFields(block.json) ?? block.args;
  block.json = "";
  return [toolEvent(block)];
}

export const finalizeMessage = (message: ClaudeMessage, now: number): TarnEvent[] =>
  [...message.blocks.values()].flatMap((block) => finalizeBlock(block, now));
