import { modeFromAgent } from "#lib/agent-runs/mode-resolution.ts";
import { sendToMainThreadBody } from "#lib/mcp/tools/thread.ts";
import type { Controller } from "../facade/controller.ts";
import { hashId } from "../storage/hash-id.ts";
import type { Run } from "../storage/runs/run.ts";
import { CONTEXTUAL_ASK_BOT_SLUG, IS_MAIN_RUN } from "../storage/runs/run-kinds.ts";
import { latestEngine } from "../storage/runs/thread-engine.ts";
import { HttpError, parseBody } from "./host/http-error.ts";
import { type Route, toolRoute } from "./host/routes.ts";

const CONTEXTUAL_MESSAGE_PREFIX = "Guidance sent from a By the way conversation at the user's request:\n\n";

type ContextualMessageDeps = Pick<Controller, "database" | "runs" | "submitRun" | "threads">;

/** What the side conversation's agent reads of its guidance. */
type SentGuidance = { status: string; runId: string; deliveryStatus?: string; message: string };

/** Lets the agent of a side conversation reach the one that does the work. */
export function mainThreadGuidanceRoute(deps: ContextualMessageDeps): Route {
  return toolRoute("POST /api/thread-mcp/send-to-main-thread", ({ run }, body) =>
    sendContextualMessage(deps, { source: run, message: parseBody(sendToMainThreadBody, body).message }),
  );
}

/**
 * Hands guidance of an open side conversation to the main one: into the turn at work there, or as a turn of its own. The
 * same words are sent once.
 */
async function sendContextualMessage(
  { database, runs, submitRun, threads }: ContextualMessageDeps,
  { source, message: text }: { source: Run; message: string },
): Promise<SentGuidance> {
  if (source.parentRunId || source.botSlug !== CONTEXTUAL_ASK_BOT_SLUG || source.status !== "running")
    throw new HttpError(403, "Only an active By the way conversation can send guidance to its main thread.");
  const { threadId } = source;
  const thread = threads.get(threadId);
  if (thread.archivedAt) throw new HttpError(409, "This thread is archived. No guidance was sent.");
  // The same for the same words, so that sending them again is harmless.
  const runId = hashId(["contextual-message", source.id, text].join("\0"));
  const sent = runs.find(runId);
  if (sent?.threadId === threadId)
    return {
      status: "already_sent",
      runId,
      deliveryStatus: sent.status === "running" ? "streaming" : sent.status,
      message: "This guidance was already sent. Nothing was sent again.",
    };

  const atWork = database.sqlite
    .prepare(
      `SELECT pending_attention AS asks FROM runs
       WHERE thread_id = ? AND ${IS_MAIN_RUN} AND status IN ('preparing', 'running')`,
    )
    .all(threadId);
  if (atWork.some(({ asks }) => asks !== null))
    throw new HttpError(
      409,
      "The main conversation is waiting for an answer or permission. Resolve it there before sending guidance. Nothing was sent.",
    );
  const steers = atWork.length > 0;
  const { engineId, mode } = latestEngine(database, threadId) ?? {};
  const { run } = await submitRun({
    runId,
    threadId,
    intent: {
      prompt: CONTEXTUAL_MESSAGE_PREFIX + text,
      ...(engineId && { engineId }),
      // It also holds for guidance that no turn takes in.
      mode: modeFromAgent({ sourceMode: mode ?? null, threadModeSetting: thread.modeSetting }),
      modeSource: "user_picked",
      queueIntent: steers ? "current_work" : "next_task",
    },
  });
  return run.status === "queued"
    ? {
        status: "queued",
        runId,
        message:
          "Guidance queued for the main conversation. Its running agent can receive it at the next step. Otherwise it runs as a follow-up.",
      }
    : { status: "started", runId, message: "A main-conversation follow-up started with this guidance." };
}
