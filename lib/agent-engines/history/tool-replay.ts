import { createHash } from "node:crypto";
import { cutText } from "#shared/cut-text.ts";
import { isAskUserCall } from "#shared/events/tool-calls.ts";
import type { ToolCall, ToolResult } from "#shared/events/tools.ts";
import type { ToolInvocation, TranscriptState } from "#shared/events/transcript-state.ts";
import { textOf } from "../loose-json.ts";
import { filesOfCall } from "./files-of-call.ts";

const MAX_TOOL_RESULT_CHARS = 600;
const KEY_ARGUMENT_CHARS = 120;
const MAX_REPLAY_READ_CHARS = 32_000;
const READ_REPLAY_HIGH_WATER_CHARS = 128_000;
const READ_REPLAY_LOW_WATER_CHARS = 80_000;
/** The longest entry key that is kept as it is. */
const LONG_KEY = 160;

/** Their results are instructions, so a part of one would mislead. */
const FULL_RESULT_TOOLS = ["wireframe_vocabulary", "load_guidance"];
/** Their results are instructions, too, and so long that an agent is better told to load them again. */
const LOADED_AGAIN = ["skill", "skill_read", "video_kit"];
/** What they did is in the workspace, where it may have changed since. */
const EFFECT_IN_WORKSPACE = ["Edit", "MultiEdit", "Write", "ApplyPatch"];
/** An argument that says best what a call was about; the first that is there. */
const KEY_ARGUMENTS = ["path", "command", "cmd", "pattern", "query", "url", "subagent_type"];

const WORKSPACE_EFFECT_RESULT = "[completed — inspect current workspace state only if needed]";
const LOADED_EARLIER =
  "[Instructions loaded in an earlier turn. They still apply: load them again before related work.]";
const OMITTED_READ_RESULT =
  "[Earlier file contents omitted from the active read budget. Recover the original result from thread history, or " +
  "read the current file if needed.]";

export type ReplayOptions = {
  /** The run of the transcript. Without it nothing points to the thread's history. */
  runId?: string;
  /** The file reads that keep their contents; without it all do. */
  retainedReads?: ReadonlySet<ToolInvocation>;
};

/** The name by which later runs know a call. */
export function historyToolName({ name, originalName, args }: ToolCall): string {
  return name === "Task" && args["subagent_type"] === "guide" ? "Guide" : originalName || name;
}

/** The first `max` characters of a text, and how many are missing. */
export function truncate(text: string, max = MAX_TOOL_RESULT_CHARS): string {
  const trimmed = text.trim();
  if (trimmed.length <= max) return trimmed;
  const kept = cutText(trimmed, max);
  return `${kept}… (+${trimmed.length - kept.length} chars)`;
}

/** What a later run reads as the result of a call. */
export function toolResultValue(tool: ToolInvocation, options: ReplayOptions): string {
  const { call, result } = tool;
  if (!result) return "[no result captured]";
  if (!result.ok) return withHistoryReference(renderResult(result, false), result.error ?? "", call, options);
  if (EFFECT_IN_WORKSPACE.includes(call.name)) return WORKSPACE_EFFECT_RESULT;
  if (call.name === "Read") return readResult(tool, options);
  if (isOneOf(LOADED_AGAIN, call)) return LOADED_EARLIER;
  const full = renderResult(result, true);
  if (!full) return "[no output]";
  const shown = renderResult(result, isOneOf(FULL_RESULT_TOOLS, call));
  return shown === full ? shown : withHistoryReference(shown, full, call, options);
}

function readResult(tool: ToolInvocation, { retainedReads }: ReplayOptions): string {
  if (retainedReads && !retainedReads.has(tool)) return OMITTED_READ_RESULT;
  return replayReadText(tool) ?? "[Read result unavailable as text; inspect the file if needed.]";
}

/** The arguments of a call as a later run sees them: what was written is in the workspace, not in the history. */
export function toolCallInput(call: ToolCall): Record<string, unknown> {
  const { args } = call;
  switch (historyToolName(call)) {
    case "Guide":
      return {
        purpose: args["purpose"] ?? "plan",
        size: args["size"] ?? "medium",
        brief: args["brief"] ?? args["plan"] ?? args["prompt"] ?? "",
        acceptanceCriteria: args["acceptanceCriteria"] ?? [],
        resolutions: args["resolutions"] ?? [],
      };
    case "GuidePlan":
      return { plan: args["plan"] ?? args["prompt"] ?? "" };
  }
  if (call.name === "Read") {
    const { offset, limit } = args;
    return { path: readPath(call), ...(offset !== undefined && { offset }), ...(limit !== undefined && { limit }) };
  }
  if (EFFECT_IN_WORKSPACE.includes(call.name)) {
    const files = filesOfCall(call);
    return typeof args["path"] === "string" ? { path: args["path"] } : files.length > 0 ? { files } : {};
  }
  return args;
}

/** One line that tells of a call and its result. */
export function renderTool(tool: ToolInvocation, options: ReplayOptions): string {
  const { call, result } = tool;
  if (result?.ok && isAskUserCall(call))
    return `(asked: ${textOf(call.args["prompt"]) ?? ""} → answered: ${toolResultValue(tool, options)})`;
  const argument = keyArgument(call);
  const line = `↳ ${historyToolName(call)}${argument && ` ${argument}`}`;
  if (result?.ok && EFFECT_IN_WORKSPACE.includes(call.name)) return line;
  return `${line} → ${toolResultValue(tool, options)}`;
}

/** A file's contents as they are replayed; null for everything but a successful read of a text. */
function replayReadText({ call, result }: ToolInvocation): string | null {
  if (call.name !== "Read" || !result?.ok || typeof result.result !== "string") return null;
  const text = result.result;
  if (text.length <= MAX_REPLAY_READ_CHARS) return text;
  const lineEnd = text.lastIndexOf("\n", MAX_REPLAY_READ_CHARS);
  const kept = lineEnd > 0 ? text.slice(0, lineEnd) : cutText(text, MAX_REPLAY_READ_CHARS);
  const omitted = text.length - kept.length;
  return `${kept}\n[File read shortened for replay; ${omitted} characters omitted. Read the omitted range only if needed.]`;
}

/** Chooses which file reads keep their contents in a history of these transcripts, oldest first: the latest ones do. */
export function retainedHistoryReads(states: readonly TranscriptState[]): ReadonlySet<ToolInvocation> {
  const reads: { tool: ToolInvocation; length: number }[] = [];
  let oldest = 0;
  let total = 0;
  for (const { timeline, tools } of states)
    for (const { kind, id } of timeline) {
      const tool = kind === "tool" ? tools.get(id) : undefined;
      const text = tool && replayReadText(tool);
      if (text == null) continue;
      reads.push({ tool: tool!, length: text.length });
      total += text.length;
      if (total <= READ_REPLAY_HIGH_WATER_CHARS) continue;
      while (total > READ_REPLAY_LOW_WATER_CHARS && oldest < reads.length - 1) total -= reads[oldest++]!.length;
    }
  return new Set(reads.slice(oldest).map(({ tool }) => tool));
}

/** The key under which a piece of a run is found in its thread's history. */
export function historyEntryKey(key: string, chunk = 0): string {
  const short = key.length > LONG_KEY ? createHash("sha256").update(key).digest("hex") : key;
  return `${short}:${chunk}`;
}

function withHistoryReference(preview: string, full: string, { id }: ToolCall, { runId }: ReplayOptions): string {
  if (!runId || full.trim().length <= MAX_TOOL_RESULT_CHARS) return preview;
  const reference = JSON.stringify({ runId, entryKey: historyEntryKey(`tool:${id}`) });
  // How to go about that stands once in the instructions.
  return `${preview}\n[Truncated historical result. Recover the saved result with history_read(${reference}).]`;
}

function renderResult({ ok, result, error }: ToolResult, whole: boolean): string {
  if (!ok) return error ? `[error] ${truncate(error)}` : "[error]";
  const text = typeof result === "string" ? result : result === undefined ? "" : asJson(result);
  if (!text.trim()) return "";
  return whole ? text : truncate(text);
}

function asJson(value: unknown): string {
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

/** Whether it is one of these tools, from whatever server. */
function isOneOf(tools: readonly string[], call: ToolCall): boolean {
  return tools.includes(historyToolName(call).split("__").at(-1)!);
}

function keyArgument(call: ToolCall): string {
  const { args } = call;
  if (call.name === "Read") {
    const { offset, limit } = args;
    return [readPath(call), offset !== undefined && `offset=${offset}`, limit !== undefined && `limit=${limit}`]
      .filter(Boolean)
      .join(" ");
  }
  if (EFFECT_IN_WORKSPACE.includes(call.name)) return truncate(filesOfCall(call).join(", "));
  const value = KEY_ARGUMENTS.map((name) => args[name]).find((text) => typeof text === "string" && text.trim());
  if (typeof value !== "string") return "";
  return value.length > KEY_ARGUMENT_CHARS ? `${cutText(value, KEY_ARGUMENT_CHARS)}…` : value;
}

function readPath({ args }: ToolCall): unknown {
  return args["path"] ?? args["file_path"];
}
