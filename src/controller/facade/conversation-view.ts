/*
 * Builds the answer for a window that opens a thread, out of the stored thread, its project and
 * its run rows. `conversationView` maps each row through `runView`, which settles engine, mode,
 * status and durations from what is stored, what the intent asked for and a default, in that order
 * where several apply. Nothing is read or written here: the caller gathers attachments, artifacts,
 * usage and costs beforehand.
 */
import type { ResponseDecisions } from "#lib/agent-runs/remaining-attention-need.ts";
import { remainingResponseAttentionNeed } from "#lib/agent-runs/remaining-attention-need.ts";
import { localLeadReasoning } from "#lib/reasoning/local-lead-reasoning.ts";
import type { TokenUsage } from "#shared/events/run-result.ts";
import type { ConversationRun, ProductConversation } from "#shared/product/conversation.ts";
import { conversationRunSchema, runModeSchema } from "#shared/product/conversation.ts";
import type { WithInstantsAsText } from "#shared/product/instants.ts";
import { threadModeSettingSchema } from "#shared/product/thread-vocabulary.ts";
import type { RunCosts } from "../pricing/run-price.ts";
import type { AttachmentSummary } from "../storage/attachments.ts";
import type { Project } from "../storage/projects.ts";
import type { RunArtifact } from "../storage/run-artifacts.ts";
import type { Run } from "../storage/runs/run.ts";
import type { ConversationRow } from "../storage/runs/run-finder.ts";
import { CONTEXTUAL_ASK_BOT_SLUG } from "../storage/runs/run-kinds.ts";
import type { Thread } from "../storage/threads/thread.ts";

/** A conversation as the controller answers it to main. */
export type ConversationView = WithInstantsAsText<ProductConversation>;
/**
 * Taken from the list's element type, so it follows the shared schema without a second definition.
 */
export type ConversationRunView = ConversationView["runs"][number];

/** A run with what other stores know of it. */
export type ConversationRunInput = ConversationRow & {
  attachments: AttachmentSummary[];
  stageArtifacts: RunArtifact[];
  /** Null without a model call. */
  usage: TokenUsage | null;
  /**
   * Null is shown as `NO_COSTS`, with every cost field present and null.
   */
  costs: RunCosts | null;
};

/**
 * Spread into the view in place of missing costs, so a run without them has the same fields as one
 * with them.
 */
const NO_COSTS: RunCosts = {
  cost: null,
  costBreakdown: null,
  usageAccounting: null,
  contextTokens: null,
  contextWindow: null,
  billableCost: null,
  providerCost: null,
  costBasis: null,
  credentialKind: null,
};

/** The thread and its runs, in the order of the rows, as a window that opens the thread gets them. */
export function conversationView(
  thread: Thread,
  project: Pick<Project, "name">,
  rows: readonly ConversationRunInput[],
  decisions: ResponseDecisions = { prDecisions: [] },
): ConversationView {
  // The order of the rows is kept, so sorting is up to the caller. A stored mode setting that the
  // schema doesn't know is shown as "auto".
  return {
    thread: {
      id: thread.id,
      title: thread.title,
      projectId: thread.projectId,
      projectName: project.name,
      modeSetting: knownOf(threadModeSettingSchema.options, thread.modeSetting) ?? "auto",
      runSettings: thread.runSettings,
      archivedAt: thread.archivedAt,
      forkedFromRunId: null,
      createdAt: thread.createdAt,
      updatedAt: thread.updatedAt,
    },
    runs: rows.map((row) => runView(row, decisions)),
    queueBlock: null,
  };
}

/** One run of a conversation. What only other kinds of installation know has one fixed value here. */
export function runView(row: ConversationRunInput, decisions: ResponseDecisions): ConversationRunView {
  const { run } = row;
  const { intent } = run;
  const { reasoningLevel, speed } = intent;
  // The engine on the row wins over the one asked for: with "codex:b" on the row and "codex:a" in
  // the intent, "codex:b" is shown. `||` rather than `??` lets an empty string fall through too,
  // and an empty result makes the model selection "auto".
  const engineId = row.engineId || intent.engineId || "";
  const reasoning = localLeadReasoning({ engineId, reasoningLevel });
  // Null for a mode outside the schema as well as for none, so an unknown wish counts neither as
  // the mode nor as picked by the person.
  const intentMode = knownOf(runModeSchema.options, intent.mode);
  // Parsed once for both durations, which stay null until the run has ended.
  const endedMs = run.endedAt === null ? null : Date.parse(run.endedAt);
  // Mode and mode source fall back separately. With no usable stored value for either, an intent
  // of "planning" gives "planning" and "user_picked", while no known intent gives "implementing"
  // and "classifier". A run that never started shows its submission as the start, but its wall
  // duration stays null because that is measured from the stored start.
  return {
    id: run.id,
    status: shownStatus(run),
    engineId,
    modelSelection: engineId
      ? { kind: "model", engineId, ...(reasoningLevel && { reasoningLevel }), ...(speed && { speed }) }
      : { kind: "auto" },
    model: row.model || intent.model || "",
    requestedReasoningLevel: reasoning.requested,
    effectiveReasoningLevel: reasoning.effective,
    reasoningResolution: reasoning.resolution,
    prompt: intent.prompt,
    submittedAt: run.submittedAt,
    startedAt: run.startedAt ?? run.submittedAt,
    endedAt: run.endedAt,
    wallDurationMs: msBetween(run.startedAt, endedMs),
    lifecycleDurationMs: msBetween(run.submittedAt, endedMs),
    mode: knownOf(runModeSchema.options, run.mode) ?? intentMode ?? "implementing",
    classifiedMode: knownOf(runModeSchema.options, run.classifiedMode),
    modeSource:
      knownOf(conversationRunSchema.shape.modeSource.options, run.modeSource) ??
      (intentMode ? "user_picked" : "classifier"),
    classification: run.classification,
    responseAttentionNeed: remainingResponseAttentionNeed({
      latestStatus: run.status,
      classification: run.responseClassification,
      responsePromptedAt: run.submittedAt,
      ...decisions,
    }),
    // Also of a turn for which the person pressed "Resume" the words are not theirs.
    promptOrigin: run.kind === "goal-turn" ? "automation" : run.promptOrigin,
    ...(run.replaces && { replaces: run.replaces }),
    errorMessage: run.errorMessage,
    usage: row.usage,
    ...(row.costs ?? NO_COSTS),
    fileChanges: [],
    toolCallCount: 0,
    browserTested: false,
    credentialScope: null,
    classificationCost: null,
    parentRunId: run.parentRunId,
    contextualFollowupOfRunId: run.contextualFollowupOfRunId,
    botSlug: run.botSlug,
    reviewFixOfRunId: null,
    queueIntent: row.queueIntent === "current_work" ? "current_work" : "next_task",
    author: null,
    attachments: row.attachments,
    attachmentDiagnostics: [],
    contextMessages: [],
    stageArtifacts: row.stageArtifacts,
  };
}

/**
 * Gives the status that a window shows. The stored one stays as it is, and `runView` passes that
 * one on when it works out the attention need.
 */
function shownStatus({ status, parentRunId, botSlug }: Run): ConversationRun["status"] {
  // Tested before the rest, so a side question already at work reads as streaming.
  if (status === "running") return "streaming";
  // A prompt that another run took in has a parent but no bot slug; a stage has both and keeps
  // "done". A run with a parent that ended in another way keeps its own status.
  if (status === "done" && parentRunId && !botSlug) return "merged";
  // A side question that gets its sandbox ready reads as an answer that waits.
  if (status === "preparing" && botSlug === CONTEXTUAL_ASK_BOT_SLUG) return "queued";
  // Reached also by other runs that are "preparing", which show just that.
  return status;
}

/**
 * Null when either end is missing, which tells "not known" apart from a duration of 0.
 */
function msBetween(start: string | null, endMs: number | null): number | null {
  // Stored instants can lie in the wrong order. A start at 10:00:03 and an end at 10:00:01.5 would
  // give -1,500 ms, and 0 is shown.
  return start === null || endMs === null ? null : Math.max(0, endMs - Date.parse(start));
}

/** The value when it is one of the known ones. */
function knownOf<Known>(known: readonly Known[], value: unknown): Known | null {
  // The cast only satisfies the parameter type of `includes`; the comparison itself decides, so a
  // value of any type may be passed in.
  return known.includes(value as Known) ? (value as Known) : null;
}
