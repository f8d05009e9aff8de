import { Database } from "./database.ts";
import { blocked } from "./disk-usage.ts";
import { reclaimWorkspace } from "./reclaim-workspace.ts";

/** Deletes the copy of an archived thread while no controller runs. What it has in Docker goes with the next start. */
export async function reclaimArchived({ dataDir, workspaceId }: { dataDir: string; workspaceId: string }) {
  const database = await Database.open(dataDir);
  try {
    const reason = blocked(database, workspaceId);
    if (reason) throw new Error(reason);
    await reclaimWorkspace(database, workspaceId);
  } finally {
    database.close();
  }
}
