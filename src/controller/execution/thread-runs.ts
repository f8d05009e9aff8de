import { KeyedQueue } from "#shared/keyed-queue.ts";
import type { BackgroundWork } from "../base/background-work.ts";
import type { Controller } from "../facade/controller.ts";
import type { ThreadHistory } from "../storage/history/thread-history.ts";
import { leftBehind } from "../workspace/copies/left-behind.ts";
import { RunCoordinator } from "./coordinator/coordinator.ts";
import { QueuedPrompts } from "./coordinator/queued-prompts.ts";
import type { CoordinatorOptions, PreparationInput, RunWorkspace } from "./coordinator/services.ts";
import { Steering } from "./coordinator/steering.ts";
import type { LocalModels } from "./local-models.ts";
import type { ContainerRuntime } from "./sandboxes/container-runtime.ts";
import { secretReceipts } from "./sandboxes/run-secrets.ts";
import type { EngineServices } from "./services.ts";

type ThreadRunsOptions = Required<
  Pick<CoordinatorOptions, "directory" | "releaseThreadMcp" | "threadMcp" | "whyNotNow">
> &
  Pick<CoordinatorOptions, "quitDrainMs" | "terminalRetryMs"> & {
    controller: Pick<
      Controller,
      | "attachments"
      | "goals"
      | "holds"
      | "prepareWorkspace"
      | "projects"
      | "refreshEnvFiles"
      | "runs"
      | "threads"
      | "wakeups"
      | "workspaces"
    >;
    engineServices: EngineServices;
    models: LocalModels;
    runtime: ContainerRuntime;
    history: ThreadHistory;
    background: BackgroundWork;
    /** Has the thread's copy go on from where its work is by now, and answers what is new there. Never fails. */
    catchUp(threadId: string): Promise<string | null>;
    /** Fails while the engine's program is missing. */
    assertEngine(): void;
    /** A run waits for the person's answer. */
    questionAsked(): void;
    /** A run has ended, and the thread's next one has not started. */
    runEnded(runId: string): void;
  };

/** The threads' own runs: their course from the queue to the end, and what the person does with them meanwhile. */
export class ThreadRuns {
  readonly coordinator: RunCoordinator;
  readonly steering: Steering;
  readonly queuedPrompts: QueuedPrompts;
  readonly #options: ThreadRunsOptions;
  readonly #preparations = new KeyedQueue();
  /** By thread, what came into its copy before the run that is being prepared. */
  readonly #news = new Map<string, string | null>();
  /** Threads whose next run has to hear that its copy was made anew. */
  readonly #renewed = new Set<string>();

  constructor(options: ThreadRunsOptions) {
    const { background, controller, engineServices, history, models, quitDrainMs, runtime, terminalRetryMs } = options;
    const { attachments, goals, runs, threads, wakeups } = controller;
    const { activity, bus, engine, log } = engineServices;
    const { helpers, services } = models;
    const { projectImages, sandboxes } = runtime;
    this.#options = options;
    const coordinator = new RunCoordinator({
      ...services,
      ...engineServices,
      threads,
      holds: controller.holds,
      workspace: (threadId, how) => this.#workspace(threadId, how),
      copyOf: (threadId) => controller.workspaces.forThread(threadId),
      directory: options.directory,
      ensureImage: (onProgress) => runtime.images.ensureForRun(onProgress),
      toolchain: (threadId, onProgress) => projectImages.awaitToolchain(threadId, onProgress),
      sandbox: {
        ensure: (workspace, hooks) => runtime.ensureForRun(workspace, hooks),
        resetProcesses: (workspaceId) => sandboxes.resetProcesses(workspaceId),
      },
      apps: {
        toolsForRun: (step) => sandboxes.toolsForRun(step, () => step.onWork()),
        servicesForRun: (step) => sandboxes.servicesForRun(step, () => step.onWork()),
        forRun: (step) => sandboxes.forRun(step, (work) => step.onWork(work)),
      },
      whyNotNow: options.whyNotNow,
      attachments: (runId) => attachments.forRun(runId),
      threadMcp: options.threadMcp,
      releaseThreadMcp: options.releaseThreadMcp,
      prepare: (input, sandbox) =>
        this.#prepare(input, async () => {
          const { threadId } = input;
          const projectNews = this.#news.get(threadId) ?? undefined;
          const endedWait = wakeups.endedBy({ id: input.runId, threadId })?.reason;
          const copyRenewed = this.#renewed.has(threadId);
          const prepared = await services.prepare({ ...input, endedWait, projectNews, copyRenewed }, sandbox);
          this.#renewed.delete(threadId);
          return prepared;
        }),
      classification: helpers.classification,
      secretReceipts,
      questionAsked: options.questionAsked,
      indexRun: (runId) => history.indexRun(runId),
      runEnded(runId, { sessionModel }) {
        helpers.historyFold.request(runId);
        if (sessionModel) models.rememberAlias(runs.get(runId).intent.engineId ?? "", sessionModel);
        options.runEnded(runId);
      },
      promptWithdrawn: (runId) => goals.withdraw(runId),
      quitDrainMs,
      terminalRetryMs,
    });
    this.coordinator = coordinator;
    this.steering = new Steering({
      runs,
      engine,
      bus,
      coordinator,
      seesPictures: (engineId) => models.providers.registry.resolve(engineId)?.vision !== false,
      log,
    });
    this.queuedPrompts = new QueuedPrompts({
      runs,
      attachments,
      cancel: (runId) => coordinator.cancel(runId),
      changed: (threadId) => activity.change(threadId),
      kick: (threadId) => coordinator.kick(threadId),
      signalWaiting: (threadId) => background.track(this.steering.signalWaiting(threadId, { again: true })),
      log,
    });
  }

  async #workspace(
    threadId: string,
    { onCopy, resume }: Parameters<CoordinatorOptions["workspace"]>[1],
  ): Promise<RunWorkspace> {
    const { controller } = this.#options;
    const source = this.#sourceOf(threadId);
    let copied = false;
    const { id, hostPath, checkpoint } = await controller.prepareWorkspace(threadId, {
      onCopy() {
        copied = true;
        onCopy(source);
      },
    });
    if (!resume) this.#news.set(threadId, await this.#options.catchUp(threadId));
    if (!copied && !resume) await controller.refreshEnvFiles(threadId);
    const isFirst = !controller.runs.listForThread(threadId).some(({ startedAt }) => startedAt !== null);
    const renewed = copied && !isFirst;
    if (renewed) this.#renewed.add(threadId);
    return { id, hostPath, copied, renewed, source, leftBehind: isFirst && checkpoint ? leftBehind(checkpoint) : null };
  }

  #sourceOf(threadId: string): RunWorkspace["source"] {
    const { projects, threads } = this.#options.controller;
    try {
      return projects.grant(threads.get(threadId).projectId).kind === "folder" ? "folder" : "repository";
    } catch {
      return "repository"; // Only a label depends on it.
    }
  }

  /**
   * Runs that work in one copy are prepared one after another: the preparation of a run that was stopped goes on to its
   * end, and no later run may touch the copy before that.
   */
  #prepare<Prepared>({ threadId }: PreparationInput, prepare: () => Promise<Prepared>): Promise<Prepared> {
    const { assertEngine, controller } = this.#options;
    const copy = controller.workspaces.forThread(threadId)?.id ?? threadId;
    return this.#preparations.run(copy, () => {
      assertEngine();
      return prepare();
    });
  }
}
