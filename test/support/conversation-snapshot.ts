/*
 * Builds a thread and its runs as plain objects in memory, with no controller or database behind
 * them. Each builder lays down a full set of defaults and spreads the caller's fields over them
 * last, so a test names just what matters to it, besides the id, which has no default.
 */
import type { ConversationRun, ProductConversation } from "#shared/product/conversation.ts";

/** A run as a window gets it with its thread: a finished prompt of the person, unless told otherwise. */
export function conversationRun(run: Partial<ConversationRun> & Pick<ConversationRun, "id">): ConversationRun {
  // Worked out ahead of the literal because two fields need it: with a given `submittedAt` of
  // 10:00 and nothing else, `startedAt` is 10:00 too. The spread alone would move just the first.
  const submittedAt = run.submittedAt ?? new Date();
  // The defaults don't follow one another: `endedAt` and the durations stay null although the
  // status is "done", so a test that reads them gives them itself.
  return {
    status: "done",
    engineId: "",
    modelSelection: { kind: "auto" },
    model: "",
    requestedReasoningLevel: "auto",
    effectiveReasoningLevel: null,
    reasoningResolution: "provider-default",
    prompt: "Go on",
    submittedAt,
    startedAt: submittedAt,
    endedAt: null,
    wallDurationMs: null,
    lifecycleDurationMs: null,
    mode: "implementing",
    classifiedMode: null,
    modeSource: "classifier",
    classification: null,
    responseAttentionNeed: null,
    promptOrigin: "manual",
    cost: null,
    costBreakdown: null,
    usageAccounting: null,
    errorMessage: null,
    usage: null,
    fileChanges: [],
    toolCallCount: 0,
    browserTested: false,
    contextTokens: null,
    contextWindow: null,
    billableCost: null,
    providerCost: null,
    costBasis: null,
    credentialKind: null,
    credentialScope: null,
    classificationCost: null,
    parentRunId: null,
    contextualFollowupOfRunId: null,
    botSlug: null,
    reviewFixOfRunId: null,
    queueIntent: "next_task",
    author: null,
    attachments: [],
    attachmentDiagnostics: [],
    contextMessages: [],
    stageArtifacts: [],
    ...run,
  };
}

/** A thread with these runs, newest first. */
export function conversationOf(
  thread: Partial<ProductConversation["thread"]> & Pick<ProductConversation["thread"], "id">,
  runs: ConversationRun[] = [],
): ProductConversation {
  // The runs stay in the order given; nothing sorts them.
  return {
    thread: {
      title: "A thread",
      projectId: "3f2504e0-4f89-41d3-9a0c-0305e82c3300",
      projectName: "Shop",
      modeSetting: "auto",
      runSettings: null,
      archivedAt: null,
      forkedFromRunId: null,
      createdAt: new Date(),
      updatedAt: new Date(),
      ...thread,
    },
    runs,
    queueBlock: null,
  };
}
