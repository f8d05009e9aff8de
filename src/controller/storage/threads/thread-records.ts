import type { SQLInputValue } from "node:sqlite";
import type { SandboxStarter } from "#ipc/threads.ts";
import type { LocalThreadSettings } from "#shared/product/delivery-settings.ts";
import type { ThreadRunSettings } from "#shared/product/run-settings.ts";
import { isDefaultRunSettings } from "#shared/product/run-settings.ts";
import type { ThreadModeSetting } from "#shared/product/thread-vocabulary.ts";
import type { Database } from "../database.ts";
import type { Projects } from "../projects.ts";
import type { Runs } from "../runs/runs.ts";
import type { Settings } from "../settings.ts";
import type { Thread } from "./thread.ts";
import { THREAD_COLUMNS, toThread } from "./thread.ts";
import type { ThreadRow } from "./thread-rows.ts";
import { selectThreadRows } from "./thread-rows.ts";

export type ThreadStores = { database: Database; settings: Settings; projects: Projects; runs: Runs };

/** The ground floor of `Threads`: finding threads, and keeping their settings and marks. */
export abstract class ThreadRecords {
  protected readonly stores: ThreadStores;

  constructor(stores: ThreadStores) {
    this.stores = stores;
  }

  get(id: string): Thread {
    const thread = this.find(id);
    if (!thread) throw new Error("Thread not found.");
    return thread;
  }

  /** The thread as lists show it, also one in which a bot takes its turn. */
  row(id: string): ThreadRow {
    const [row] = selectThreadRows(this.stores.database, "threads.id = ?", id);
    if (!row) throw new Error("Thread not found.");
    return row;
  }

  /** The person's threads, in one project or in all, last changed first. */
  list(projectId?: string): ThreadRow[] {
    const { database } = this.stores;
    if (!projectId) return selectThreadRows(database, "agent_slug IS NULL");
    return selectThreadRows(database, "agent_slug IS NULL AND project_id = ?", projectId);
  }

  /** The choices with which a thread was made ahead of its first request, or null for any other thread. */
  starterChoices(threadId: string): SandboxStarter | null {
    return (this.stores.settings.get(starterChoicesKey(threadId)) as SandboxStarter | undefined) ?? null;
  }

  /** Null leaves the mode to each prompt. */
  setMode(threadId: string, mode: ThreadModeSetting | null): Thread {
    return this.change(threadId, "mode_setting = ?", mode);
  }

  setRunSettings(threadId: string, settings: ThreadRunSettings | null): Thread {
    const json = isDefaultRunSettings(settings) ? null : JSON.stringify(settings);
    return this.change(threadId, "run_settings_json = ?", json);
  }

  /** Changes the settings that the patch names and gives them all. */
  setDeliverySettings(
    threadId: string,
    { autoCommit, prAutoCreate }: { [Setting in keyof LocalThreadSettings]?: boolean | undefined },
  ): LocalThreadSettings {
    const current = this.get(threadId).deliverySettings;
    const settings: LocalThreadSettings = {
      autoCommit: autoCommit ?? current.autoCommit,
      prAutoCreate: prAutoCreate ?? current.prAutoCreate,
    };
    return this.change(threadId, "delivery_settings_json = ?", JSON.stringify(settings)).deliverySettings;
  }

  setStarred(threadId: string, value: boolean): Thread {
    if (!value) return this.change(threadId, "starred_at = NULL");
    return this.change(threadId, "starred_at = ifnull(starred_at, ?)", now());
  }

  setPinned(threadId: string, value: boolean): Thread {
    if (!value) return this.change(threadId, "pinned_at = NULL");
    return this.change(threadId, "pinned_at = ifnull(pinned_at, ?)", now());
  }

  /** Archives a thread, whatever its runs do, or brings it back to the top of the list. */
  setArchived(threadId: string, value: boolean): Thread {
    if (value) return this.change(threadId, "archived_at = ifnull(archived_at, ?)", now());
    return this.change(threadId, "updated_at = iif(archived_at IS NULL, updated_at, ?), archived_at = NULL", now());
  }

  protected find(id: string): Thread | null {
    const row = this.stores.database.sqlite.prepare(`SELECT ${THREAD_COLUMNS} FROM threads WHERE id = ?`).get(id);
    return row ? toThread(row) : null;
  }

  protected change(threadId: string, assignments: string, ...values: SQLInputValue[]): Thread {
    const row = this.stores.database.sqlite
      .prepare(`UPDATE threads SET ${assignments} WHERE id = ? RETURNING ${THREAD_COLUMNS}`)
      .get(...values, threadId);
    if (!row) throw new Error("Thread not found.");
    return toThread(row);
  }
}

export function starterChoicesKey(threadId: string): string {
  return `sandbox-starter:${threadId}`;
}

function now(): string {
  return new Date().toISOString();
}
