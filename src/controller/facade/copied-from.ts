import type { Workspaces } from "../storage/workspaces.ts";
import { isRecognisedSource } from "../workspace/copies/recognised-source.ts";
import type { FolderGrant } from "../workspace/folders/folder-grants.ts";
import { findSameFolder } from "../workspace/folders/folder-grants.ts";
import type { Workspace } from "../workspace/records.ts";

/**
 * Whether the project's folder is the one that a copy was made from, or has taken its place with the same project in it.
 * The person may have located a different one meanwhile, which must neither get the thread's work nor give it secrets.
 */
export async function isCopiedFrom(
  grant: FolderGrant,
  { id, checkpoint, createdAt, sourceGrant }: Workspace,
  workspaces: Pick<Workspaces, "recordSource">,
): Promise<boolean> {
  if (await findSameFolder(grant.hostPath, sourceGrant, createdAt)) return true;
  if (!checkpoint || !(await isRecognisedSource(grant.hostPath, checkpoint))) return false;
  workspaces.recordSource(id, grant);
  return true;
}
