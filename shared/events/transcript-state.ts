import type { WorkerControlReceipt, WorkerMessageReceipt } from "../worker-management/worker-controls.ts";
import type { WorkerOutput, WorkerSnapshot } from "../worker-management/worker-snapshot.ts";
import type { PermissionAsk, QuestionAsk } from "./asks.ts";
import type { Compaction, CompactionStart } from "./compaction.ts";
import type { AdvisorNote, AdvisorUnavailable, InjectedPrompt, MessagePart, ReviewGuidance } from "./messages.ts";
import type { CommitProgress, FileChange, RateLimit, SetupStep, StageEvent, TodoItem } from "./progress.ts";
import type { RunError, RunResult, TokenUsage, UsageAccounting } from "./run-result.ts";
import type { ToolCall, ToolMedia, ToolResult } from "./tools.ts";

type AnswerPhase = NonNullable<Extract<MessagePart, { type: "text" }>["phase"]>;

/** A piece of the answer or of the reasoning, as far as it has come. */
export type TranscriptMessagePart = {
  readonly id: string;
  readonly type: MessagePart["type"];
  readonly text: string;
  readonly final: boolean;
  readonly phase?: AnswerPhase;
  readonly durationMs?: number;
};

/** An answer of the person that belongs to no tool call. Its id is the question's token. */
export type AnsweredQuestionPart = {
  readonly id: string;
  readonly type: "question-answered";
  readonly prompt: string;
  readonly answer: string;
  /** In milliseconds since the epoch, where it is known. */
  readonly answeredAt?: number;
};

export type TranscriptPart = TranscriptMessagePart | AnsweredQuestionPart;

export type ToolInvocation = {
  readonly call: ToolCall;
  readonly result: ToolResult | null;
  /** The end of what the tool has written so far. */
  readonly partialOutput?: { readonly stdout: string; readonly stderr: string };
  /** A JPEG picture in base64. */
  readonly liveFrame?: string;
  readonly media?: ToolMedia;
};

/** The kinds whose entries live in lists of their own, where `TimelineItem.id` is their place. */
export type InsertKind =
  "compaction" | "compaction-boundary" | "advisor-note" | "injected-prompt" | "review-guidance" | "advisor-unavailable";

export type TimelineItem = { readonly kind: "part" | "tool" | InsertKind; readonly id: string };

export type SetupStepState = Pick<SetupStep, "id" | "label" | "category" | "status" | "startedAt"> & {
  readonly parentId: string | null;
  readonly elapsedMs: number | null;
  readonly note: string | null;
  readonly error: string | null;
};

export type WorkerTimelineEntry =
  | { readonly kind: WorkerOutput["kind"]; readonly partId: string; readonly text: string }
  | { readonly kind: "tool"; readonly id: string };

export type LiveBrowserFrame = {
  readonly toolCallId: string;
  readonly jpeg: string;
  readonly url?: string;
  readonly updatedAt: number;
};

export type TranscriptStatus =
  "idle" | "streaming" | "awaiting-permission" | "awaiting-question" | "done" | "error" | "cancelled";

/** What a run's events add up to. A state never changes: every change yields a new one that shares the rest. */
export type TranscriptState = {
  readonly sessionId: string | null;
  readonly status: TranscriptStatus;
  readonly parts: readonly TranscriptPart[];
  /** By call id, in the order in which the ids first came. */
  readonly tools: ReadonlyMap<string, ToolInvocation>;
  readonly liveBrowserFrame: LiveBrowserFrame | null;
  /** What is shown, in order. The calls of sub-agents stay out of it. */
  readonly timeline: readonly TimelineItem[];
  readonly fileChanges: readonly FileChange[];
  /** The changes were measured when the run ended; before, they are what tools reported. */
  readonly fileChangesMeasured?: true;
  readonly pendingPermission: PermissionAsk | null;
  readonly pendingQuestion: QuestionAsk | null;
  /** The lead's list. */
  readonly todos: readonly TodoItem[];
  /** The lists of sub-agents, by the call that started them. */
  readonly subagentTodos: ReadonlyMap<string, readonly TodoItem[]>;
  readonly statusLabel: string | null;
  readonly statusNote: string | null;
  readonly statusElapsedMs: number | null;
  readonly commitProgress: CommitProgress | null;
  readonly usage: TokenUsage | null;
  readonly usageAccounting?: UsageAccounting;
  readonly cost: number | null;
  readonly billableCost?: number;
  readonly costBasis?: string;
  readonly costBreakdown?: Readonly<Record<string, number>>;
  readonly elapsedMs: number | null;
  /** The size of the latest prompt. */
  readonly contextTokens: number | null;
  readonly result: RunResult | null;
  readonly error: RunError | null;
  readonly setupSteps: readonly SetupStepState[];
  readonly stages: readonly StageEvent[];
  readonly rateLimit: RateLimit | null;
  /** Set while older turns are being summarized. */
  readonly summarizing: CompactionStart | null;
  readonly compactions: readonly Compaction[];
  readonly advisorNotes: readonly AdvisorNote[];
  readonly advisorUnavailable: readonly AdvisorUnavailable[];
  readonly injectedPrompts: readonly InjectedPrompt[];
  readonly reviewGuidance: readonly ReviewGuidance[];
  readonly workers: ReadonlyMap<string, WorkerSnapshot>;
  readonly workerMessages: ReadonlyMap<string, WorkerMessageReceipt>;
  readonly workerControls: ReadonlyMap<string, WorkerControlReceipt>;
  /** By worker id, and by the call that started the sub-agent for the calls that it made. */
  readonly workerTimelines: ReadonlyMap<string, readonly WorkerTimelineEntry[]>;
  readonly waitingOnWorkers: readonly string[];
  /** How long the run had taken when the timeline held `at` items. */
  readonly elapsedCheckpoints: readonly { readonly at: number; readonly elapsedMs: number }[];
};

export const INITIAL_STATE: TranscriptState = Object.freeze({
  sessionId: null,
  status: "idle",
  parts: [],
  tools: new Map(),
  liveBrowserFrame: null,
  timeline: [],
  fileChanges: [],
  pendingPermission: null,
  pendingQuestion: null,
  todos: [],
  subagentTodos: new Map(),
  statusLabel: null,
  statusNote: null,
  statusElapsedMs: null,
  commitProgress: null,
  usage: null,
  cost: null,
  elapsedMs: null,
  contextTokens: null,
  result: null,
  error: null,
  setupSteps: [],
  stages: [],
  rateLimit: null,
  summarizing: null,
  compactions: [],
  advisorNotes: [],
  advisorUnavailable: [],
  injectedPrompts: [],
  reviewGuidance: [],
  workers: new Map(),
  workerMessages: new Map(),
  workerControls: new Map(),
  workerTimelines: new Map(),
  waitingOnWorkers: [],
  elapsedCheckpoints: [],
});
