import type { SQLOutputValue } from "node:sqlite";
import type { RunIntent, RunStatus } from "#ipc/runs.ts";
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
};

export const RUN_COLUMNS = `
  id, thread_id AS threadId, status, intent_json AS intent, submitted_at AS submittedAt, started_at AS startedAt,
  ended_at AS endedAt, error_message AS errorMessage, next_seq AS nextSeq, engine_generation AS engineGeneration,
  engine_dispatch_key AS engineDispatchKey, daemon_cursor AS daemonCursor, mode, mode_source AS modeSource,
  classified_mode AS classifiedMode, classification_json AS classification,
  response_classification_json AS responseClassification, parent_run_id AS parentRunId, bot_slug AS botSlug,
  contextual_followup_of_run_id AS contextualFollowupOfRunId, prompt_origin AS promptOrigin,
  github_context_json AS githubContext`;

/** The run that a row of `RUN_COLUMNS` holds. */
export function toRun(row: Record<string, SQLOutputValue>): Run {
  const parsed = (column: string) => JSON.parse((row[column] as string | null) ?? "null") as unknown;
  return {
    ...row,
    intent: parsed("intent"),
    classification: parsed("classification"),
    responseClassification: parsed("responseClassification"),
    githubContext: parsed("githubContext"),
  } as Run;
}

/** An intent as it may be stored. */
export function storedIntent({ shellEnv, ...intent }: RunIntent): RunIntent {
  const persisted = shellEnv && persistedShellEnv(shellEnv);
  return persisted ? { ...intent, shellEnv: persisted } : intent;
}
