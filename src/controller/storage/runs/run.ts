import type { SQLOutputValue } from "node:sqlite";
import type { RunIntent, RunStatus } from "#ipc/runs.ts";
import type { EndCause, RunKind } from "#shared/product/run-rules.ts";
import { persistedShellEnv } from "#shared/product/shell-env.ts";

/** One run of a thread. Times are ISO-8601 text. */
export type Run = {
  id: string;
  threadId: string;
  status: RunStatus;
  /** As it is stored: of a terminal's environment it keeps only what holds no secrets. */
  intent: RunIntent;
  submittedAt: string;
  startedAt: string | null;
  endedAt: string | null;
  errorMessage: string | null;
  /** The number of the newest stored event, 0 before the first. */
  nextSeq: number;
  /** 0 until an engine gets the run; one more at each resume. */
  engineGeneration: number;
  /** Null while no engine got the run. */
  engineDispatchKey: string | null;
  /** How far the engine's output has been read. */
  daemonCursor: number | null;
  mode: string | null;
  modeSource: string | null;
  classifiedMode: string | null;
  classification: unknown;
  responseClassification: unknown;
  parentRunId: string | null;
  botSlug: string | null;
  contextualFollowupOfRunId: string | null;
  promptOrigin: "manual" | "automation";
  /** The GitHub event that started the run. */
  githubContext: unknown;
  /** What it is for. */
  kind: RunKind;
  /** The run that it repeats. */
  replaces: string | null;
  /** Null until it has ended. */
  endCause: EndCause | null;
};

/** In the order in which `toRun` takes them. */
export const RUN_COLUMNS = `
  id, thread_id, status, intent_json, submitted_at, started_at, ended_at, error_message, next_seq, engine_generation,
  engine_dispatch_key, daemon_cursor, mode, mode_source, classified_mode, classification_json,
  response_classification_json, parent_run_id, bot_slug, contextual_followup_of_run_id, prompt_origin,
  github_context_json, purpose, replaces, end_cause`;

/** The run of a row. The row is an array, since an object of so many columns costs more than all the rest of a read. */
export function toRun([
  id,
  threadId,
  status,
  intent,
  submittedAt,
  startedAt,
  endedAt,
  errorMessage,
  nextSeq,
  engineGeneration,
  engineDispatchKey,
  daemonCursor,
  mode,
  modeSource,
  classifiedMode,
  classification,
  responseClassification,
  parentRunId,
  botSlug,
  contextualFollowupOfRunId,
  promptOrigin,
  githubContext,
  kind,
  replaces,
  endCause,
]: SQLOutputValue[]): Run {
  return {
    id,
    threadId,
    status,
    intent: parsed(intent),
    submittedAt,
    startedAt,
    endedAt,
    errorMessage,
    nextSeq,
    engineGeneration,
    engineDispatchKey,
    daemonCursor,
    mode,
    modeSource,
    classifiedMode,
    classification: parsed(classification),
    responseClassification: parsed(responseClassification),
    parentRunId,
    botSlug,
    contextualFollowupOfRunId,
    promptOrigin,
    githubContext: parsed(githubContext),
    kind,
    replaces,
    endCause,
  } as Run;
}

function parsed(json: SQLOutputValue | undefined): unknown {
  return json === null ? null : JSON.parse(json as string);
}

/** An intent as it may be stored. */
export function storedIntent({ shellEnv, ...intent }: RunIntent): RunIntent {
  const persisted = shellEnv && persistedShellEnv(shellEnv);
  return persisted ? { ...intent, shellEnv: persisted } : intent;
}
