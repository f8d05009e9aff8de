/*
 * Checks how a stored run is turned into the run that a conversation shows, one table row per
 * rule. Each case lays its few differences over a plain new run and an empty row, sends the result
 * through `runView` and compares just the fields it names. The groups follow the rules: times,
 * status, engine, mode, then queue and attention.
 */
import { expect, test } from "vitest";
import type { RunIntent } from "#ipc/runs.ts";
import type { Run } from "../storage/runs/run.ts";
import type { ConversationRunInput, ConversationRunView } from "./conversation-view.ts";
import { runView } from "./conversation-view.ts";

/**
 * The start lies 1.5 seconds after the submission and the end 3 seconds after it, hence 1,500 ms
 * of wall time and 3,000 ms of lifecycle time in the cases below.
 */
const submittedAt = "2026-01-01T10:00:00.000Z";
const startedAt = "2026-01-01T10:00:01.500Z";
const endedAt = "2026-01-01T10:00:03.000Z";

/**
 * The base of every case: not started, not ended, without engine, mode or parent. The `Run`
 * annotation makes the type check fail here when a required field is added to the type.
 */
const newRun: Run = {
  id: "5d1f6a0e-8b0c-4b57-9d0e-2f3f7d3c1a11",
  threadId: "5d1f6a0e-8b0c-4b57-9d0e-2f3f7d3c1a12",
  status: "preparing",
  intent: { prompt: "Go" },
  submittedAt,
  startedAt: null,
  endedAt: null,
  errorMessage: null,
  nextSeq: 0,
  engineGeneration: 0,
  engineDispatchKey: null,
  daemonCursor: null,
  mode: null,
  modeSource: null,
  classifiedMode: null,
  classification: null,
  responseClassification: null,
  parentRunId: null,
  botSlug: null,
  contextualFollowupOfRunId: null,
  promptOrigin: "manual",
  githubContext: null,
  kind: "prompt",
  replaces: null,
  endCause: null,
};
/**
 * With everything null, engine, model and queue intent must come from the intent or a default,
 * which the first case of each group relies on.
 */
const newRow = {
  engineId: null,
  model: null,
  queueIntent: null,
  attachments: [],
  stageArtifacts: [],
  usage: null,
  costs: null,
};

/**
 * The run's own id serves as its parent, which is enough because `runView` only looks at whether
 * there is one.
 */
const parentRunId = newRun.id;
const auto = { kind: "auto" };

/**
 * The expected fields are `unknown`, so a case can give part of a nested value, but a misspelt
 * field name still fails the type check.
 */
type Case = [
  name: string,
  stored: { run?: Partial<Run>; intent?: Partial<RunIntent>; row?: Partial<ConversationRunInput> },
  shown: { [Field in keyof ConversationRunView]?: unknown },
];
// Pairs of cases mark where a rule stops: a done run with a parent shows as merged, but the same
// run with a bot slug stays done. Unknown words, such as the mode "auto", must fall back to a
// default and not reach the window.
test.each<Case>([
  ["a run that has not started", {}, { startedAt: submittedAt, wallDurationMs: null, lifecycleDurationMs: null }],
  [
    "a run that never started",
    { run: { endedAt } },
    { startedAt: submittedAt, wallDurationMs: null, lifecycleDurationMs: 3_000 },
  ],
  [
    "a run that ended",
    { run: { startedAt, endedAt } },
    { startedAt, wallDurationMs: 1_500, lifecycleDurationMs: 3_000 },
  ],
  ["an end before the start", { run: { startedAt: endedAt, endedAt: startedAt } }, { wallDurationMs: 0 }],

  ["a run at work", { run: { status: "running" } }, { status: "streaming" }],
  ["a prompt that a run took in", { run: { status: "done", parentRunId } }, { status: "merged" }],
  ["a finished stage", { run: { status: "done", parentRunId, botSlug: "code_reviewer" } }, { status: "done" }],
  ["a side question that gets ready", { run: { botSlug: "contextual-ask" } }, { status: "queued" }],
  ["a goal's turn that the person resumed", { run: { kind: "goal-turn" } }, { promptOrigin: "automation" }],

  ["a run without an engine", {}, { engineId: "", model: "", modelSelection: auto, requestedReasoningLevel: "auto" }],
  [
    "a run that asks for an engine",
    { intent: { engineId: "claude-code:opus", model: "opus", reasoningLevel: "high" } },
    {
      engineId: "claude-code:opus",
      model: "opus",
      modelSelection: { kind: "model", engineId: "claude-code:opus", reasoningLevel: "high" },
      effectiveReasoningLevel: "high",
      reasoningResolution: "explicit",
    },
  ],
  [
    "a run that got another engine",
    { intent: { engineId: "codex:a", model: "a" }, row: { engineId: "codex:b", model: "b" } },
    { engineId: "codex:b", model: "b", modelSelection: { kind: "model", engineId: "codex:b" } },
  ],

  ["a run without a mode", {}, { mode: "implementing", modeSource: "classifier", classifiedMode: null }],
  ["a mode that was asked for", { intent: { mode: "planning" } }, { mode: "planning", modeSource: "user_picked" }],
  [
    "a mode that was decided",
    {
      run: { mode: "research", modeSource: "forced_downgrade", classifiedMode: "asking" },
      intent: { mode: "planning" },
    },
    { mode: "research", modeSource: "forced_downgrade", classifiedMode: "asking" },
  ],
  [
    "modes that nobody knows",
    { run: { mode: "auto", modeSource: "agent", classifiedMode: "auto" }, intent: { mode: "auto" } },
    { mode: "implementing", modeSource: "classifier", classifiedMode: null },
  ],

  ["a prompt without a lane", {}, { queueIntent: "next_task" }],
  ["a steering prompt", { row: { queueIntent: "current_work" } }, { queueIntent: "current_work" }],
  [
    "a response that asks something",
    { run: { status: "done", responseClassification: { disposition: "needs_review" } } },
    { responseAttentionNeed: "review" },
  ],
])("%s", (_name, { run, intent, row }, shown) => {
  // The intent is merged last and on its own, so a case that sets only an engine keeps the prompt.
  // An intent placed under `run` would be overwritten here.
  const stored = { ...newRow, ...row, run: { ...newRun, ...run, intent: { prompt: "Go", ...intent } } };
  // A partial match, so the fields that a case leaves out go unchecked.
  expect(runView(stored, { prDecisions: [] })).toMatchObject(shown);
});
