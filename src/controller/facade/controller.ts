import type { ControllerStartup } from "#ipc/controller-status.ts";
import type { Log } from "#lib/log.ts";
import { ArtifactHttp } from "../artifacts/http/artifact-http.ts";
import { readViewerAssets } from "../artifacts/http/viewer-assets.ts";
import { ArtifactFeedback } from "../artifacts/review/artifact-feedback.ts";
import type { KeychainFunctions } from "../base/host-channel.ts";
import { quietLog } from "../base/log.ts";
import type { MethodsOf } from "../base/parts.ts";
import { offerMethods } from "../base/parts.ts";
import { Database } from "../storage/database.ts";
import { ArtifactFiles } from "../storage/media/artifact-files.ts";
import type { CopyHooks } from "../workspace/copies/checkpoint.ts";
import type { CloseReport } from "./admission.ts";
import { Admission } from "./admission.ts";
import { Listeners } from "./listeners.ts";
import { assertMaintenanceIdle } from "./maintenance.ts";
import type { Stores } from "./stores.ts";
import { openStores } from "./stores.ts";
import { themes } from "./themes.ts";

export type ControllerOptions = Partial<KeychainFunctions> & {
  startupProgress?: (progress: ControllerStartup) => void;
  log?: Log;
  /** For tests that change a folder while a copy of it is made, or while a copy is compared with it. */
  hooks?: CopyHooks;
  /** Holds the code of the starter projects; without it only a blank project starts from a template. */
  startersDir?: string;
  /** Holds the built scripts of the artifact viewer; without it artifacts are shown, and take no feedback. */
  artifactViewerDir?: string;
};

const NEVER_STARTED = "Tarnwick closed before this run started. Retry to run it.";

export interface Controller extends Stores, MethodsOf<[Listeners, ...ReturnType<typeof themes>]> {}

/**
 * The state side of the controller: every store over the one database, and every operation on them. Its callers, the
 * operation table and the run side, find both right here; `stores.ts` and `facade/themes.ts` put them together.
 */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the constructor takes over exactly these stores and methods
export class Controller {
  readonly options: ControllerOptions;
  readonly artifactFeedback: ArtifactFeedback;
  readonly artifactHttp: ArtifactHttp;
  readonly #admission: Admission;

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
    const { artifactViewerDir = null, hooks, startersDir = null } = options;
    const log = quietLog(options.log);
    const stores = openStores(database, log, options);
    const listeners = new Listeners(log);
    this.options = options;
    this.#admission = new Admission({
      closeDatabase: () => database.close(),
      log,
    });
    Object.assign(this, stores);
    offerMethods(this, [
      listeners,
      ...themes({
        stores,
        admission: this.#admission,
        listeners,
        log,
        copyHooks: hooks,
        startersDir,
      }),
    ]);
    this.artifactFeedback = new ArtifactFeedback({
      ...stores,
      startRun: (run) => this.submitArtifactRevision(run),
      isClosing: () => this.isClosing,
      changed: (threadId) => this.notifyChanged(threadId),
    });
    this.artifactHttp = new ArtifactHttp({
      ...stores,
      pages: stores.artifactPages,
      feedback: this.artifactFeedback,
      viewerId: database.installationId,
      assets: readViewerAssets(artifactViewerDir, log),
    });
  }

  /** Settles what the last controller left unfinished, each step after the one before. */
  async #recover(): Promise<void> {
    this.workspaces.reconcile();
    await this.importCopyEnvironmentConfigs();
    this.runs.failUnstarted(NEVER_STARTED);
    await this.attachments.reconcile();
    await this.forumAttachments.reconcile();
    await new ArtifactFiles(this.database.dataDir)
      .reconcile()
      .then(() => this.webArtifacts.reconcile())
      .catch((error) => quietLog(this.options.log)("Could not remove half written media.", error));
    await this.tarnScopes
      .ensureDeviceSource()
      .catch((error) => quietLog(this.options.log)("Could not make the folder behind Tarn's conversation.", error));
  }

  /** True from the first `close` on: whoever starts work by itself starts none any more. */
  get isClosing(): boolean {
    return this.#admission.isClosing;
  }

  /** Runs an operation that the close will wait for. Call it before the operation's first wait. */
  admit<Result>(action: () => Result | Promise<Result>): Promise<Result> {
    return this.#admission.admit(action);
  }

  /** Runs what only looks at things, and may take minutes for that. The close cuts it off. */
  look<Result>(action: () => Promise<Result>): Promise<Result> {
    return this.#admission.look(action);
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
}
