import type { ControllerStartup } from "#ipc/controller-status.ts";
import type { CloseReport } from "./facade/admission.ts";
import { Admission } from "./facade/admission.ts";
import { InstallationFacade } from "./facade/installation.ts";
import { Listeners } from "./facade/listeners.ts";
import { assertMaintenanceIdle } from "./facade/maintenance.ts";
import type { KeychainFunctions } from "./host-channel.ts";
import type { Log } from "./log.ts";
import { quietLog } from "./log.ts";
import { Database } from "./storage/database.ts";
import { Settings } from "./storage/settings.ts";

export type ControllerOptions = Partial<KeychainFunctions> & {
  startupProgress?: (progress: ControllerStartup) => void;
  log?: Log;
  /** How long one closer may take, in milliseconds. */
  subsystemCloseTimeoutMs?: number;
};

/**
 * The state side of the controller. It builds every store and service over the one database, in the order in which
 * they need each other, and hands each operation to the file of its theme in `facade/`.
 */
export class Controller {
  readonly database: Database;
  readonly options: ControllerOptions;
  readonly settings: Settings;

  readonly #admission: Admission;
  readonly #listeners: Listeners;
  readonly #installation: InstallationFacade;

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
      return new Controller(database, options);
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
    this.#admission = new Admission({
      closeDatabase: () => database.close(),
      log,
      closeTimeoutMs: options.subsystemCloseTimeoutMs,
    });
    this.#listeners = new Listeners(log);

    this.database = database;
    this.options = options;
    this.settings = new Settings(database);

    this.#installation = new InstallationFacade(this.#admission, database, this.settings);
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

  getInstallation(): Promise<{ installationId: string }> {
    return this.#installation.getInstallation();
  }

  getSetting(key: string): Promise<{ found: boolean; value: unknown }> {
    return this.#installation.getSetting(key);
  }

  setSetting(key: string, value: unknown): Promise<null> {
    return this.#installation.setSetting(key, value);
  }
}
