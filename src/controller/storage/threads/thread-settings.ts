/*
 * Writes a thread's mode, run settings, delivery settings and marks. Each setter turns its
 * argument into a piece of an SQL update and hands it to `#change`, which gives back the thread as
 * changed. Only the delivery settings are read through the finder first, because their patch may
 * name just some of them.
 */
import type { SQLInputValue } from "node:sqlite";
import type { LocalThreadSettings } from "#shared/product/delivery-settings.ts";
import type { ThreadRunSettings } from "#shared/product/run-settings.ts";
import { isDefaultRunSettings } from "#shared/product/run-settings.ts";
import type { ThreadModeSetting } from "#shared/product/thread-vocabulary.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { Thread } from "./thread.ts";
import { changeThread } from "./thread.ts";
import type { ThreadFinder } from "./thread-finder.ts";

/** How a thread works and delivers, and the marks that the person gives it. */
export class ThreadSettings {
  readonly #sqlite: Connection;
  readonly #finder: ThreadFinder;

  constructor({ database, finder }: { database: Database; finder: ThreadFinder }) {
    this.#sqlite = database.sqlite;
    this.#finder = finder;
  }

  /** Null leaves the mode to each prompt. */
  setMode(threadId: string, mode: ThreadModeSetting | null): Thread {
    return this.#change(threadId, "mode_setting = ?", mode);
  }

  setRunSettings(threadId: string, settings: ThreadRunSettings | null): Thread {
    // Default settings are stored as NULL, so a thread with `{ brevity: "standard" }` looks like
    // one that was never set.
    const json = isDefaultRunSettings(settings) ? null : JSON.stringify(settings);
    return this.#change(threadId, "run_settings_json = ?", json);
  }

  /** Changes the settings that the patch names and gives them all. */
  setDeliverySettings(
    threadId: string,
    { autoCommit, prAutoCreate }: { [Setting in keyof LocalThreadSettings]?: boolean | undefined },
  ): LocalThreadSettings {
    // The column holds both settings as one JSON text, so the one that the patch leaves out has to
    // be written again.
    const current = this.#finder.get(threadId).deliverySettings;
    const settings: LocalThreadSettings = {
      autoCommit: autoCommit ?? current.autoCommit,
      prAutoCreate: prAutoCreate ?? current.prAutoCreate,
    };
    return this.#change(threadId, "delivery_settings_json = ?", JSON.stringify(settings)).deliverySettings;
  }

  setStarred(threadId: string, value: boolean): Thread {
    if (!value) return this.#change(threadId, "starred_at = NULL");
    // `ifnull` keeps the first time when a marked thread is marked again.
    return this.#change(threadId, "starred_at = ifnull(starred_at, ?)", now());
  }

  setPinned(threadId: string, value: boolean): Thread {
    if (!value) return this.#change(threadId, "pinned_at = NULL");
    return this.#change(threadId, "pinned_at = ifnull(pinned_at, ?)", now());
  }

  /** Archives a thread, whatever its runs do, or brings it back to the top of the list. */
  setArchived(threadId: string, value: boolean): Thread {
    if (value) return this.#change(threadId, "archived_at = ifnull(archived_at, ?)", now());
    // SQLite works out both right-hand sides from the old row, so `iif` still sees the old
    // `archived_at`. A thread that is not archived keeps its `updated_at` and its place.
    return this.#change(threadId, "updated_at = iif(archived_at IS NULL, updated_at, ?), archived_at = NULL", now());
  }

  /**
   * `assignments` becomes SQL, so callers pass fixed text and give their data as `values`, in the
   * order of the question marks.
   */
  #change(threadId: string, assignments: string, ...values: SQLInputValue[]): Thread {
    return changeThread(this.#sqlite, threadId, assignments, ...values);
  }
}

/**
 * ISO times in UTC have one fixed form, so they sort as text in order of time.
 */
function now(): string {
  return new Date().toISOString();
}
