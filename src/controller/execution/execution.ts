import { join } from "node:path";
import type { StreamSpec } from "#ipc/streams.ts";
import { EngineHost } from "#lib/desktop-agent/engine-host.ts";
import type { Log } from "#lib/log.ts";
import type { Port } from "#platform/types.ts";
import { threadIdOfSubject } from "#shared/notifications/subjects.ts";
import { BackgroundWork } from "../base/background-work.ts";
import { quietLog } from "../base/log.ts";
import type { Holder } from "../base/thread-holds.ts";
import { AutomaticDelivery } from "../delivery/automatic.ts";
import { FolderRemotes } from "../delivery/folder-remotes.ts";
import { createGitWriter } from "../delivery/git-writer.ts";
import type { GithubCli } from "../delivery/github-cli.ts";
import { createGithubCli } from "../delivery/github-cli.ts";
import { LocalDelivery } from "../delivery/local-delivery.ts";
import type { Controller } from "../facade/controller.ts";
import { Github } from "../github/github.ts";
import { ThreadHistory } from "../storage/history/thread-history.ts";
import { ActivityHub } from "../streams/activity-hub.ts";
import type { RunBus } from "../streams/run-bus.ts";
import { createSqliteRunBus } from "../streams/run-bus.ts";
import { finalMessage, readTranscript } from "../streams/run-reads.ts";
import { StreamPorts } from "../streams/stream-ports.ts";
import { COPY_THREAD, DirectoryThreadRefused } from "../workspace/folders/directory.ts";
import { directoryTarget, ThreadPlaces } from "../workspace/folders/places.ts";
import { AgentTools } from "./agent-tools.ts";
import type { Alert } from "./alerts/alert-sender.ts";
import { Alerts } from "./alerts/alerts.ts";
import { SideAnswers } from "./asides/side-answers.ts";
import { COMMIT_STAGE_LABEL, LocalCommitStage } from "./commit-stage.ts";
import { LocalWorkQueue } from "./coordinator/work-queue.ts";
import { CutOffRuns } from "./cut-off-runs.ts";
import { engineServices } from "./engine-services.ts";
import { GOAL_STAGE_LABEL, LocalGoalStage } from "./goal-stage.ts";
import { LocalModels } from "./local-models.ts";
import type { ExecutionOptions } from "./options.ts";
import { RunSkills } from "./preparation/run-skills.ts";
import { Readiness } from "./readiness.ts";
import { LocalReviewStage, REVIEW_STAGE_LABEL } from "./review-stage.ts";
import { ContainerRuntime } from "./sandboxes/container-runtime.ts";
import { Environments } from "./sandboxes/environments.ts";
import { StageEngine } from "./stage-engine.ts";
import { TarnScheduler } from "./tarn/tarn-scheduler.ts";
import { TarnTurns } from "./tarn/tarn-turns.ts";
import { ThreadRuns } from "./thread-runs.ts";
import { ForumTurns } from "./turns/forum-turns.ts";
import { ThreadWakeupTimer } from "./wakeup-timer.ts";

/** How the run side ends: "update" leaves engines and containers to the controller that comes next. */
export type CloseMode = "quit" | "update";

/**
 * The run side of the controller. It builds its services over the controller's stores, theme by theme, in the order in
 * which they need each other, and starts nothing by that. What a service needs of a later one is looked up when it is
 * called.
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
  readonly models: LocalModels;
  readonly readiness: Readiness;
  readonly cutOffRuns: CutOffRuns;
  readonly threadRuns: ThreadRuns;
  readonly environments: Environments;
  readonly places: ThreadPlaces;
  readonly asides: SideAnswers;
  readonly commitStage: LocalCommitStage;
  readonly goalStage: LocalGoalStage;
  readonly reviews: LocalReviewStage;
  readonly wakeupTimer: ThreadWakeupTimer;
  readonly agentTools: AgentTools;
  readonly folderRemotes: FolderRemotes;
  readonly githubCli: GithubCli;
  readonly github: Github;
  readonly delivery: LocalDelivery;
  readonly automaticDelivery: AutomaticDelivery;
  readonly alerts: Alerts;
  readonly forumTurns: ForumTurns;
  readonly tarnTurns: TarnTurns;
  readonly tarnScheduler: TarnScheduler;
  readonly streams: StreamPorts;
  closeMode: CloseMode = "quit";
  /** Then nothing may write to the app data after the close. */
  closesForBackup = false;
  #closed = false;

  constructor(controller: Controller, options: ExecutionOptions) {
    const { attachments, database, placeSources, projects } = controller;
    const { engineDir, env } = options;
    const log = quietLog(options.log);
    const { activity, workQueue } = this;
    this.controller = controller;
    this.log = log;
    const background = new BackgroundWork(log);
    this.background = background;
    // Until the recoveries of the start have settled.
    workQueue.pause();
    const bus = createSqliteRunBus(database);
    this.bus = bus;
    const engine = new EngineHost({
      runsDir: join(database.dataDir, "engine-runs"),
      engineDir,
      repoRoot: options.repoRoot,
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
      previewBridge: options.previewBridge,
      log,
    });
    this.runtime = runtime;
    const skills = new RunSkills({ skills: controller.skills, homeDir: options.homeSkillsDir ?? null, log });
    const models = new LocalModels({ controller, docker: runtime.docker, skills, bus, activity, log }, options);
    this.models = models;
    const history = new ThreadHistory({
      database,
      attachments,
      transcript: (runId) => readTranscript(bus, runId),
      log,
    });

    const forEngines = engineServices({ controller, models, runtime, workQueue, bus, activity, engine, log });
    const ofEachRun = {
      controller,
      engineServices: forEngines,
      background,
      assertEngine: () => this.#assertEngine(),
      sandboxIdle: (threadId: string) => this.sandboxIdle(threadId),
      threadMcp: (runId: string) => this.agentTools.threadMcp.grant(runId),
      releaseThreadMcp: (runId: string) => this.agentTools.threadMcp.revoke(runId),
    };
    this.readiness = new Readiness({
      controller,
      gate: models.services.gate,
      dockerRuns: () => runtime.containers.dockerRuns(),
    });
    this.cutOffRuns = new CutOffRuns({ controller, isSettled: (run) => this.github.isSettled(run), log });
    this.threadRuns = new ThreadRuns({
      ...ofEachRun,
      models,
      runtime,
      history,
      directory: (threadId) => this.#directory(threadId),
      catchUp: (threadId) => this.delivery.catchUp(threadId),
      whyNotNow: (run) => this.readiness.whyNotRun(run),
      questionAsked: () => this.#wakeTarn(),
      runEnded: (runId) => {
        this.goalStage.afterRun(runId);
        this.cutOffRuns.runEnded(runId);
        background.track(this.forumTurns.dispatch());
        this.#wakeTarn();
      },
      quitDrainMs: options.quitDrainMs,
      terminalRetryMs: options.terminalRetryMs,
    });
    const { coordinator } = this.threadRuns;
    this.environments = new Environments({ controller, runtime, coordinator, activity, background, log });
    this.places = new ThreadPlaces(placeSources, {
      assertGrant: (projectId) => projects.assertGrant(projectId),
      prepareWorkspace: (threadId) => controller.prepareWorkspace(threadId),
      runImage: () => runtime.images.ensureForRun(() => {}),
      sandbox: { ensure: (workspace) => runtime.ensureForAside(workspace) },
    });
    this.asides = new SideAnswers({ ...ofEachRun, places: this.places, models: models.services });
    this.commitStage = new LocalCommitStage({
      ...forEngines,
      stages: new StageEngine({ ...forEngines, label: COMMIT_STAGE_LABEL }),
      models: models.services,
      apiRun: models.apiRun,
      places: this.places,
      assertEngine: () => this.#assertEngine(),
      kick: (threadId) => coordinator.kick(threadId),
    });
    this.reviews = new LocalReviewStage({
      ...forEngines,
      controller,
      stages: new StageEngine({ ...forEngines, label: REVIEW_STAGE_LABEL }),
      gate: models.services.gate,
      apiRun: models.apiRun,
      places: this.places,
      assertEngine: () => this.#assertEngine(),
      kick: (threadId) => coordinator.kick(threadId),
    });
    this.goalStage = new LocalGoalStage({
      ...forEngines,
      controller,
      background,
      stages: new StageEngine({ ...forEngines, label: GOAL_STAGE_LABEL }),
      gate: models.services.gate,
      apiRun: models.apiRun,
      places: this.places,
      assertEngine: () => this.#assertEngine(),
      finalMessage: (run) => finalMessage(bus, run),
      alert: (goal) => this.alerts.notifier.goalAlert(goal),
      kick: (threadId) => coordinator.kick(threadId),
    });
    const git = createGitWriter({ env });
    this.githubCli = createGithubCli({ env });
    const alert = (alert: Alert) => {
      const threadId = threadIdOfSubject(alert.subject);
      if (this.alerts.sender.send(alert) && threadId) activity.change(threadId);
    };
    this.github = new Github({
      controller,
      gh: this.githubCli,
      url: options.githubUrl,
      alert,
      cancelRun: (runId) => this.cancelRun(runId),
      changed: (threadId) => activity.change(threadId),
      log,
    });
    this.delivery = new LocalDelivery({
      controller,
      git,
      gh: this.githubCli,
      writeMessage: (threadId, diff) => this.commitStage.writeMessage(threadId, diff),
      alert,
      changed: (threadId) => {
        activity.change(threadId);
        this.github.watcher.nudge(threadId);
      },
      log,
    });
    this.automaticDelivery = new AutomaticDelivery({ controller, delivery: this.delivery, log });
    this.wakeupTimer = new ThreadWakeupTimer({
      controller,
      whyNotNow: (threadId) => this.readiness.whyNotNow(threadId),
      changed: (threadId) => this.wakeupEnded(threadId),
      log,
    });
    this.agentTools = new AgentTools({
      controller,
      apiKeys: models.apiKeys,
      speechUrl: env["TARN_ELEVENLABS_BASE_URL"],
      cancelRun: (runId) => this.cancelRun(runId),
      delivery: this.delivery,
      github: this.github,
      skillsFor: (prompt) => skills.forPrompt(prompt),
      wakeupsChanged: () => this.wakeupTimer.tick(),
      runtime,
      history,
      bus,
      activity,
      engine,
      background,
      scriptsDir: engineDir,
      log,
    });

    this.folderRemotes = new FolderRemotes({
      controller,
      git,
      pulled: (projectId) => background.track(runtime.projectImages.prebuild(projectId)),
    });
    this.alerts = new Alerts({
      controller,
      bus,
      activity,
      showNotification: options.showNotification,
      log,
    });
    this.forumTurns = new ForumTurns({ controller, bus, log });
    this.tarnTurns = new TarnTurns({
      controller,
      whyNotNow: (projectId, engineId) => this.readiness.whyNotIn({ place: "sandbox", projectId }, engineId),
      cancelRun: (runId, reason) => this.cancelRun(runId, reason),
      changed: () => activity.publish({ kind: "change" }),
      log,
    });
    this.tarnScheduler = new TarnScheduler({ controller, turns: this.tarnTurns, log });
    this.streams = new StreamPorts({
      bus,
      activity,
      runs: {
        threadExists: (threadId) =>
          database.sqlite.prepare("SELECT 1 FROM threads WHERE id = ?").get(threadId) !== undefined,
        runsForThread: (threadId) => controller.runs.listAllForThread(threadId),
        run: (runId) => controller.runs.find(runId),
      },
      terminal: (sessionId, signal) => runtime.terminals.output(sessionId, signal),
    });
    // The thread's next run has begun by now, if it could.
    controller.holds.onReleased((threadId, by) => this.#released(threadId, by));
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

  /** Later threads of the project start from what its folder holds now. */
  folderChanged(threadId: string): void {
    const { projectId } = this.controller.threads.get(threadId);
    this.background.track(this.runtime.projectImages.prebuild(projectId));
  }

  /**
   * Stops a run of any kind; one that has ended stays as it is. A working one may end only a while after. The run tells the
   * reason where it was not the person who stopped it.
   */
  cancelRun(runId: string, reason?: string): Promise<{ ok: boolean }> {
    return (
      this.asides.cancel(runId) ??
      this.goalStage.cancel(runId) ??
      this.reviews.cancel(runId) ??
      this.threadRuns.coordinator.cancel(runId, reason)
    );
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
    const isBusy = this.background.isBusy || this.threadRuns.coordinator.activeRuns().length > 0;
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

  /** What follows a run, each step once nothing else works on the thread: its delivery, and then the news of its end. */
  #released(threadId: string, by: Holder): void {
    const { holds } = this.controller;
    if (this.#closed) return;
    const isDelivered = by === "delivery" || by === "publishing";
    if (!isDelivered && !holds.isHeld(threadId, "run", "goal-check", "review")) {
      this.sandboxIdle(threadId);
      this.background.track(this.automaticDelivery.afterRun(threadId));
    }
    if (!holds.isHeld(threadId)) this.#rested(threadId);
  }

  /** What waited for a wake-up of the thread goes on, unless it has one more or its run has begun. */
  wakeupEnded(threadId: string): void {
    if (this.#closed) return;
    if (!this.controller.wakeups.awaited(threadId)) this.goalStage.wakeupCancelled(threadId);
    this.#rested(threadId);
  }

  /** Tells everybody who waits for that how the thread stands now. */
  #rested(threadId: string): void {
    this.activity.change(threadId);
    this.alerts.notifier.lookThread(threadId);
    this.#wakeTarn();
  }

  #wakeTarn(): void {
    this.background.track(this.tarnTurns.dispatch());
  }

  async #directory(threadId: string) {
    const place = await this.places.directory(threadId);
    if (!place) throw new DirectoryThreadRefused(COPY_THREAD.folder);
    return directoryTarget(place);
  }

  #assertEngine(): void {
    const { state, message } = this.engine.bundle();
    if (state === "missing") throw new Error(message);
    if (state === "stale") this.log(message);
  }
}
