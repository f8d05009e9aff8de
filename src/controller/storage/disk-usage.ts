import { readdirSync } from "node:fs";
import { join, resolve } from "node:path";
import { z } from "zod";
import type { EarlierData, StorageUsage, StorageWorkspace } from "#ipc/storage.ts";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { uuidSchema } from "#shared/ids.ts";
import { isClosed, isMissing, lookAt, lstatIfPresent, safePath } from "../base/paths.ts";
import type { Database } from "./database.ts";
import { earlierData } from "./earlier-data.ts";
import { IS_LIVE } from "./runs/run-kinds.ts";

const recoveryIdsSchema = z.array(uuidSchema);

/** The folders that belong to one workspace and to nothing else. They may be missing. */
export type WorkspacePaths = {
  workspace: { id: string; threadId: string; hostPath: string; recovery: string[] };
  own: string;
  /** The copies that were set aside when the workspace was prepared again, in the order of its `recovery` list. */
  recovery: string[];
};

/** What is kept in Docker, in bytes: for all installations, and for one. Workspaces go by their ids. */
type InDocker = {
  base: number;
  of(installationId: string): { images: number; workspaces: ReadonlyMap<string, number> };
};

/** Measures the data directory, and for each workspace what it takes and whether it can be reclaimed. */
export async function storageUsage(
  database: Database,
  measuringDocker: Promise<InDocker | null> | null = null,
): Promise<StorageUsage> {
  const measuredAt = new Date().toISOString();
  // Fails when a symbolic link took the place of the data directory or its database.
  await safePath(database.dataDir, "local.sqlite");
  const ids = database.sqlite
    .prepare(
      // What bots had for their turns goes by itself.
      `SELECT id FROM workspaces WHERE thread_id IN (SELECT id FROM threads WHERE agent_slug IS NULL)
       ORDER BY created_at DESC, rowid DESC`,
    )
    .all();
  const measured = new Map<string, number>();
  const copies: Omit<StorageWorkspace, "dockerBytes">[] = [];
  for (const { id } of ids) copies.push(await workspaceUsage(database, id as string, measured));
  const warnings = new Set<string>();
  const onClosed = () =>
    warnings.add("Some app files could not be measured. The total may be incomplete; refresh to retry.");
  const bytes = await directoryBytes(database.dataDir, { measured, onClosed }).catch(() => {
    onClosed();
    return 0;
  });
  // It takes its time too.
  const docker = await measuringDocker;
  const inDocker = (installationId: string) => {
    const { images, workspaces } = docker!.of(installationId);
    return workspaces.values().reduce((sum, each) => sum + each, images);
  };
  const own = docker?.of(database.runtimeInstallationId).workspaces;
  const earlier: EarlierData[] = [];
  for (const { installationId, ...data } of await earlierData(database.dataDir))
    earlier.push({
      ...data,
      bytes: await directoryBytes(data.path, { onClosed }),
      dockerBytes: docker && installationId ? inDocker(installationId) : 0,
    });
  return {
    bytes,
    dockerBytes: docker && docker.base + inDocker(database.runtimeInstallationId),
    measuredAt,
    workspaces: copies.map((copy) => ({ ...copy, dockerBytes: own?.get(copy.id) ?? 0 })),
    earlier,
    warnings: Array.from(warnings),
  };
}

/** `measured` is told how large each folder is. */
async function workspaceUsage(
  database: Database,
  workspaceId: string,
  measured: Map<string, number>,
): Promise<Omit<StorageWorkspace, "dockerBytes">> {
  const row = database.sqlite
    .prepare(
      `SELECT workspaces.id, thread_id AS threadId, title, name AS projectName FROM workspaces
       JOIN threads ON threads.id = thread_id JOIN projects ON projects.id = threads.project_id
       WHERE workspaces.id = ?`,
    )
    .get(workspaceId) as Pick<StorageWorkspace, "id" | "threadId" | "title" | "projectName"> | undefined;
  if (!row) throw new Error("Workspace not found.");
  const usage = { ...row, bytes: 0, recoveryBytes: 0, blocked: blocked(database, workspaceId), error: null };
  const measure = async (folder: string) => {
    const bytes = await directoryBytes(folder);
    measured.set(folder, bytes);
    return bytes;
  };
  try {
    const { own, recovery } = await paths(database, workspaceId);
    usage.bytes = await measure(own);
    for (const folder of recovery) usage.recoveryBytes += await measure(folder);
    return usage;
  } catch (error) {
    // What a schema says of a row is not for the person.
    const message = error instanceof Error && !(error instanceof z.ZodError) ? error.message : "";
    return { ...usage, error: message || "Could not measure this workspace." };
  }
}

/** Why a workspace cannot be reclaimed now, or null when it can. */
export function blocked({ sqlite }: Database, workspaceId: string): string | null {
  const workspace = sqlite
    .prepare(
      `SELECT archived_at AS archivedAt, status FROM workspaces JOIN threads ON threads.id = thread_id
       WHERE workspaces.id = ?`,
    )
    .get(workspaceId);
  if (!workspace) throw new Error("Workspace not found.");
  if (!workspace["archivedAt"]) return "Archive this thread before reclaiming its workspace.";
  if (workspace["status"] === "preparing") return "Workspace preparation is in progress.";
  // Those of every thread, because reclaiming restarts the application.
  if (sqlite.prepare(`SELECT 1 FROM runs WHERE ${IS_LIVE} LIMIT 1`).get())
    return "Finish or cancel all queued, working and waiting runs first.";
  return null;
}

/** The folders that a workspace owns. Fails when any of them may be something else: what it answers gets deleted. */
export async function paths(database: Database, workspaceId: string): Promise<WorkspacePaths> {
  uuidSchema.parse(workspaceId);
  const row = database.sqlite
    .prepare(
      `SELECT id, thread_id AS threadId, host_path AS hostPath, recovery_json AS recovery FROM workspaces WHERE id = ?`,
    )
    .get(workspaceId) as { id: string; threadId: string; hostPath: string; recovery: string } | undefined;
  if (!row) throw new Error("Workspace not found.");

  const own = await safePath(database.dataDir, `workspaces/${workspaceId}`);
  if (resolve(row.hostPath) !== join(own, "files"))
    throw new Error("Workspace path does not match its owned location.");

  const ids = recoveryIdsSchema.parse(JSON.parse(row.recovery));
  const isSharedWithAnother = database.sqlite.prepare(
    "SELECT 1 FROM workspaces, json_each(recovery_json) WHERE workspaces.id <> ? AND value = ?",
  );
  if (ids.some((id) => isSharedWithAnother.get(workspaceId, id)))
    throw new Error("A recovery folder belongs to more than one workspace.");
  const recovery: string[] = [];
  for (const id of ids) recovery.push(await safePath(database.dataDir, `workspace-recovery/${id}`));

  for (const folder of [own, ...recovery]) {
    const found = await lstatIfPresent(folder);
    if (found && !found.isDirectory()) throw new Error("Workspace storage must be an ordinary directory.");
  }
  return { workspace: { ...row, recovery: ids }, own, recovery };
}

/**
 * The sizes of all ordinary files in a folder, links not followed. What is missing, or goes meanwhile, counts nothing, nor
 * does what is closed, of which `onClosed` hears. Folders that are measured already are not walked again.
 */
async function directoryBytes(
  path: string,
  { measured, onClosed }: { measured?: ReadonlyMap<string, number>; onClosed?: () => void } = {},
): Promise<number> {
  if (!lookAt(path)?.isDirectory()) return 0;
  // The copies of many threads hold millions of files, and asking for each in turn takes ten times as long.
  const slices = new TimeSlices();
  const folders = [path];
  let bytes = 0;
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    const known = measured?.get(folder);
    bytes += known ?? 0;
    if (known !== undefined) continue;
    try {
      for (const entry of readdirSync(folder, { withFileTypes: true })) {
        if (entry.isDirectory()) folders.push(join(folder, entry.name));
        else if (entry.isFile()) bytes += lookAt(join(folder, entry.name))?.size ?? 0;
        await slices.pause();
      }
    } catch (error) {
      if (isClosed(error)) onClosed?.();
      else if (!isMissing(error)) throw error;
    }
  }
  return bytes;
}
