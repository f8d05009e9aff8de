import { join } from "node:path";
import type { ControllerStartup } from "#ipc/controller-status.ts";
import type { CloseReport } from "./facade/admission.ts";
import { Admission } from "./facade/admission.ts";
import type { GoalTurn, WakeupFire } from "./facade/automation-runs.ts";
import { AutomationRuns } from "./facade/automation-runs.ts";
import { noDelivery } from "./facade/delivery-availability.ts";
import { EnvironmentConfigs } from "./facade/environment-configs.ts";
import type { DeliveryContext } from "./facade/folder-delivery.ts";
import { FolderDelivery } from "./facade/folder-delivery.ts";
import { goalSteps } from "./facade/goal-steps.ts";
import { Listeners } from "./facade/listeners.ts";
import { assertMaintenanceIdle } from "./facade/maintenance.ts";
import { placeSources } from "./facade/place-sources.ts";
import { ProjectFolders } from "./facade/project-folders.ts";
import { ProjectsFacade } from "./facade/projects.ts";
import type { SideQuestion, Submission } from "./facade/runs.ts";
import { RunsFacade } from "./facade/runs.ts";
import { SourceClaims } from "./facade/source-claims.ts";
import { SourcesFacade } from "./facade/sources.ts";
import type { CancelRun } from "./facade/thread-archive.ts";
import { ThreadArchive } from "./facade/thread-archive.ts";
import type { ThreadStart } from "./facade/threads.ts";
import { ThreadsFacade } from "./facade/threads.ts";
import type { PrepareHooks } from "./facade/workspaces.ts";
import { WorkspacesFacade } from "./facade/workspaces.ts";
import type { KeychainFunctions } from "./host-channel.ts";
import type { Log } from "./log.ts";
import { quietLog } from "./log.ts";
import { PriceCatalog } from "./pricing/catalog.ts";
import { CostWrites } from "./pricing/cost-writes.ts";
import { RunPricing } from "./pricing/run-costs.ts";
import { DeviceSpend } from "./pricing/spend.ts";
import { DeviceUsage, Usage } from "./pricing/usage.ts";
import { insertAttachmentRows, RunAttachments } from "./storage/attachments.ts";
import { Database } from "./storage/database.ts";
import { ProjectEnvironmentConfigs } from "./storage/environment-configs.ts";
import { LocalGoals } from "./storage/goals/goals.ts";
import { Notifications } from "./storage/notifications.ts";
import { Projects } from "./storage/projects.ts";
import { RunArtifacts } from "./storage/run-artifacts.ts";
import type { GithubFollowUp } from "./storage/runs/github-follow-ups.ts";
import { Runs } from "./storage/runs/runs.ts";
import { SavedPrompts } from "./storage/saved-prompts.ts";
import { Settings } from "./storage/settings.ts";
import { Threads } from "./storage/threads/threads.ts";
import { LocalTodos } from "./storage/todos.ts";
import { PublishedTemplates } from "./templates/published-templates.ts";
import type { ApplyPlanRequest } from "./workspace/apply-plan.ts";
import type { CopyHooks } from "./workspace/checkpoint.ts";
import { WorkspaceFileService } from "./workspace/files.ts";
import type { PlaceSources } from "./workspace/places.ts";
import { recordedPlace } from "./workspace/places.ts";
import { PrebuiltSources } from "./workspace/prebuilt-sources.ts";
import type { FolderLayout, Workspace } from "./workspace/records.ts";
import { Workspaces } from "./workspace/workspaces.ts";

export type ControllerOptions = Partial<KeychainFunctions> & {
  startupProgress?: (progress: ControllerStartup) => void;
  log?: Log;
  /** For tests that change a folder while a copy of it is made, or while a copy is compared with it. */
  hooks?: CopyHooks;
  applyPlanHooks?: ApplyPlanRequest["hooks"];
  /** How long one closer may take, in milliseconds. */
  subsystemCloseTimeoutMs?: number;
  /** Holds the code of the starter projects; a source checkout has it where it belongs. */
  startersDir?: string;
};

/** What is done with the stores, by theme. What a store answers by itself needs no operation here. */
type ThemeOperations = {
  readonly projects: ProjectsFacade;
  readonly environmentConfigs: EnvironmentConfigs;
  readonly sources: SourcesFacade;
  readonly workspaces: WorkspacesFacade;
  readonly delivery: FolderDelivery;
  readonly threads: ThreadsFacade;
  readonly runs: RunsFacade;
  readonly automation: AutomationRuns;
};

/** The controller's program lies as deep when it is built as its source does. */
const STARTERS_DIR = join(import.meta.dirname, "../../lib/templates/starters");

const NEVER_STARTED = "Tarnwick closed before this run started. Retry to run it.";

/**
 * The state side of the controller. It builds every store and service over the one database, in the order in which
 * they need each other. The operation table finds the operations of each theme in `operations`; those that the run side
 * calls as well are methods here.
 */
export class Controller {
  readonly database: Database;
  readonly options: ControllerOptions;
  readonly settings: Settings;
  readonly projects: Projects;
  readonly environmentConfigs: ProjectEnvironmentConfigs;
  readonly workspaces: Workspaces;
  readonly prebuiltSources: PrebuiltSources;
  readonly files: WorkspaceFileService;
  readonly runs: Runs;
  readonly usage: Usage;
  readonly deviceUsage: DeviceUsage;
  readonly prices: PriceCatalog;
  readonly pricing: RunPricing;
  readonly spend: DeviceSpend;
  readonly artifacts: RunArtifacts;
  readonly threads: Threads;
  readonly attachments: RunAttachments;
  readonly goals: LocalGoals;
  readonly savedPrompts: SavedPrompts;
  readonly todos: LocalTodos;
  readonly notifications: Notifications;
  readonly operations: ThemeOperations;
  /** What is on record about where threads work. */
  readonly placeSources: PlaceSources = placeSources(this);

  readonly #admission: Admission;
  readonly #listeners: Listeners;

  /** Opens the data directory and brings what is stored there back to a consistent start. */
  static async open(dataDir: string, options: ControllerOptions = {}): Promise<Controller> {
    let migrated = false;
    const database = await Database.open(dataDir, {
      onMigration: () => {
        migrated = true;
        options.startupProgress?.("migration");
      },
    });
    try {
      if (migrated) options.startupProgress?.("starting");
      const controller = new Controller(database, options);
      await controller.#recover();
      return controller;
    } catch (error) {
      try {
        database.close();
      } catch {
        // The first error says what went wrong.
      }
      throw error;
    }
  }

  private constructor(database: Database, options: ControllerOptions) {
    const log = quietLog(options.log);
    const admission = new Admission({
      closeDatabase: () => database.close(),
      log,
      closeTimeoutMs: options.subsystemCloseTimeoutMs,
    });
    this.#admission = admission;
    this.#listeners = new Listeners(log);

    this.database = database;
    this.options = options;
    this.settings = new Settings(database);
    this.projects = new Projects(database);
    this.environmentConfigs = new ProjectEnvironmentConfigs(database);
    this.workspaces = new Workspaces(database);
    this.prebuiltSources = new PrebuiltSources(join(database.dataDir, "prebuilt-sources"));
    this.files = new WorkspaceFileService(
      (threadId) => this.workspaces.forThread(threadId),
      (threadId) => recordedPlace(this.placeSources, threadId),
    );
    this.runs = new Runs(database, insertAttachmentRows);
    this.usage = new Usage(database);
    this.deviceUsage = new DeviceUsage(database);
    this.prices = new PriceCatalog({ settings: this.settings, log });
    this.pricing = new RunPricing({ database, catalog: this.prices });
    this.spend = new DeviceSpend({ database, settings: this.settings, catalog: this.prices });
    this.artifacts = new RunArtifacts(database);
    this.threads = new Threads({ database, settings: this.settings, projects: this.projects, runs: this.runs });
    this.attachments = new RunAttachments(database, log);
    this.goals = new LocalGoals(database);
    this.savedPrompts = new SavedPrompts(database);
    this.todos = new LocalTodos(database, log);
    this.notifications = new Notifications(database);

    const { settings, projects, workspaces, prebuiltSources, files, runs, artifacts, threads, attachments } = this;
    const listeners = this.#listeners;
    const claims = new SourceClaims(projects);
    const services = {
      admission,
      listeners,
      log,
      database,
      settings,
      projects,
      claims,
      folders: new ProjectFolders({ database, projects, claims, listeners }),
      workspaces,
      prebuiltSources,
      files,
      runs,
      artifacts,
      threads,
      attachments,
      goals: goalSteps(this.goals),
      copyHooks: options.hooks,
      notifyAccepted: (threadId: string) => this.notifyAccepted(threadId),
      notifyChanged: (threadId: string) => this.notifyChanged(threadId),
    };
    const archive = new ThreadArchive(services);
    const costWrites = new CostWrites({ admission, pricing: this.pricing, log });
    runs.onEnded = (runId) => {
      void archive.runEnded(runId);
      costWrites.runEnded(runId);
    };
    this.usage.onRecorded = (runId, write) => costWrites.receiptRecorded(runId, write);

    const templates = new PublishedTemplates({ settings, starters: options.startersDir ?? STARTERS_DIR });
    this.operations = {
      projects: new ProjectsFacade({ ...services, templates }),
      environmentConfigs: new EnvironmentConfigs({ ...services, store: this.environmentConfigs }),
      sources: new SourcesFacade(services),
      workspaces: new WorkspacesFacade(services),
      delivery: new FolderDelivery({ ...services, planHooks: options.applyPlanHooks }),
      threads: new ThreadsFacade({
        ...services,
        archive,
        usage: this.usage,
        pricing: this.pricing,
        deliverySources: noDelivery,
      }),
      runs: new RunsFacade(services),
      automation: new AutomationRuns(services),
    };
  }

  /** Settles what the last controller left unfinished, each step after the one before. */
  async #recover(): Promise<void> {
    this.workspaces.reconcile();
    await this.operations.environmentConfigs.importCopyEnvironmentConfigs();
    this.runs.failUnstarted(NEVER_STARTED);
    await this.attachments.reconcile();
  }

  /** True from the first `close` on: whoever starts work by itself starts none any more. */
  get isClosing(): boolean {
    return this.#admission.isClosing;
  }

  /** Runs an operation that the close will wait for. Call it before the operation's first wait. */
  admit<Result>(action: () => Result | Promise<Result>): Promise<Result> {
    return this.#admission.admit(action);
  }

  /** Adds a step to the close. It must not wait for admitted operations, which end side by side with it. */
  registerCloser(name: string, close: () => unknown): void {
    this.#admission.registerCloser(name, close);
  }

  /** Ends operations and services, and the database last. Every call gives the one report; it never fails. */
  close(): Promise<CloseReport> {
    return this.#admission.close();
  }

  /** Refuses while anything may still write to the app data. */
  assertMaintenanceIdle(): void {
    assertMaintenanceIdle(this.#admission, this.database);
  }

  onRunAccepted(listener: (threadId: string) => void): void {
    this.#listeners.runAccepted.set(listener);
  }

  /** Tells that a run was accepted and its acceptance is stored. */
  notifyAccepted(threadId: string): void {
    void this.#listeners.runAccepted.tell("Starting an accepted run failed.", threadId);
  }

  onThreadChanged(listener: (threadId: string) => void): void {
    this.#listeners.threadChanged.set(listener);
  }

  /** Tells that a thread changed in a way that its lists show. */
  notifyChanged(threadId: string): void {
    void this.#listeners.threadChanged.tell("Announcing a thread change failed.", threadId);
  }

  onProjectGranted(listener: (projectId: string) => void): void {
    this.#listeners.projectGranted.set(listener);
  }

  onTarnPosted(listener: () => void): void {
    this.#listeners.tarnPosted.set(listener);
  }

  onBeforeFirstCopy(listener: Parameters<Listeners["beforeFirstCopy"]["set"]>[0]): void {
    this.#listeners.beforeFirstCopy.set(listener);
  }

  projectFolderOperation<Result>(projectId: string, action: (layout: FolderLayout) => Result | Promise<Result>) {
    return this.operations.projects.projectFolderOperation(projectId, action);
  }

  projectLayout(projectId: string) {
    return this.operations.projects.projectLayout(projectId);
  }

  projectSource(projectId: string, baseBranch?: string | null) {
    return this.operations.sources.projectSource(projectId, baseBranch);
  }

  snapshotProjectSource(projectId: string, filesPath: string) {
    return this.operations.sources.snapshotProjectSource(projectId, filesPath);
  }

  prebuildProjectSource(projectId: string) {
    return this.operations.sources.prebuildProjectSource(projectId);
  }

  projectEnvironmentConfig(projectId: string) {
    return this.operations.environmentConfigs.projectEnvironmentConfig(projectId);
  }

  workspaceEnvironmentConfig(workspaceId: string) {
    return this.operations.environmentConfigs.workspaceEnvironmentConfig(workspaceId);
  }

  workspaceRepoDirs(workspace: Workspace) {
    return this.operations.environmentConfigs.workspaceRepoDirs(workspace);
  }

  prepareWorkspace(threadId: string, hooks?: PrepareHooks) {
    return this.operations.workspaces.prepareWorkspace(threadId, hooks);
  }

  refreshEnvFiles(threadId: string) {
    return this.operations.workspaces.refreshEnvFiles(threadId);
  }

  deliveryOperation<Result>(threadId: string, action: (context: DeliveryContext) => Result | Promise<Result>) {
    return this.operations.delivery.deliveryOperation(threadId, action);
  }

  startThread(request: ThreadStart) {
    return this.operations.threads.startThread(request);
  }

  setThreadArchived(threadId: string, value: boolean, cancel?: CancelRun) {
    return this.operations.threads.setThreadArchived(threadId, value, cancel);
  }

  submitRun(submission: Submission) {
    return this.operations.runs.submitRun(submission);
  }

  acceptContextualAsk(question: SideQuestion) {
    return this.operations.runs.acceptContextualAsk(question);
  }

  resumeGoalRun(threadId: string, busy: boolean) {
    return this.operations.automation.resumeGoalRun(threadId, busy);
  }

  submitGoalContinuation(turn: GoalTurn) {
    return this.operations.automation.submitGoalContinuation(turn);
  }

  submitWakeupRun(fire: WakeupFire) {
    return this.operations.automation.submitWakeupRun(fire);
  }

  submitGithubFollowUp(followUp: GithubFollowUp & { threadId: string }) {
    return this.operations.automation.submitGithubFollowUp(followUp);
  }
}
