import { join } from "node:path";
import type { StreamSpec } from "#ipc/streams.ts";
import { removeSessionTranscript } from "#lib/agent-engines/engine/claude-code/session-transcript.ts";
import { NO_MODEL_CHOSEN } from "#lib/agent-runs/payload/engine.ts";
import { EngineHost } from "#lib/desktop-agent/engine-host.ts";
import type { Log } from "#lib/log.ts";
import type { Port } from "#platform/types.ts";
import { CLAUDE_CODE_PREFIX } from "#shared/engines/claude-code-engine-id.ts";
import { KeyedQueue } from "#shared/keyed-queue.ts";
import { BackgroundWork } from "../base/background-work.ts";
import { quietLog } from "../base/log.ts";
import { FolderRemotes } from "../delivery/folder-remotes.ts";
import { createGitWriter } from "../delivery/git-writer.ts";
import type { GithubCli } from "../delivery/github-cli.ts";
import { createGithubCli } from "../delivery/github-cli.ts";
import type { Controller } from "../facade/controller.ts";
import { pricedUsageEvent } from "../pricing/run-costs.ts";
import { prepareApiRun } from "../providers/api/prepare-run.ts";
import type { LocalProviders } from "../providers/local-providers.ts";
import { localProviders } from "../providers/local-providers.ts";
import type { ApiKeys } from "../secrets/api-keys.ts";
import { withEnvironmentKeys } from "../secrets/api-keys.ts";
import { ThreadHistory } from "../storage/history/thread-history.ts";
import { withStoredMedia } from "../storage/media/tool-media.ts";
import { LocalWorkerControls } from "../storage/worker-controls.ts";
import { ActivityHub } from "../streams/activity-hub.ts";
import type { RunBus } from "../streams/run-bus.ts";
import { createSqliteRunBus } from "../streams/run-bus.ts";
import { finalMessage, readTranscript } from "../streams/run-reads.ts";
import { StreamPorts } from "../streams/stream-ports.ts";
import { ThreadMcpService } from "../thread-mcp/thread-mcp.ts";
import { COPY_THREAD, DirectoryThreadRefused } from "../workspace/folders/directory.ts";
import { directoryTarget, ThreadPlaces } from "../workspace/folders/places.ts";
import { AlertSender } from "./alerts/alert-sender.ts";
import { RunNotifier } from "./alerts/run-notifier.ts";
import { SideAnswers } from "./asides/side-answers.ts";
import { RunCoordinator } from "./coordinator/coordinator.ts";
import { QueuedPrompts } from "./coordinator/queued-prompts.ts";
import type { CoordinatorOptions, PreparationInput, RunWorkspace } from "./coordinator/services.ts";
import { Steering } from "./coordinator/steering.ts";
import { LocalWorkQueue } from "./coordinator/work-queue.ts";
import { ModelHelpers } from "./model-helpers.ts";
import type { ExecutionOptions } from "./options.ts";
import { EngineEnvironments } from "./preparation/engine-environments.ts";
import { loadLocalHistory } from "./preparation/load-history.ts";
import { RunPreparation } from "./preparation/run-preparation.ts";
import { ContainerRuntime } from "./sandboxes/container-runtime.ts";
import { RunSecrets, secretReceipts } from "./sandboxes/run-secrets.ts";
import { Starters } from "./sandboxes/starters.ts";
import { ThreadEnvironment } from "./sandboxes/thread-environment.ts";
import type { EngineServices, ModelServices } from "./services.ts";
import { recordRelayedUsage } from "./usage/relayed-usage.ts";
import { agentsOnApiKeyOf, recordRunCredential } from "./usage/run-credential.ts";
import { WorkerRuns } from "./usage/worker-runs.ts";

/** How the run side ends: "update" leaves engines and containers to the controller that comes next. */
export type CloseMode = "quit" | "update";

/**
 * The run side of the controller. It builds its services over the controller's stores, in the order in which they need
 * each other, and starts nothing by that. What a service needs of a later one is looked up when it is called.
 */
export class Execution {
  readonly controller: Controller;
  readonly log: Log;
  readonly background: BackgroundWork;
  readonly workQueue = new LocalWorkQueue();
  readonly bus: RunBus;
  readonly activity = new ActivityHub();
  readonly engine: EngineHost;
  readonly runtime: ContainerRuntime;
  readonly providers: LocalProviders;
  readonly helpers: ModelHelpers;
  readonly coordinator: RunCoordinator;
  readonly secrets: RunSecrets;
  readonly places: ThreadPlaces;
  readonly asides: SideAnswers;
  readonly steering: Steering;
  readonly queuedPrompts: QueuedPrompts;
  readonly workerControls: LocalWorkerControls;
  readonly threadMcp: ThreadMcpService;
  readonly folderRemotes: FolderRemotes;
  readonly githubCli: GithubCli;
  readonly starters: Starters;
  readonly environment: ThreadEnvironment;
  readonly streams: StreamPorts;
  readonly alerts: AlertSender;
  readonly notifier: RunNotifier;
  closeMode: CloseMode = "quit";
  /** Then nothing may write to the app data after the close. */
  closesForBackup = false;
  readonly #preparations = new KeyedQueue();
  #closed = false;

  constructor(controller: Controller, options: ExecutionOptions) {
    const { attachments, database, placeSources, projects, runs, threads } = controller;
    const { env, engineDir, repoRoot, capturePlaywrightDir, quitDrainMs, terminalRetryMs } = options;
    const { dataDir, installationId } = database;
    const log = quietLog(options.log);
    const { activity, workQueue } = this;
    this.controller = controller;
    this.log = log;
    this.background = new BackgroundWork(log);
    // Until the recoveries of the start have settled.
    workQueue.pause();
    const bus = createSqliteRunBus(database);
    this.bus = bus;
    const engine = new EngineHost({
      runsDir: join(dataDir, "engine-runs"),
      engineDir,
      repoRoot,
      // It also tells at each start what it found, which is no failure.
      log: (message, detail) => detail instanceof Error && log(message, detail),
    });
    this.engine = engine;
    const runtime = new ContainerRuntime({
      controller,
      env,
      dockerBinary: options.dockerBinary,
      imageRepository: options.imageRepository,
      engineBundle: () => engine.bundle(),
      changed: (threadId) => this.#closed || activity.change(threadId),
      terminalsClosed: (threadId) => this.sandboxIdle(threadId),
      environmentOnDemand: options.environmentOnDemand,
      idleSleepMs: options.idleSleepMs,
      caddyBinary: options.caddyBinary,
      log,
    });
    this.runtime = runtime;
    const { sandboxes } = runtime;
    const ensureImage = (onProgress = (_label: string) => {}) => runtime.images.ensureForRun(onProgress);
    const environments = new EngineEnvironments({
      env,
      docker: runtime.docker,
      engineDir,
      dataDir,
      capturePlaywrightDir,
      log,
    });
    const apiKeys = options.apiKeyEnv
      ? withEnvironmentKeys(controller.apiCredentials, options.apiKeyEnv)
      : controller.apiCredentials;
    const providers = localProviders({
      stores: controller,
      dataDir,
      env,
      apiKeys,
      log,
      modules: options.providers,
      ollamaBaseUrl: options.ollamaBaseUrl,
    });
    this.providers = providers;
    const history = new ThreadHistory({
      database,
      attachments,
      transcript: (runId) => readTranscript(bus, runId),
      log,
    });
    const models = options.models ?? this.#localModels(apiKeys, environments, options.homeAgentsDirs ?? []);
    const { ollamaBaseUrl } = options;
    const { registry } = providers;
    const helpers = new ModelHelpers({ controller, registry, apiKeys, env, ollamaBaseUrl, bus, activity, log });
    this.helpers = helpers;

    const workers = new WorkerRuns({
      runs,
      usage: controller.usage,
      artifacts: controller.artifacts,
      agentsOnApiKey: (runId) => controller.pricing.agentsOnApiKey(runId),
      installationId,
      log,
      changed: (threadId, runId) => activity.change(threadId, runId),
    });
    const engineServices: EngineServices = {
      workQueue,
      database,
      runs,
      bus,
      activity,
      engine,
      installationId,
      log,
      async beforeStart(run) {
        controller.spend.assertCanStart(run.intent.engineId ?? "");
        await models.beforeStart?.(run);
      },
      recordUsage: (runId, receipt) => recordRelayedUsage(controller.usage, runId, receipt, workers),
      recordCredential: (runId, { gate, workers, ...use }) =>
        recordRunCredential(controller.usage, runId, {
          ...use,
          provider: gate.provider,
          agentsOnApiKey: agentsOnApiKeyOf([gate, ...workers]),
          installationId,
        }),
      pricedEvent: (runId, event) => pricedUsageEvent(controller.pricing, runId, event, log),
      engineEnvironment: (start) => environments.compose(start),
    };
    const coordinator = new RunCoordinator({
      ...models,
      ...engineServices,
      threads,
      externalizeMedia: (event, run) => withStoredMedia(event, run, { media: controller.runMedia, log }),
      workspace: (threadId, options) => this.#workspace(threadId, options),
      directory: (threadId) => this.#directory(threadId),
      ensureImage,
      toolchain: (threadId, onProgress) => runtime.projectImages.awaitToolchain(threadId, onProgress),
      sandbox: {
        ensure: (workspace, hooks) => runtime.ensureForRun(workspace, hooks),
        resetProcesses: (workspaceId) => sandboxes.resetProcesses(workspaceId),
      },
      apps: {
        toolsForRun: (step) => sandboxes.toolsForRun(step, () => step.onWork()),
        servicesForRun: (step) => sandboxes.servicesForRun(step, () => step.onWork()),
        forRun: (step) => sandboxes.forRun(step, (work) => step.onWork(work)),
      },
      threadIdle: (threadId) => this.sandboxIdle(threadId),
      attachments: (runId) => attachments.forRun(runId),
      threadMcp: (runId) => this.threadMcp.grant(runId),
      releaseThreadMcp: (runId) => this.threadMcp.revoke(runId),
      prepare: (input, sandbox) => this.#prepare(input, () => models.prepare(input, sandbox)),
      classification: helpers.classification,
      secretReceipts,
      indexRun: (runId) => history.indexRun(runId),
      runEnded: (runId, { sessionModel }) => {
        helpers.historyFold.request(runId);
        if (sessionModel) this.#rememberClaudeAlias(runId, sessionModel);
      },
      forgetSession: (sessionId) => removeSessionTranscript(sessionId, env),
      promptWithdrawn: (runId) => controller.goals.withdraw(runId),
      ...(quitDrainMs !== undefined && { quitDrainMs }),
      ...(terminalRetryMs && { terminalRetryMs }),
    });
    this.coordinator = coordinator;
    this.environment = new ThreadEnvironment({ controller, runtime, activity, log });
    this.secrets = new RunSecrets({
      controller,
      answer: (...given) => coordinator.answer(...given),
      sandboxes,
      background: this.background,
    });
    this.places = new ThreadPlaces(placeSources, {
      assertGrant: (projectId) => projects.assertGrant(projectId),
      prepareWorkspace: (threadId) => controller.prepareWorkspace(threadId),
      runImage: ensureImage,
      sandbox: { ensure: (workspace) => runtime.ensureForAside(workspace) },
    });

    this.asides = new SideAnswers({
      controller,
      engineServices,
      places: this.places,
      models,
      assertEngine: () => this.#assertEngine(),
      background: this.background,
      threadMcp: (runId) => this.threadMcp.grant(runId),
      releaseThreadMcp: (runId) => this.threadMcp.revoke(runId),
    });
    this.steering = new Steering({ runs, engine, bus, coordinator, log });
    this.queuedPrompts = new QueuedPrompts({
      runs,
      attachments,
      changed: (threadId) => activity.change(threadId),
      kick: (threadId) => coordinator.kick(threadId),
      signalWaiting: (threadId) => this.background.track(this.steering.signalWaiting(threadId, { again: true })),
      log,
    });
    this.workerControls = new LocalWorkerControls(database);
    this.threadMcp = new ThreadMcpService({
      controller,
      history,
      workerControls: this.workerControls,
      changed: (threadId, runId) => activity.change(threadId, runId),
      publish: (runId, event) => bus.publish(runId, event),
      scriptsDir: engineDir,
      sandbox: sandboxes,
      reviveSandbox: (threadId) => runtime.reviveForRun(threadId),
      images: {
        latestBuild: (projectId) => runtime.projectImages.latestBuild(projectId),
        rebuild: async (projectId) => {
          const hasImages = await runtime.projectImages.hasImages(projectId);
          if (hasImages) this.background.track(runtime.projectImages.prebuild(projectId));
          return hasImages;
        },
      },
      log,
    });
    this.githubCli = createGithubCli({ env });
    this.folderRemotes = new FolderRemotes({
      controller,
      git: createGitWriter({ env }),
      pulled: (projectId) => this.background.track(runtime.projectImages.prebuild(projectId)),
    });
    this.starters = new Starters({
      controller,
      environments: {
        isReady: (project) => runtime.projectImages.isReady(project),
        start: (threadId) => sandboxes.start(threadId),
      },
      background: this.background,
      changed: (threadId) => activity.change(threadId),
      log,
    });
    const { notifications, settings } = controller;
    this.alerts = new AlertSender({ notifications, settings, deliver: options.showNotification, log });
    this.notifier = new RunNotifier({
      database,
      runs,
      notifications,
      activity,
      alerts: this.alerts,
      log,
      finalMessage: (run) => finalMessage(bus, run),
    });
    this.streams = new StreamPorts({
      bus,
      activity,
      runs: {
        threadExists: (threadId) =>
          database.sqlite.prepare("SELECT 1 FROM threads WHERE id = ?").get(threadId) !== undefined,
        runsForThread: (threadId) => runs.listAllForThread(threadId),
        run: (runId) => runs.find(runId),
      },
      terminal: (sessionId, signal) => runtime.terminals.output(sessionId, signal),
    });
  }

  /** From the first `close` on nothing new begins. */
  get closed(): boolean {
    return this.#closed;
  }

  /** Nobody works in the thread's sandbox now, which lets it take what had to wait. */
  sandboxIdle(threadId: string): void {
    if (!this.#closed) this.background.track(this.runtime.sandboxes.sandboxIdle(threadId));
  }

  assertOpen(): void {
    if (this.#closed) throw new Error("Tarnwick is closing.");
  }

  /** Stops a run of any kind; one that has ended stays as it is. A working one may end only a while after. */
  cancelRun(runId: string): Promise<{ ok: boolean }> {
    return this.asides.cancel(runId) ?? this.coordinator.cancel(runId);
  }

  /** Serves the stream until the port closes or nothing more can come. What fails in it is told on the port. */
  openStream(port: Port, spec: StreamSpec): void {
    if (this.#closed) this.streams.refuse(port);
    else void this.streams.serve(port, spec);
  }

  /**
   * Refuses while anything runs or waits. Otherwise it makes ready to quit, and gives a check for after the close, which
   * fails while a container may still write to the app data.
   */
  prepareBackupShutdown(): () => Promise<void> {
    const { active, waiting } = this.workQueue.status();
    const isBusy = this.background.isBusy || this.coordinator.activeRuns().length > 0;
    if (isBusy || active.length > 0 || waiting.length > 0)
      throw new Error("Wait for runs and environment preparation to finish before backing up or restoring app data.");
    this.closeMode = "quit";
    this.closesForBackup = true;
    return this.runtime.backupQuiescenceCheck();
  }

  /** Lets nothing new begin. False when that was so already. */
  stopTaking(): boolean {
    const isFirst = !this.#closed;
    this.#closed = true;
    return isFirst;
  }

  async #workspace(
    threadId: string,
    { onCopy, resume }: Parameters<CoordinatorOptions["workspace"]>[1],
  ): Promise<RunWorkspace> {
    const { controller } = this;
    const source = this.#sourceOf(threadId);
    let copied = false;
    const { id, hostPath } = await controller.prepareWorkspace(threadId, {
      onCopy() {
        copied = true;
        onCopy(source);
      },
    });
    if (!copied && !resume) await controller.refreshEnvFiles(threadId);
    return { id, hostPath, copied, source };
  }

  #sourceOf(threadId: string): RunWorkspace["source"] {
    const { projects, threads } = this.controller;
    try {
      return projects.grant(threads.get(threadId).projectId).kind === "folder" ? "folder" : "repository";
    } catch {
      return "repository"; // Only a label depends on it.
    }
  }

  async #directory(threadId: string) {
    const place = await this.places.directory(threadId);
    if (!place) throw new DirectoryThreadRefused(COPY_THREAD.folder);
    return directoryTarget(place);
  }

  /** What runs get from the models of this machine. */
  #localModels(apiKeys: ApiKeys, environments: EngineEnvironments, homeAgentsDirs: readonly string[]): ModelServices {
    const { bus, controller, log, providers } = this;
    const { attachments, database, prices, runs, spend } = controller;
    const preparation = new RunPreparation({
      controller,
      registry: providers.registry,
      docker: this.runtime.docker.run,
      async apiRun(engineId) {
        spend.assertCanStart(engineId);
        return prepareApiRun(engineId, {
          credentials: apiKeys,
          model: (provider, modelId) => prices.apiModel(provider, modelId),
          ownModel: (engineId) => providers.registry.resolve(engineId),
          env: environments.source,
        });
      },
      homeAgentsDirs,
      engineEnvironment: (start) => environments.compose(start),
      log,
    });
    return {
      gate: async (engineId) =>
        engineId ? providers.registry.gate(engineId) : { ok: false, message: NO_MODEL_CHOSEN },
      priorRuns: async ({ id, threadId }) =>
        (await loadLocalHistory({ database, runs, bus, attachments, log }, { threadId, beforeRunId: id })) ?? {},
      prepare: (input, sandbox) => preparation.prepare(input, sandbox),
    };
  }

  /** Claude Code says only in a run which model an alias stands for. */
  #rememberClaudeAlias(runId: string, model: string): void {
    const { engineId = "" } = this.controller.runs.get(runId).intent;
    if (!engineId.startsWith(CLAUDE_CODE_PREFIX)) return;
    this.providers.names.observeClaude(engineId.slice(CLAUDE_CODE_PREFIX.length), model);
  }

  /**
   * Runs that work in one copy are prepared one after another: the preparation of a run that was stopped goes on to its
   * end, and no later run may touch the copy before that.
   */
  #prepare<Prepared>({ threadId }: PreparationInput, prepare: () => Promise<Prepared>): Promise<Prepared> {
    const copy = this.controller.workspaces.forThread(threadId)?.id ?? threadId;
    return this.#preparations.run(copy, () => {
      this.#assertEngine();
      return prepare();
    });
  }

  #assertEngine(): void {
    const { state, message } = this.engine.bundle();
    if (state === "missing") throw new Error(message);
    if (state === "stale") this.log(message);
  }
}
