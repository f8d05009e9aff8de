/*
 * Builds the table of operations that need the run side, the `Execution` that holds runs,
 * terminals, environments and models. Each entry pairs an input check with a handler, which picks
 * the service it needs from the execution and passes the checked fields on. Entries made with
 * `forWindow` and `whileOpen` are tied to a window operation by its name, while `executionEntry`
 * is given its schema here. Input is checked before the run side is asked for, so a bad request is
 * rejected even where no run side exists. Handlers with nothing to tell answer null.
 */
import { z } from "zod";
import type { ExecutionOperation } from "#ipc/controller-operations.ts";
import { operations as windowOperations } from "#ipc/operations.ts";
import { runAnswerSchema } from "#ipc/runs.ts";
import { saveRunSandboxSecretInput } from "#ipc/sandbox-secrets.ts";
import { uuidSchema } from "#shared/ids.ts";
import { NARRATION_VOICES } from "#shared/product/narration.ts";
import { MAX_RUN_ATTACHMENTS } from "#shared/product/prompt-attachment-limits.ts";
import { githubCliStatus } from "../delivery/github-cli.ts";
import { runQueueStatus } from "../execution/coordinator/run-queue-status.ts";
import { goalOperations } from "../execution/goal-operations.ts";
import { openTerminal } from "../execution/open-terminal.ts";
import { prepareRuntimeImage } from "../execution/prepare-runtime-image.ts";
import { toolResult, transcriptProbes } from "../streams/run-reads.ts";
import { threadFolderDiff, threadFolderStatus } from "../workspace/folders/folder-reads.ts";
import { databaseOperations } from "./databases.ts";
import { deliveryOperations } from "./delivery.ts";
import type { OperationEntry } from "./entry.ts";
import { entry, executionEntry, forWindow, noInput, whileOpen } from "./entry.ts";
import { reviewOperations } from "./review.ts";
import { wakeupOperations } from "./wakeups.ts";

/**
 * Counted in string length and inclusive: a token of 500 characters passes and one of 501 is
 * refused before the coordinator sees it. The error text is built from the same constant, so the
 * two cannot drift apart.
 */
const MAX_TOKEN = 500;
/**
 * Shared by `contextualAsk` and `resolveModel`: 300 characters pass, while 301 or an empty string
 * fail. `generateShellCommand` declares an `engineId` check of its own, so a change here does not
 * reach it.
 */
const engineId = z.string().min(1).max(300);
/**
 * Strict, so a request with any other field is refused. `answerRun` extends it with the answer and
 * stays strict.
 */
const run = z.strictObject({ runId: uuidSchema });

/**
 * The `Record` type makes the compiler demand an entry for each `ExecutionOperation`, including
 * those that come in through the spreads below. A spread replaces an earlier entry of the same
 * key, so keys must stay distinct between the groups. `streamsAvailable` uses plain `entry`
 * because it has to answer without a run side: it reports false when the execution is null, where
 * the other kinds of entry here fail. The three environment controls share one method and differ
 * only in the verb they pass.
 */
export const runSideOperations: Record<ExecutionOperation, OperationEntry> = {
  // New threads, and folders against their remotes
  starterReady: forWindow("threads.starterReady", ({ environments }, project) => environments.starters.ready(project)),
  createStarter: whileOpen("threads.createStarter", ({ environments }, request) =>
    environments.starters.create(request),
  ),
  projectSyncStatus: whileOpen("projects.syncStatus", ({ folderRemotes }, request) => folderRemotes.status(request)),
  projectPull: whileOpen("projects.pull", ({ folderRemotes }, request) => folderRemotes.pull(request)),

  // Runs, answers and steering
  cancelRun: executionEntry(run, async (execution, { runId }) => {
    // Runs named by `runStopped` are cancelled first, one after another, and the requested run
    // last. If one of these cancels throws, the loop ends and the requested run is not reached.
    // With an empty list only the requested run is cancelled.
    for (const id of execution.controller.tarn.runStopped(runId)) await execution.cancelRun(id);
    // The caller gets the answer for the run it asked about; the results of the cancels above are
    // dropped.
    return execution.cancelRun(runId);
  }),
  repeatRun: whileOpen("runs.repeat", ({ controller }, { runId }) => ({ runId: controller.repeat(runId) })),
  answerRun: executionEntry(
    run.extend({
      answer: runAnswerSchema.refine(
        ({ token }) => token.length <= MAX_TOKEN,
        `A token has at most ${MAX_TOKEN} characters.`,
      ),
    }),
    async ({ threadRuns }, { runId, answer }) => {
      // Awaited so that a refusal by the coordinator reaches the caller as an error. Without the
      // await, null would be answered before the outcome is known.
      await threadRuns.coordinator.answer(runId, answer);
      return null;
    },
  ),
  saveRunSandboxSecret: executionEntry(saveRunSandboxSecretInput, (execution, secret) => {
    // Comes before the save, so that if it throws, nothing has been stored. `executionEntry` is
    // given a schema and no window name, and the handler makes this check itself, as
    // `contextualAsk` and `voiceSample` do.
    execution.assertOpen();
    return execution.environments.secrets.save(secret);
  }),
  sandboxSecretContext: forWindow("runs.sandboxSecretContext", ({ environments }, question) =>
    environments.secrets.context(question),
  ),
  previewBrowserAck: forWindow("runs.previewBrowserAck", async ({ agentTools }, acknowledgement) => {
    // A failed acknowledgement has to reach the window, hence the await; what the call resolves to
    // is dropped in favour of null.
    await agentTools.previewCommands.acknowledge(acknowledgement);
    return null;
  }),
  previewBrowserResult: forWindow("runs.previewBrowserResult", async ({ agentTools }, result) => {
    // Same pattern as the acknowledgement: wait for the result to be taken in, then answer null.
    await agentTools.previewCommands.finish(result);
    return null;
  }),
  runTranscripts: forWindow("conversation.transcripts", ({ controller }, { threadId, runIds }) =>
    transcriptProbes(controller.runs, threadId, runIds),
  ),
  toolResult: forWindow("conversation.toolResult", ({ bus }, { runId, toolCallId }) =>
    toolResult(bus, runId, toolCallId),
  ),
  activeRuns: executionEntry(noInput, ({ threadRuns }) => threadRuns.coordinator.activeRuns()),
  runQueueStatus: executionEntry(noInput, ({ controller, workQueue }) =>
    runQueueStatus(controller.database, workQueue),
  ),
  contextualAsk: executionEntry(
    windowOperations["runs.contextualAsk"].request.extend({
      engineId: engineId.optional(),
      attachments: z.array(z.unknown()).max(MAX_RUN_ATTACHMENTS).optional(),
      contextualFollowupOfRunId: uuidSchema.nullable().optional(),
    }),
    (execution, question) => {
      // Asked before the question is handed over, so a throw here means that no aside was begun.
      // By then the schema has already limited the number of attachments and the length of the
      // engine id.
      execution.assertOpen();
      return execution.asides.contextualAsks.ask(question);
    },
  ),
  sendWorkerControl: whileOpen("runs.workerControl", ({ agentTools }, { queryId, control }) =>
    agentTools.workerControls.enqueue(queryId, control),
  ),
  listWorkerControls: forWindow("runs.workerControls", ({ agentTools }, { queryId }) =>
    agentTools.workerControls.list(queryId),
  ),
  acceptSteeringNow: whileOpen("runs.acceptSteeringNow", ({ threadRuns }, { queryId }) =>
    threadRuns.steering.acceptNow(queryId),
  ),
  backgroundWaiting: whileOpen("runs.backgroundWaiting", ({ threadRuns }, { runId }) =>
    threadRuns.steering.backgroundWaiting(runId),
  ),
  holdQueuedPrompt: whileOpen("runs.holdQueuedPrompt", ({ threadRuns }, { queryId }) =>
    threadRuns.queuedPrompts.hold(queryId),
  ),
  renewQueuedPromptHold: forWindow("runs.renewQueuedPromptHold", ({ threadRuns }, { queryId, holdToken }) =>
    threadRuns.queuedPrompts.renew(queryId, holdToken),
  ),
  releaseQueuedPrompt: forWindow("runs.releaseQueuedPrompt", ({ threadRuns }, { queryId, holdToken }) =>
    threadRuns.queuedPrompts.release(queryId, holdToken),
  ),
  updateQueuedPrompt: whileOpen("runs.updateQueuedPrompt", ({ threadRuns }, { queryId, holdToken, prompt }) =>
    threadRuns.queuedPrompts.update(queryId, holdToken, prompt),
  ),
  deleteQueuedPrompt: whileOpen("runs.deleteQueuedPrompt", ({ threadRuns }, { queryId, holdToken }) =>
    threadRuns.queuedPrompts.remove(queryId, holdToken),
  ),
  moveQueuedPrompt: whileOpen("runs.moveQueuedPrompt", ({ threadRuns }, { queryId, queueIntent }) =>
    threadRuns.queuedPrompts.move(queryId, queueIntent),
  ),

  // Providers, runtime, classifier and streams
  providerUsage: forWindow("provider.usage", ({ models }, request) =>
    models.providers.operations.providerUsage(request),
  ),
  providerStatus: forWindow("provider.status", ({ models }, request) =>
    models.providers.operations.providerStatus(request),
  ),
  githubCliStatus: executionEntry(noInput, ({ githubCli }) => githubCliStatus(githubCli)),
  startProvider: executionEntry(
    z.strictObject({ provider: z.enum(["codex", "claude", "ollama"]) }),
    ({ models }, request) => models.providers.operations.startProvider(request),
  ),
  allowApiKey: forWindow("provider.allowApiKey", ({ models }, request) =>
    models.providers.operations.allowApiKey(request),
  ),
  resolveModel: executionEntry(z.strictObject({ engineId }), ({ models }, request) =>
    models.providers.registry.resolve(request.engineId),
  ),
  runtimeStatus: forWindow("runtime.status", ({ runtime }, request) => runtime.images.status(request)),
  prepareRuntimeImage: whileOpen("runtime.prepareImage", (execution) => prepareRuntimeImage(execution)),
  setCloseMode: executionEntry(z.strictObject({ mode: z.enum(["quit", "update"]) }), (execution, { mode }) => {
    // Only records the mode on the shared execution and closes nothing. The schema admits just
    // `quit` and `update`, so whoever reads the field later finds no other value from this
    // operation, and the last call wins.
    execution.closeMode = mode;
    return null;
  }),
  streamsAvailable: entry(noInput, (_controller, _input, execution) => ({ available: execution !== null })),
  classifierStatus: forWindow("classifier.status", ({ models }, request) => models.helpers.selection.status(request)),
  generateShellCommand: executionEntry(
    z.strictObject({ engineId: z.string().min(1), request: z.string().trim().min(1) }),
    ({ models }, request) => models.helpers.shellCommands.generate(request),
  ),
  selectClassifier: forWindow("classifier.select", ({ models }, { engineId }) =>
    models.helpers.selection.select(engineId),
  ),
  threadRecaps: forWindow("threads.recaps", ({ controller: { artifacts } }, { threadId }) =>
    artifacts.recapHistory(threadId).map(({ runId, text, savedAt }) => ({ id: runId, text, createdAt: savedAt })),
  ),
  voiceSample: executionEntry(z.strictObject({ voice: z.enum(NARRATION_VOICES) }), (execution, { voice }) => {
    // Must precede the sample, so that a throw leaves no narration work started.
    execution.assertOpen();
    return execution.agentTools.video.sample(voice);
  }),

  // Terminal
  terminalOpen: forWindow("terminal.open", openTerminal),
  terminalIsAtWork: forWindow("terminal.isAtWork", async ({ runtime }, { threadId }) => ({
    atWork: await runtime.terminals.isAtWork(threadId),
  })),
  terminalInput: forWindow("terminal.input", ({ runtime }, { sessionId, data }) => {
    // Nothing is awaited here: null says that the data was handed to the terminal, not that the
    // shell has acted on it.
    runtime.terminals.write(sessionId, data);
    return null;
  }),
  terminalResize: forWindow("terminal.resize", async ({ runtime }, { sessionId, cols, rows }) => {
    // Unlike input, a resize is awaited, so the window hears back once it is done and learns of a
    // failure.
    await runtime.terminals.resize(sessionId, cols, rows);
    return null;
  }),
  terminalClose: forWindow("terminal.close", ({ runtime }, { sessionId }) => {
    // Addresses the session by `sessionId`, as input, resize and acknowledgement do;
    // `terminalIsAtWork` asks by thread instead.
    runtime.terminals.close(sessionId);
    return null;
  }),
  terminalAck: forWindow("terminal.ack", ({ runtime }, { sessionId, bytes }) => {
    // Passes on the byte count that the window reports for this session; the handler does no sums
    // of its own.
    runtime.terminals.acknowledge(sessionId, bytes);
    return null;
  }),

  // Environment
  environmentLogs: forWindow("environment.logs", ({ environments }, request) => environments.ofThread.logs(request)),
  environmentStatus: forWindow("environment.status", ({ environments }, request) =>
    environments.ofThread.status(request),
  ),
  environmentStart: whileOpen("environment.start", ({ environments }, request) =>
    environments.ofThread.control("start", request),
  ),
  environmentStop: whileOpen("environment.stop", ({ environments }, request) =>
    environments.ofThread.control("stop", request),
  ),
  environmentRestart: whileOpen("environment.restart", ({ environments }, request) =>
    environments.ofThread.control("restart", request),
  ),
  environmentActivate: whileOpen("environment.activate", ({ environments }, request) =>
    environments.ofThread.activate(request),
  ),
  environmentSummary: forWindow("environment.summary", ({ environments }, request) =>
    environments.ofThread.summary(request),
  ),

  // Goals and wake-ups
  goalsGet: forWindow("goals.get", (execution, { threadId, progressOnly }) =>
    goalOperations(execution).get(threadId, progressOnly),
  ),
  goalsCommand: whileOpen("goals.command", (execution, { threadId, args }) =>
    goalOperations(execution).command(threadId, args),
  ),
  goalsApproveCriteria: whileOpen("goals.approveCriteria", (execution, approval) =>
    goalOperations(execution).approveCriteria(approval),
  ),
  goalsAcceptCriterion: forWindow("goals.acceptCriterion", (execution, criterion) =>
    goalOperations(execution).acceptCriterion(criterion),
  ),
  goalsDismiss: forWindow("goals.dismiss", (execution, { goalId }) => goalOperations(execution).dismiss(goalId)),
  goalsUpdate: forWindow("goals.update", (execution, settings) => goalOperations(execution).update(settings)),
  ...wakeupOperations,

  // Databases, reviews, delivery and directory threads
  ...databaseOperations,
  ...reviewOperations,
  ...deliveryOperations,
  workspaceDirectoryStatus: forWindow("workspace.directoryStatus", ({ places }, { threadId }) =>
    threadFolderStatus(places, threadId),
  ),
  workspaceDirectoryDiff: forWindow("workspace.directoryDiff", ({ places }, { threadId, ...options }) =>
    threadFolderDiff(places, threadId, options),
  ),
};
