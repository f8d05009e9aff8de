import { expect, test } from "vitest";
import type { ProductConversation } from "#shared/product/conversation.ts";
import { conversation } from "./conversation.ts";

const id = "11111111-2222-3333-4444-555555555555";
const at = new Date(0);
const snapshot: ProductConversation = {
  thread: {
    id,
    title: "",
    projectId: id,
    projectName: "Shop",
    modeSetting: "auto",
    runSettings: null,
    archivedAt: null,
    forkedFromRunId: null,
    createdAt: at,
    updatedAt: at,
  },
  runs: [
    {
      id,
      status: "merged",
      engineId: "",
      modelSelection: { kind: "auto" },
      model: "",
      requestedReasoningLevel: "auto",
      effectiveReasoningLevel: null,
      reasoningResolution: "provider-default",
      prompt: "Fix the login",
      submittedAt: at,
      startedAt: at,
      endedAt: null,
      wallDurationMs: null,
      lifecycleDurationMs: 0,
      mode: "research",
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
      parentRunId: id,
      contextualFollowupOfRunId: null,
      botSlug: null,
      reviewFixOfRunId: null,
      queueIntent: "current_work",
      author: null,
      attachments: [],
      attachmentDiagnostics: [],
      contextMessages: [],
      stageArtifacts: [{ kind: "implementer.result", payload: { ok: true }, updatedAt: at }],
    },
  ],
  queueBlock: null,
};

const { reply } = conversation["conversation.load"];

test("a loaded thread keeps its dates and drops what the snapshot does not name", () => {
  const stored = { ...snapshot, thread: { ...snapshot.thread, place: "sandbox" } };
  expect(reply.parse({ ok: true, snapshot: stored })).toEqual({ ok: true, snapshot });
});

test.each([
  ["a thread that is not there", { ok: false, error: { kind: "not-found", message: "Gone." } }, true],
  [
    "an instant that is still text",
    { ok: true, snapshot: { ...snapshot, thread: { ...snapshot.thread, createdAt: "1970" } } },
    false,
  ],
  [
    "an instant that is no time",
    { ok: true, snapshot: { ...snapshot, thread: { ...snapshot.thread, createdAt: new Date("?") } } },
    false,
  ],
  [
    "a run without its prompt",
    { ok: true, snapshot: { ...snapshot, runs: [{ ...snapshot.runs[0], prompt: undefined }] } },
    false,
  ],
])("%s", (_case, answer, fits) => {
  expect(reply.safeParse(answer).success).toBe(fits);
});

test("at most 200 transcripts are asked for at once", () => {
  const ask = (count: number) =>
    conversation["conversation.transcripts"].request.safeParse({ threadId: id, runIds: Array(count).fill(id) }).success;
  expect([ask(200), ask(201)]).toEqual([true, false]);
});
