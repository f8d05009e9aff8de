import { z } from "zod";
import type { ExecutionOperation } from "#ipc/controller-operations.ts";
import { UnavailableOperation } from "#ipc/envelope.ts";
import type { OperationName } from "#ipc/operations.ts";
import { operations as windowOperations } from "#ipc/operations.ts";
import { runAnswerSchema } from "#ipc/runs.ts";
import { saveRunSandboxSecretInput } from "#ipc/sandbox-secrets.ts";
import { uuidSchema } from "#shared/ids.ts";
import { MAX_RUN_ATTACHMENTS } from "#shared/product/prompt-attachment-limits.ts";
import type { OperationEntry } from "./entry.ts";
import { entry, executionEntry, noInput } from "./entry.ts";

const MAX_TOKEN = 500;
const engineId = z.string().min(1).max(300);
const run = z.strictObject({ runId: uuidSchema });

/** What the run side does not do yet. Its input is checked all the same. */
function unbuilt(input: z.ZodType): OperationEntry {
  return executionEntry(input, () => {
    throw new UnavailableOperation();
  });
}

/** The same for what takes a window's request as it is. */
function unbuiltFor(name: OperationName): OperationEntry {
  return unbuilt(windowOperations[name].request);
}

export const runSideOperations: Record<ExecutionOperation, OperationEntry> = {
  // Database browser
  dbConnections: unbuiltFor("dbBrowser.connections"),
  dbDatabases: unbuiltFor("dbBrowser.databases"),
  dbCatalog: unbuiltFor("dbBrowser.catalog"),
  dbDescribe: unbuiltFor("dbBrowser.describe"),
  dbRows: unbuiltFor("dbBrowser.rows"),
  dbCount: unbuiltFor("dbBrowser.count"),
  dbQuery: unbuiltFor("dbBrowser.query"),
  dbMutate: unbuiltFor("dbBrowser.mutate"),

  // New threads, and folders against their remotes
  starterReady: unbuiltFor("threads.starterReady"),
  createStarter: unbuiltFor("threads.createStarter"),
  projectSyncStatus: unbuiltFor("projects.syncStatus"),
  projectPull: unbuiltFor("projects.pull"),

  // Runs, answers and steering
  cancelRun: executionEntry(run, (execution, { runId }) => execution.cancelRun(runId)),
  answerRun: unbuilt(
    run.extend({
      answer: runAnswerSchema.refine(
        ({ token }) => token.length <= MAX_TOKEN,
        `A token has at most ${MAX_TOKEN} characters.`,
      ),
    }),
  ),
  saveRunSandboxSecret: unbuilt(saveRunSandboxSecretInput),
  sandboxSecretContext: unbuiltFor("runs.sandboxSecretContext"),
  previewBrowserAck: unbuiltFor("runs.previewBrowserAck"),
  previewBrowserResult: unbuiltFor("runs.previewBrowserResult"),
  runTranscripts: unbuiltFor("conversation.transcripts"),
  toolResult: unbuiltFor("conversation.toolResult"),
  activeRuns: unbuilt(noInput),
  runQueueStatus: unbuiltFor("runQueue.status"),
  contextualAsk: unbuilt(
    windowOperations["runs.contextualAsk"].request.extend({
      engineId: engineId.optional(),
      attachments: z.array(z.unknown()).max(MAX_RUN_ATTACHMENTS).optional(),
      contextualFollowupOfRunId: uuidSchema.nullable().optional(),
    }),
  ),
  sendWorkerControl: unbuiltFor("runs.workerControl"),
  listWorkerControls: unbuiltFor("runs.workerControls"),
  acceptSteeringNow: unbuiltFor("runs.acceptSteeringNow"),
  backgroundWaiting: unbuiltFor("runs.backgroundWaiting"),
  holdQueuedPrompt: unbuiltFor("runs.holdQueuedPrompt"),
  renewQueuedPromptHold: unbuiltFor("runs.renewQueuedPromptHold"),
  releaseQueuedPrompt: unbuiltFor("runs.releaseQueuedPrompt"),
  updateQueuedPrompt: unbuiltFor("runs.updateQueuedPrompt"),
  deleteQueuedPrompt: unbuiltFor("runs.deleteQueuedPrompt"),
  moveQueuedPrompt: unbuiltFor("runs.moveQueuedPrompt"),

  // Providers, runtime, classifier and streams
  providerUsage: unbuiltFor("provider.usage"),
  providerStatus: unbuiltFor("provider.status"),
  githubCliStatus: unbuilt(noInput),
  startProvider: unbuilt(z.strictObject({ provider: z.enum(["codex", "claude", "ollama"]) })),
  allowApiKey: unbuiltFor("provider.allowApiKey"),
  resolveModel: unbuilt(z.strictObject({ engineId })),
  runtimeStatus: unbuiltFor("runtime.status"),
  prepareRuntimeImage: unbuiltFor("runtime.prepareImage"),
  setCloseMode: executionEntry(z.strictObject({ mode: z.enum(["quit", "update"]) }), (execution, { mode }) => {
    execution.setCloseMode(mode);
    return null;
  }),
  streamsAvailable: entry(noInput, (_controller, _input, execution) => ({ available: execution !== null })),
  classifierStatus: unbuiltFor("classifier.status"),
  generateShellCommand: unbuilt(z.strictObject({ engineId: z.string().min(1), request: z.string().trim().min(1) })),
  selectClassifier: unbuiltFor("classifier.select"),
  threadRecaps: unbuiltFor("threads.recaps"),

  // Terminal
  terminalOpen: unbuiltFor("terminal.open"),
  terminalInput: unbuiltFor("terminal.input"),
  terminalResize: unbuiltFor("terminal.resize"),
  terminalClose: unbuiltFor("terminal.close"),
  terminalAck: unbuiltFor("terminal.ack"),

  // Environment
  environmentLogs: unbuiltFor("environment.logs"),
  environmentStatus: unbuiltFor("environment.status"),
  environmentStart: unbuiltFor("environment.start"),
  environmentStop: unbuiltFor("environment.stop"),
  environmentRestart: unbuiltFor("environment.restart"),
  environmentActivate: unbuiltFor("environment.activate"),
  environmentSummary: unbuiltFor("environment.summary"),

  // Code review
  reviewNextStep: unbuiltFor("review.nextStep"),
  reviewRun: unbuiltFor("review.run"),
  reviewSetModel: unbuiltFor("review.setModel"),

  // Goals and wake-ups
  goalsGet: unbuiltFor("goals.get"),
  goalsCommand: unbuiltFor("goals.command"),
  goalsApproveCriteria: unbuiltFor("goals.approveCriteria"),
  goalsAcceptCriterion: unbuiltFor("goals.acceptCriterion"),
  goalsDismiss: unbuiltFor("goals.dismiss"),
  goalsUpdate: unbuiltFor("goals.update"),
  wakeupsList: unbuiltFor("wakeups.list"),
  wakeupsCancel: unbuiltFor("wakeups.cancel"),

  // Delivery and directory threads
  deliveryCommits: unbuiltFor("delivery.commits"),
  deliveryCommitFiles: unbuiltFor("delivery.commitFiles"),
  deliveryCommitDiff: unbuiltFor("delivery.commitDiff"),
  deliveryCommitFileContent: unbuiltFor("delivery.commitFileContent"),
  deliveryState: unbuiltFor("delivery.state"),
  workspaceDirectoryStatus: unbuiltFor("workspace.directoryStatus"),
  workspaceDirectoryDiff: unbuiltFor("workspace.directoryDiff"),
  deliveryCommit: unbuiltFor("delivery.commit"),
  deliveryMerge: unbuiltFor("delivery.merge"),
  deliveryPush: unbuiltFor("delivery.push"),
  deliveryPullRequest: unbuiltFor("delivery.pullRequest"),
  deliverySyncPullRequests: unbuiltFor("delivery.syncPullRequests"),
  deliveryApply: unbuiltFor("delivery.apply"),
};
