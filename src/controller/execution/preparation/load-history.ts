import type { ModelAttachment } from "#lib/agent-engines/history/attachment-text.ts";
import { finalMessageOf } from "#lib/agent-runs/history/build-history.ts";
import { type HistoryContext, type HistoryRun, selectLocalHistoryRuns } from "#lib/agent-runs/history/select-runs.ts";
import type { Log } from "#lib/log.ts";
import { RUN_RULES } from "#shared/product/run-rules.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { feedbackOfRuns } from "../../artifacts/review/feedback-of-runs.ts";
import type { RunAttachments } from "../../storage/attachments.ts";
import { wireframeAnnotationContext } from "../../storage/comments/wireframe-annotations.ts";
import type { Database } from "../../storage/database.ts";
import { commitSummaries } from "../../storage/history/commit-summaries.ts";
import { latestCompactionSummary, latestContextWindow } from "../../storage/history/stored-context.ts";
import { askedByPerson } from "../../storage/runs/asked-by-person.ts";
import type { Runs } from "../../storage/runs/runs.ts";
import type { RunBus } from "../../streams/run-bus.ts";
import { readTranscript } from "../../streams/run-reads.ts";
import { findingsOfRuns } from "../review/findings-of-runs.ts";

/**
 * Far more than are ever replayed: those that no summary covers yet, since no model was there to write one, are then
 * summarised before the run.
 */
const MOST_RUNS = 200;

type StoredContext = Parameters<typeof selectLocalHistoryRuns>[1];
export type LoadedHistory = { prior: HistoryRun[]; historyContext: HistoryContext };

export type HistoryDeps = {
  database: Database;
  runs: Pick<Runs, "listForThread">;
  bus: RunBus;
  attachments: Pick<RunAttachments, "forRun">;
  log: Log;
};

export type HistoryRequest = {
  threadId: string;
  /** The run that the history is for. */
  beforeRunId?: string;
  /** Its own summaries and windows do not count; without it those of `beforeRunId` do not. */
  excludeRunId?: string;
  /** Take only what came before the first run that has not ended. */
  untilUnfinished?: boolean;
  /** With fewer runs to replay there is no history. */
  minReplay?: number;
};

/** Reads what of a thread a run is told. What cannot be read of it is left out, but for the runs themselves. */
export async function loadLocalHistory(deps: HistoryDeps, request: HistoryRequest): Promise<LoadedHistory | null> {
  const { database, log } = deps;
  const { threadId, beforeRunId, excludeRunId = beforeRunId } = request;
  const or = <Value>(fallback: Value, message: string, read: () => Value): Value => {
    try {
      return read();
    } catch (error) {
      log(message, error);
      return fallback;
    }
  };

  const stored = or<StoredContext>(
    {},
    "Could not read the thread’s stored history context; its history is replayed without it.",
    () => ({
      boundary: latestContextWindow(database, threadId, excludeRunId),
      seed: latestCompactionSummary(database, threadId, excludeRunId),
    }),
  );
  const { runs, context } = selectLocalHistoryRuns(finishedRuns(deps, request), stored, { fetchCap: MOST_RUNS });
  if (runs.length < (request.minReplay ?? 0)) return null;

  const prior = await Promise.all(runs.map((run) => readRun(deps, run)));
  const silent = prior.filter((run) => !finalMessageOf(run)).map(({ id }) => id);
  const commits = or(new Map<string, string>(), "Could not read the thread’s commits for its history.", () =>
    commitSummaries(database, threadId, silent),
  );
  const ids = prior.map(({ id }) => id);
  const findings = or(new Map<string, string>(), "Could not read what reviews found for the thread’s history.", () =>
    findingsOfRuns(database, ids),
  );
  const feedback = or(new Map<string, string>(), "Could not read the feedback on pages for the thread’s history.", () =>
    feedbackOfRuns(database, ids),
  );
  const annotation = or(
    "",
    "Could not read the thread’s wireframe annotations; its history is replayed without them.",
    () => wireframeAnnotationContext(database, threadId),
  );
  return {
    prior: prior.map((run) => ({
      ...run,
      commitSummary: commits.get(run.id),
      reviewFindings: findings.get(run.id),
      pageFeedback: feedback.get(run.id),
    })),
    historyContext: { ...context, ...(annotation && { annotation }) },
  };
}

type EarlierRun = Pick<HistoryRun, "id" | "prompt" | "cutShort" | "asked">;

/** The thread's runs that have ended, in the order in which they ran. */
function finishedRuns(
  { database, runs }: HistoryDeps,
  { threadId, beforeRunId, untilUnfinished }: HistoryRequest,
): EarlierRun[] {
  const inOrder = runs.listForThread(threadId).filter(({ id }) => id !== beforeRunId);
  const unfinished = untilUnfinished ? inOrder.findIndex(({ status }) => !hasEnded(status)) : -1;
  const earlier = unfinished < 0 ? inOrder : inOrder.slice(0, unfinished);
  const asked = Map.groupBy(askedByPerson(database, threadId), ({ turnId }) => turnId);
  return earlier
    .filter(({ kind, status }) => hasEnded(status) && RUN_RULES[kind].recalled === "whole")
    .map(({ id, intent, status }) => ({
      id,
      prompt: intent.prompt,
      cutShort: status !== "done",
      asked: asked.get(id) ?? [],
    }));
}

async function readRun(deps: HistoryDeps, run: EarlierRun): Promise<HistoryRun> {
  const { id } = run;
  const transcript = await readTranscript(deps.bus, id);
  const injectedIds = new Set(transcript.injectedPrompts.map(({ runId }) => runId));
  const injected = await Promise.all(
    [...injectedIds].map(async (runId) => ({ runId, attachments: await earlierAttachments(deps, runId) })),
  );
  return {
    ...run,
    transcript,
    attachments: await earlierAttachments(deps, id),
    injected: injected.filter((prompt) => prompt.attachments.length > 0),
  };
}

/** The files of an earlier prompt. One that is lost or damaged must not keep the thread from going on. */
export async function earlierAttachments(
  { attachments, log }: Pick<HistoryDeps, "attachments" | "log">,
  runId: string,
): Promise<ModelAttachment[]> {
  try {
    return await attachments.forRun(runId);
  } catch (error) {
    log(`Could not read run ${runId}'s attachments for its history; they are left out.`, error);
    return [];
  }
}
