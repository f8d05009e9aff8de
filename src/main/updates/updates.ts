import type { Log } from "#lib/log.ts";
import type { MenuItem, Updater, UpdaterEvent } from "#platform/types.ts";
import { type UpdateStatus, updateStatusLabel } from "./update-status.ts";

const RECHECK_MS = 6 * 60 * 60 * 1_000;

export type UpdatesOptions = {
  updater: Updater;
  /** Whether nothing is under way that a restart would cut off, or the person wants it all the same. */
  mayRestart(): Promise<boolean>;
  /** Has the controller leave the agents at work when it closes, and take that back. */
  beginRestart(): Promise<void>;
  cancelRestart(): Promise<void>;
  /** The line about updates has changed, and with it the menu items. */
  onChange(): void;
  log: Log;
};

/** Looks for newer versions, has them downloaded, and restarts into one when the person asks. */
export class Updates {
  readonly #options: UpdatesOptions;
  #status: UpdateStatus | null = null;
  /** Outlives later checks, until a newer version is downloaded. */
  #downloaded: UpdateStatus | null = null;
  #isRestarting = false;

  constructor(options: UpdatesOptions) {
    this.#options = options;
  }

  /** What a restart would install. */
  get downloaded(): UpdateStatus | null {
    return this.#downloaded;
  }

  get line(): string | undefined {
    return this.#status ? updateStatusLabel(this.#status) : undefined;
  }

  start(): void {
    const { updater, log } = this.#options;
    updater.onEvent((event) => this.#set(this.#statusOf(event)));
    const check = () => updater.check().catch((error) => log("The check for an update failed.", error));
    void check();
    setInterval(check, RECHECK_MS).unref();
  }

  /** The status tells how it went. */
  check(): void {
    this.#options.updater.check().catch(() => {});
  }

  /** Ends the application to install the update; the agents work on. False when there is none, or it is under way. */
  async restart(): Promise<boolean> {
    if (this.#isRestarting || !this.#downloaded) return false;
    this.#isRestarting = true;
    if (!(await this.#options.mayRestart())) {
      this.#isRestarting = false;
      return false;
    }
    await this.#options.beginRestart();
    // The installation may have failed meanwhile, which took the restart back.
    if (!this.#isRestarting) return false;
    this.#options.updater.quitAndInstall();
    return true;
  }

  menuItems(): MenuItem[] {
    const { kind } = this.#status ?? {};
    const line: MenuItem[] = this.line ? [{ label: this.line, enabled: false }] : [];
    if (this.#downloaded) return [...line, { label: "Restart to update", click: () => void this.restart() }];
    if (kind === "checking" || kind === "available" || kind === "downloading") return line;
    return [...line, { label: "Check for updates", click: () => this.check() }];
  }

  #statusOf(event: UpdaterEvent): UpdateStatus {
    const version = this.#status && "version" in this.#status ? { version: this.#status.version } : {};
    switch (event.kind) {
      case "none":
        return { kind: "up-to-date" };
      case "progress":
        return { kind: "downloading", percent: Math.min(100, Math.max(0, Math.round(event.percent) || 0)), ...version };
      case "downloaded":
        return { ...version, ...event };
      default:
        return event;
    }
  }

  #set(status: UpdateStatus): void {
    const { cancelRestart, log, onChange } = this.#options;
    const before = this.#status;
    const line = this.line;
    this.#status = status;
    if (status.kind === "downloaded") this.#downloaded = status;
    // No check has failed then, but the installation.
    if (status.kind === "error" && (this.#isRestarting || before?.kind === "downloaded")) this.#downloaded = null;
    if (status.kind === "error" && this.#isRestarting) {
      this.#isRestarting = false;
      void cancelRestart();
    }
    if (status.kind !== before?.kind) log(`Update: ${this.line}`);
    if (this.line !== line) onChange();
  }
}
