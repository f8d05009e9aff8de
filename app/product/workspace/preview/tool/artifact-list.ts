import { isWorkspaceArtifactEntry, WORKSPACE_ARTIFACT_PREFIX } from "#shared/workspace-artifacts.ts";
import type { WorkspaceFilesService } from "../../../shell/services/workspace/workspace-files.ts";

const FOLDERS_MAX = 100;
const PAGES_MAX = 200;
const AT_ONCE = 4;

type ArtifactList = { pages: string[]; truncated: boolean };

/** The pages that agents saved in a thread's workspace, found folder by folder. */
export async function listArtifacts(
  { listDir }: Pick<WorkspaceFilesService, "listDir">,
  threadId: string,
  signal: AbortSignal,
): Promise<ArtifactList> {
  const waiting = [WORKSPACE_ARTIFACT_PREFIX.slice(0, -1)];
  const pages: string[] = [];
  let listed = 0;
  let truncated = false;
  while (waiting.length > 0 && listed < FOLDERS_MAX && pages.length < PAGES_MAX) {
    const folders = waiting.splice(0, Math.min(AT_ONCE, FOLDERS_MAX - listed));
    listed += folders.length;
    for (const listing of await Promise.all(folders.map((path) => listDir(threadId, path, { signal })))) {
      if (listing.status !== "ok") continue;
      truncated ||= listing.truncated;
      for (const { path, name, kind } of listing.entries) {
        if (kind === "dir" && !name.startsWith(".")) waiting.push(path);
        else if (isWorkspaceArtifactEntry(path)) pages.push(path);
      }
    }
  }
  truncated ||= waiting.length > 0 || pages.length > PAGES_MAX;
  return { pages: pages.sort().slice(0, PAGES_MAX), truncated };
}

/** A page that stands for its folder has the folder's name. */
export function artifactName(path: string): string {
  const parts = path.split("/");
  return (/^index\.html?$/i.test(parts.at(-1)!) && parts.length > 2 ? parts.at(-2) : parts.at(-1))!;
}
