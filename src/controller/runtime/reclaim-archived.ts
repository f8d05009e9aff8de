import { WorkspaceContainers } from "#sandbox/adapters/docker/workspace/workspace-containers.ts";
import { L0_BASE_IMAGE } from "#sandbox/images/base/base-image.ts";
import { logToStandardError } from "../base/log.ts";
import { Database } from "../storage/database.ts";
import { blocked } from "../storage/disk-usage.ts";
import { reclaimWorkspace } from "../storage/reclaim-workspace.ts";
import { Sandboxes } from "../storage/sandboxes.ts";
import { machineDocker } from "./docker.ts";

/**
 * Deletes the copy of an archived thread with all that it has in Docker, while no controller runs. Without Docker, a
 * later start does the rest.
 */
export async function reclaimArchived({
  dataDir,
  workspaceId,
}: {
  dataDir: string;
  workspaceId: string;
}): Promise<{ isGoneFromDocker: boolean }> {
  const database = await Database.open(dataDir);
  try {
    const reason = blocked(database, workspaceId);
    if (reason) throw new Error(reason);
    await reclaimWorkspace(database, workspaceId);
    const containers = new WorkspaceContainers({
      docker: machineDocker(process.env).run,
      installationId: database.runtimeInstallationId,
      image: L0_BASE_IMAGE,
      store: new Sandboxes(database),
      log: logToStandardError,
    });
    const { skipped } = await containers.reconcile();
    return { isGoneFromDocker: skipped === undefined };
  } finally {
    database.close();
  }
}
