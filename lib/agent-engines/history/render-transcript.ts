import type { InjectedPrompt } from "#shared/events/messages.ts";
import type { ToolInvocation, TranscriptState } from "#shared/events/transcript-state.ts";
import { acceptableToolName } from "../acceptable-tool-name.ts";
import {
  attachmentToImagePart,
  embeddedImageMarker,
  type ImagePart,
  type ModelAttachment,
  renderAttachmentAsText,
  workspaceAttachmentRelativePath,
} from "./attachment-text.ts";
import { historyToolName, type ReplayOptions, renderTool, toolCallInput, toolResultValue } from "./tool-replay.ts";

type TextPart = { type: "text"; text: string };
type ToolCallPart = { type: "tool-call"; toolCallId: string; toolName: string; input: Record<string, unknown> };
type ToolResultPart = {
  type: "tool-result";
  toolCallId: string;
  toolName: string;
  output: { type: "text"; value: string };
};

/** A message in the form of the model client. */
export type NativeMessage =
  | { role: "assistant"; content: (TextPart | ToolCallPart)[] }
  | { role: "tool"; content: ToolResultPart[] }
  | { role: "user"; content: (TextPart | ImagePart)[] };

export type RenderOptions = ReplayOptions & {
  /** By the run of the prompt that the working run took in. */
  injectedAttachments?: ReadonlyMap<string, readonly ModelAttachment[]>;
  /** The files that are shown as images; the others are told of. */
  embeddedImages?: ReadonlySet<ModelAttachment>;
};

const MAX_TOOL_CALL_ID = 64;
const RUN_PREFIX = 8;
/** How a provider finds its own tools: no other provider knows these calls. */
const PROVIDER_TOOL_SEARCH_NAMES = ["tool_search", "tool_search_tool_regex"];

/** A run's answers, its calls and what they gave, as a later run's model reads them. */
export function renderTranscriptAsModelMessages(
  state: TranscriptState,
  runId: string,
  options: RenderOptions,
): NativeMessage[] {
  const messages: NativeMessage[] = [];
  let said: (TextPart | ToolCallPart)[] = [];
  let results: ToolResultPart[] = [];
  const flush = () => {
    if (said.length > 0) messages.push({ role: "assistant", content: said });
    if (results.length > 0) messages.push({ role: "tool", content: results });
    said = [];
    results = [];
  };

  for (const item of timelineOf(state)) {
    if ("text" in item) {
      if (results.length > 0) flush();
      said.push({ type: "text", text: item.text });
    } else if ("tool" in item) {
      const name = historyToolName(item.tool.call);
      if (PROVIDER_TOOL_SEARCH_NAMES.includes(name)) continue;
      // Models also call tools that they made up.
      const toolName = acceptableToolName(name);
      const toolCallId = boundedToolCallId(runId, item.tool.call.id);
      said.push({ type: "tool-call", toolCallId, toolName, input: toolCallInput(item.tool.call) });
      const value = toolResultValue(item.tool, options);
      results.push({ type: "tool-result", toolCallId, toolName, output: { type: "text", value } });
    } else {
      flush();
      const attachments = options.injectedAttachments?.get(item.prompt.runId) ?? [];
      const images = attachments.filter((attachment) => options.embeddedImages?.has(attachment));
      const text = item.prompt.text.trim() + steeringAttachmentText(item.prompt.runId, options);
      messages.push({ role: "user", content: [{ type: "text", text }, ...images.map(attachmentToImagePart)] });
    }
  }
  flush();
  return messages;
}

/** The same as one text, a line for each call. */
export function renderTranscriptAsAssistantText(state: TranscriptState, options: RenderOptions): string {
  const lines = timelineOf(state).map((item) => {
    if ("text" in item) return item.text;
    if ("tool" in item) return renderTool(item.tool, options);
    return `(user added mid-turn: ${item.prompt.text.trim()}${steeringAttachmentText(item.prompt.runId, options)})`;
  });
  return lines.join("\n");
}

type SpokenItem = { text: string } | { tool: ToolInvocation } | { prompt: InjectedPrompt };

/** What of the timeline a model reads. */
function timelineOf(state: TranscriptState): SpokenItem[] {
  const parts = new Map(state.parts.map((part) => [part.id, part]));
  return state.timeline.flatMap(({ kind, id }): SpokenItem[] => {
    if (kind === "tool") {
      const tool = state.tools.get(id);
      return tool ? [{ tool }] : [];
    }
    if (kind === "injected-prompt") {
      const prompt: InjectedPrompt | undefined = state.injectedPrompts[Number(id)];
      return prompt?.text.trim() ? [{ prompt }] : [];
    }
    const part = kind === "part" ? parts.get(id) : undefined;
    if (part?.type === "question-answered") return [{ text: `(asked: ${part.prompt} → answered: ${part.answer})` }];
    const text = part?.type === "text" ? part.text.trim() : "";
    return text ? [{ text }] : [];
  });
}

function steeringAttachmentText(runId: string, { injectedAttachments, embeddedImages }: RenderOptions): string {
  const attachments = injectedAttachments?.get(runId) ?? [];
  const texts = attachments.map((attachment, index) =>
    embeddedImages?.has(attachment)
      ? embeddedImageMarker(attachment)
      : renderAttachmentAsText(attachment, {
          workspaceRelativePath: workspaceAttachmentRelativePath(runId, index, attachment.filename),
        }),
  );
  return texts.join("");
}

/**
 * The call's id within a history of many runs. It may come from another maker's model, and some of them take only
 * plain letters.
 */
function boundedToolCallId(runId: string, callId: string): string {
  const prefix = runId.replaceAll("-", "").slice(0, RUN_PREFIX);
  const room = MAX_TOOL_CALL_ID - prefix.length - 1;
  return `${prefix}-${callId.slice(-room).replace(/[^A-Za-z0-9_-]/g, "_")}`;
}
