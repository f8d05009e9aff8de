import type { SQLInputValue, SQLOutputValue } from "node:sqlite";
import { z } from "zod";
import type { FolderSourceChoice } from "#ipc/threads.ts";
import type { LocalThreadSettings } from "#shared/product/delivery-settings.ts";
import { DEFAULT_LOCAL_THREAD_SETTINGS } from "#shared/product/delivery-settings.ts";
import type { ThreadRunSettings } from "#shared/product/run-settings.ts";
import { parseThreadRunSettings } from "#shared/product/run-settings.ts";
import type { WorkspacePlace } from "#shared/product/workspace-place.ts";
import type { Connection } from "../connection.ts";

/** A thread of the person's, or the hidden one in which a bot takes its turn. Times are ISO-8601 text. */
export type Thread = {
  id: string;
  projectId: string;
  /** Empty while a thread that was made ahead has no request yet. */
  title: string;
  modeSetting: string | null;
  createdAt: string;
  updatedAt: string;
  archivedAt: string | null;
  /** Who named the thread; null while its title is provisional. */
  titleSource: "classifier" | "user" | null;
  starredAt: string | null;
  pinnedAt: string | null;
  baseBranch: string | null;
  folderSource: FolderSourceChoice | null;
  place: WorkspacePlace;
  startDir: string;
  /** Set on a thread that was made without a run. */
  starterKind: "template" | null;
  deliverySettings: LocalThreadSettings;
  /** Null while nothing differs from the defaults. */
  runSettings: ThreadRunSettings | null;
};

export const THREAD_COLUMNS = `
  threads.id, threads.project_id AS projectId, threads.title, threads.mode_setting AS modeSetting,
  threads.created_at AS createdAt, threads.updated_at AS updatedAt, threads.archived_at AS archivedAt,
  threads.title_source AS titleSource, threads.starred_at AS starredAt, threads.pinned_at AS pinnedAt,
  threads.base_branch AS baseBranch, threads.folder_source AS folderSource, threads.place,
  threads.start_dir AS startDir, threads.starter_kind AS starterKind,
  threads.delivery_settings_json AS deliverySettings, threads.run_settings_json AS runSettings`;

/** Another version of the product may have stored them: what this one does not know must not hide the thread. */
const storedDeliverySettings = z
  .object({
    autoCommit: z.boolean().catch(DEFAULT_LOCAL_THREAD_SETTINGS.autoCommit),
    prAutoCreate: z.boolean().catch(DEFAULT_LOCAL_THREAD_SETTINGS.prAutoCreate),
  })
  .catch(() => ({ ...DEFAULT_LOCAL_THREAD_SETTINGS }));

/** The thread that a row of `THREAD_COLUMNS` holds. */
export function toThread(row: Record<string, SQLOutputValue>): Thread {
  const deliverySettings = row["deliverySettings"] as string | null;
  const runSettings = row["runSettings"] as string | null;
  return {
    ...row,
    deliverySettings: deliverySettings
      ? storedDeliverySettings.parse(JSON.parse(deliverySettings))
      : { ...DEFAULT_LOCAL_THREAD_SETTINGS },
    runSettings: runSettings ? parseThreadRunSettings(JSON.parse(runSettings)) : null,
  } as Thread;
}

export function findThread(sqlite: Connection, id: string): Thread | null {
  const row = sqlite.prepare(`SELECT ${THREAD_COLUMNS} FROM threads WHERE id = ?`).get(id);
  return row ? toThread(row) : null;
}

/** Changes a thread and gives it as it is then. */
export function changeThread(sqlite: Connection, id: string, assignments: string, ...values: SQLInputValue[]): Thread {
  const row = sqlite
    .prepare(`UPDATE threads SET ${assignments} WHERE id = ? RETURNING ${THREAD_COLUMNS}`)
    .get(...values, id);
  if (!row) throw new Error("Thread not found.");
  return toThread(row);
}
