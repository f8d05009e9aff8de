import type { RunStatus } from "#ipc/runs.ts";
import type { TokenUsage } from "#shared/events/run-result.ts";
import type { RunCosts } from "../pricing/run-price.ts";
import type { RunAttachments } from "../storage/attachments.ts";
import type { Database } from "../storage/database.ts";
import type { Projects } from "../storage/projects.ts";
import { responseDecisions } from "../storage/response-decisions.ts";
import type { RunArtifact, RunArtifacts } from "../storage/run-artifacts.ts";
import { reviewFixRunId } from "../storage/runs/derived-run-ids.ts";
import type { Runs } from "../storage/runs/runs.ts";
import type { Threads } from "../storage/threads/threads.ts";
import type { ConversationRunInput, ConversationView } from "./conversation-view.ts";
import { conversationView } from "./conversation-view.ts";

/** Where the parts of a conversation are read. Each answers for many runs at once and leaves out those without any. */
export type ConversationSources = {
  database: Database;
  threads: Pick<Threads, "get">;
  projects: Pick<Projects, "get">;
  runs: Pick<Runs, "listForConversation">;
  attachments: Pick<RunAttachments, "summaries">;
  artifacts: Pick<RunArtifacts, "forRuns">;
  usage: { totalsForRuns(runIds: readonly string[]): ReadonlyMap<string, TokenUsage> };
  pricing: {
    costsForRuns(
      runs: readonly { id: string; engineId: string | null; model: string | null; status: RunStatus }[],
    ): ReadonlyMap<string, RunCosts>;
  };
};

const REVIEW_FIX = "code_review.fix";

/** What stages left at their runs that the conversation shows. */
export const STAGE_ARTIFACT_KINDS = [
  "code_review.summary",
  "code_review.request",
  "code_review.result",
  "code_review.fix_skipped",
  REVIEW_FIX,
  "implementer.result",
];

/** Reads a thread with all its runs, without their events, in one turn of the loop and a fixed number of queries. */
export function loadConversation(sources: ConversationSources, threadId: string): ConversationView {
  const thread = sources.threads.get(threadId);
  const stored = sources.runs.listForConversation(threadId);
  const runIds = stored.map(({ run }) => run.id);
  const attachments = sources.attachments.summaries(runIds);
  const stageRunIds = stored.filter(({ run }) => run.parentRunId).map(({ run }) => run.id);
  const stageArtifacts = sources.artifacts.forRuns(stageRunIds, STAGE_ARTIFACT_KINDS);
  const usage = sources.usage.totalsForRuns(runIds);
  const costs = sources.pricing.costsForRuns(
    stored.map(({ run, engineId, model }) => ({
      id: run.id,
      engineId: engineId || run.intent.engineId || null,
      model: model || run.intent.model || null,
      status: run.status,
    })),
  );

  const submittedAt = new Map(stored.map(({ run }) => [run.id, run.submittedAt]));
  const rows = stored.map((row): ConversationRunInput => {
    const { id, botSlug } = row.run;
    const artifacts = stageArtifacts.get(id) ?? [];
    return {
      ...row,
      attachments: attachments.get(id) ?? [],
      stageArtifacts: botSlug === "code_reviewer" ? withFix(artifacts, id, submittedAt) : artifacts,
      usage: usage.get(id) ?? null,
      costs: costs.get(id) ?? null,
    };
  });
  return conversationView(
    thread,
    sources.projects.get(thread.projectId),
    rows,
    responseDecisions(sources.database, threadId),
  );
}

/** A review's artifacts, with its fix also when the fix was queued but the review did not get to note it. */
function withFix(
  artifacts: RunArtifact[],
  reviewRunId: string,
  submittedAt: ReadonlyMap<string, string>,
): RunArtifact[] {
  if (artifacts.some(({ kind }) => kind === REVIEW_FIX)) return artifacts;
  const runId = reviewFixRunId(reviewRunId);
  const queuedAt = submittedAt.get(runId);
  if (!queuedAt) return artifacts;
  return [...artifacts, { kind: REVIEW_FIX, payload: { runId, queuedAt }, updatedAt: queuedAt }];
}
