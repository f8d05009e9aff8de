import type { MessagePart } from "#shared/events/messages.ts";
import type { ProviderRunDetails, TokenUsage } from "#shared/events/run-result.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { TaskRoleModels } from "../agent-tools.ts";
import { type Fields, textOf } from "../loose-json.ts";

export const UNHANDLED_KEY_MAX = 80;

/** A piece of a message, which first streams in and then comes once more as a whole. */
type BlockProgress = {
  startedAt: number;
  /** Its complete event was given. */
  final: boolean;
  /** The whole message named it. */
  confirmed: boolean;
};
export type PartBlock = BlockProgress & { kind: MessagePart["type"]; partId: string; text: string };
export type ToolBlock = BlockProgress & {
  kind: "tool";
  toolId: string;
  /** As Claude Code calls it. */
  toolName: string;
  taskModels: TaskRoleModels;
  args: Fields;
  /** The arguments as they stream in. */
  json: string;
  /** When arguments were last given before they were complete, and how many characters of them. */
  partial: { at: number; length: number };
};
export type Block = PartBlock | ToolBlock | (BlockProgress & { kind: "ignored" });

/** One answer of the model within the turn. */
export type ClaudeMessage = {
  id: string;
  /** By their place in the message. */
  blocks: Map<number, Block>;
  usage: TokenUsage;
  /** A result has counted its usage. */
  isCounted: boolean;
};

type ModelUsage = NonNullable<ProviderRunDetails["modelUsage"]>;

/** What the translation of one Claude Code process knows so far. */
export type ClaudeCodeTranslateState = {
  readonly partIdPrefix: string;
  readonly taskRoleModels: TaskRoleModels | undefined;
  /** When each tool call that still runs was first seen. */
  readonly startedTools: Map<string, number>;
  readonly messages: Map<string, ClaudeMessage>;
  activeMessageId: string | undefined;
  /** To which message each line belongs, for lines that are taken back. */
  readonly messagesByLine: Map<string, ClaudeMessage>;
  blockSeq: number;
  syntheticMessageSeq: number;
  /** A result came. */
  terminal: boolean;
  /** Of this process so far. */
  latestUsage: TokenUsage;
  /** Up to the last result. */
  usageAtResult: TokenUsage;
  modelUsage: ModelUsage;
  lastContextTokens: number;
  lastNonEmptyText: string;
  sawText: boolean;
  lastStopReason: string | null | undefined;
  /** The last line on which Claude Code itself speaks of an error, in place of the model. */
  lastIssue: { kind: string; line: string | undefined } | undefined;
  /** The turn ended since its model could not be reached. */
  isUnreachable: boolean;
  /** The model that answers now, and the one that the session started on. */
  resolvedModel: string | undefined;
  sessionModel: string | undefined;
  /** How often a shape of line came that is not known here. */
  readonly unhandled: Map<string, number>;
};

const NO_USAGE: TokenUsage = { inputTokens: 0, outputTokens: 0, cacheRead: 0, cacheCreate: 0 };

/** The state for one process. Each further process of a run is a `leg`, so that its parts get ids of their own. */
export function createClaudeCodeTranslateState(taskRoleModels?: TaskRoleModels, leg = 0): ClaudeCodeTranslateState {
  return {
    partIdPrefix: leg === 0 ? "claude-code" : `claude-code-leg${leg}`,
    taskRoleModels,
    startedTools: new Map(),
    messages: new Map(),
    activeMessageId: undefined,
    messagesByLine: new Map(),
    blockSeq: 0,
    syntheticMessageSeq: 0,
    terminal: false,
    latestUsage: NO_USAGE,
    usageAtResult: NO_USAGE,
    modelUsage: {},
    lastContextTokens: 0,
    lastNonEmptyText: "",
    sawText: false,
    lastStopReason: undefined,
    lastIssue: undefined,
    isUnreachable: false,
    resolvedModel: undefined,
    sessionModel: undefined,
    unhandled: new Map(),
  };
}

/** One line of Claude Code on its way into events. */
export type Translating = { state: ClaudeCodeTranslateState; now: number; requestedModel: string };

/** The message with this id, or a new one under a made-up id. */
export function messageOf(
  state: ClaudeCodeTranslateState,
  id: string | undefined,
  madeUp: "synthetic" | "assistant" | "result",
): ClaudeMessage {
  const known = id === undefined ? undefined : state.messages.get(id);
  if (known) return known;
  const message: ClaudeMessage = {
    id: id ?? `${madeUp}-${++state.syntheticMessageSeq}`,
    blocks: new Map(),
    usage: NO_USAGE,
    isCounted: false,
  };
  state.messages.set(message.id, message);
  return message;
}

export function belongsTo(message: ClaudeMessage, line: Fields, state: ClaudeCodeTranslateState): void {
  const uuid = textOf(line["uuid"]);
  if (uuid) state.messagesByLine.set(uuid, message);
}

/** The errors that Claude Code words itself carry no model's name. */
export function noteModel(model: unknown, state: ClaudeCodeTranslateState): void {
  const name = textOf(model)?.trim();
  if (name && name !== "<synthetic>") state.resolvedModel = name;
}

export function status(label: string, note?: string): TarnEvent[] {
  return [{ kind: "status", data: { label, ...(note && { note }) } }];
}
