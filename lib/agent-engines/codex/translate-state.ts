import type { MessagePart } from "#shared/events/messages.ts";
import type { TokenUsage } from "#shared/events/run-result.ts";
import type { TaskRoleModels } from "../agent-tools.ts";
import { countOf, type Fields } from "../loose-json.ts";

export type OpenPart = { type: MessagePart["type"]; text: string; startedAt: number };

/** What the translation of one turn knows so far. */
export type CodexTranslateState = {
  readonly startedAt: number;
  readonly requestedModel: string;
  /** The model after Codex's own routing. */
  resolvedModel: string;
  readonly taskRoleModels: TaskRoleModels | undefined;
  /** The turn is over. Reset when the thread goes on with another one, so that both count as one. */
  terminal: boolean;
  /** The turn ended since its model could not be reached. */
  isUnreachable: boolean;
  latestUsage: TokenUsage;
  /** What is on record of the thread from before this turn: Codex counts on from there. Null when nobody knows. */
  usageBefore: TokenUsage | null;
  /** The whole thread's, as Codex told it last. */
  totalUsage: TokenUsage;
  hasBegun: boolean;
  finalMessage: string;
  /** By item. */
  readonly openParts: Map<string, OpenPart>;
  /** When each tool call that still runs began. */
  readonly startedTools: Map<string, number>;
  /** The last notice that the plan's limit is near, which Codex repeats at every step. */
  limitNotice?: string;
  /** How often a shape of message came that is not known here. */
  readonly unhandled: Map<string, number>;
  contextTokens?: number;
  contextWindow?: number;
  responseId?: string;
};

/** The state for one turn, begun before the turn is started. */
export function createCodexTranslateState(
  model: string,
  startedAt = Date.now(),
  taskRoleModels?: TaskRoleModels,
): CodexTranslateState {
  return {
    startedAt,
    requestedModel: model,
    resolvedModel: model,
    taskRoleModels,
    terminal: false,
    isUnreachable: false,
    latestUsage: NO_USAGE,
    usageBefore: null,
    totalUsage: NO_USAGE,
    hasBegun: false,
    finalMessage: "",
    openParts: new Map(),
    startedTools: new Map(),
    unhandled: new Map(),
  };
}

export const NO_USAGE: TokenUsage = { inputTokens: 0, outputTokens: 0, cacheRead: 0, cacheCreate: 0 };

/** Codex counts cached tokens as input too. */
export function usageOf(counts: Fields): TokenUsage {
  const cacheRead = countOf(counts["cachedInputTokens"]);
  const cacheCreate = countOf(counts["cacheWriteInputTokens"]);
  const inputTokens = Math.max(0, countOf(counts["inputTokens"]) - cacheRead - cacheCreate);
  return { inputTokens, outputTokens: countOf(counts["outputTokens"]), cacheRead, cacheCreate };
}

export function usageSince(before: TokenUsage, total: TokenUsage): TokenUsage {
  const since = (name: keyof TokenUsage) => Math.max(0, total[name] - before[name]);
  return {
    inputTokens: since("inputTokens"),
    outputTokens: since("outputTokens"),
    cacheRead: since("cacheRead"),
    cacheCreate: since("cacheCreate"),
  };
}
