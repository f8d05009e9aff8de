import { isRelativePath } from "./workspace/relative-path.ts";

/** The folder of a thread's workspace that holds the sources of its web artifacts. */
export const WORKSPACE_ARTIFACT_PREFIX = ".artifacts/";

/** The path within the artifact folder that a workspace path names, or null when it names nothing in there. */
export function workspaceArtifactPath(path: string): string | null {
  return path.startsWith(WORKSPACE_ARTIFACT_PREFIX) && isRelativePath(path)
    ? path.slice(WORKSPACE_ARTIFACT_PREFIX.length)
    : null;
}

/** Whether a workspace path names a page that can be opened as an artifact. */
export function isWorkspaceArtifactEntry(path: string): boolean {
  return workspaceArtifactPath(path) !== null && /\.html?$/i.test(path);
}
