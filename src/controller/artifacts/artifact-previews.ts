/*
 * Turns a path or an artifact's slug into the address where a page can be opened. Both ways need
 * the thread's workspace folder first and end in the same answer, with the root address of the
 * thread's pages, the file's path and its URL. A slug prefers the page in the workspace from which
 * the artifact was published and falls back to the stored copy. Nothing is written on the way, and
 * what can't be opened throws a refusal with words for the user.
 */
import type { ArtifactPreview } from "#ipc/artifacts.ts";
import { WORKSPACE_ARTIFACTS_ROUTE } from "#ipc/artifacts.ts";
import { artifactFileUrl } from "#shared/links/artifact-viewer.ts";
import { Refusal } from "#shared/refusal.ts";
import {
  isWorkspaceArtifactEntry,
  WORKSPACE_ARTIFACT_PREFIX,
  workspaceArtifactPath,
} from "#shared/workspace-artifacts.ts";
import { readPage } from "../workspace/files/artifact-pages.ts";
import type { WebArtifacts } from "./web-artifacts.ts";

class ArtifactPreviewRefused extends Refusal {}

/**
 * Either a path in the workspace or the slug of an artifact; which key is there decides the way in
 * `open`.
 */
type PreviewTarget = { threadId: string } & ({ filePath: string } | { slug: string });
type Options = {
  webArtifacts: Pick<WebArtifacts, "getBySlug">;
  /** The folder in which the thread's agent works; null while there is none. */
  rootOf(threadId: string): string | null;
};

/** Opens pages of a thread's workspace beside the talk, and published artifacts. */
export class ArtifactPreviews {
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  /** Where the page can be opened. */
  async open(target: PreviewTarget): Promise<ArtifactPreview> {
    const { threadId } = target;
    const root = this.#options.rootOf(threadId);
    // This holds for published artifacts too, even where the stored copy would do without a
    // folder.
    if (!root)
      throw new ArtifactPreviewRefused(
        "The thread’s workspace is not ready yet. Open the artifact again once the thread has run.",
      );
    return "slug" in target ? this.#published(target, root) : this.#written(target, root);
  }

  /** A page as it is in the workspace. */
  async #written({ threadId, filePath }: { threadId: string; filePath: string }, root: string) {
    if (!isWorkspaceArtifactEntry(filePath)) throw new ArtifactPreviewRefused("Select an HTML file in .artifacts");
    // The name was in order, but the page may be gone or be a link, so it is read once before its
    // address is handed out.
    if (!(await readPage(root, filePath)))
      throw new ArtifactPreviewRefused("The local artifact file is unavailable. Ask the agent to restore it.");
    return opened(threadId, filePath, writtenUrl(threadId, filePath));
  }

  /** The page that the artifact was published from in this thread or, without one, the page as it was published. */
  async #published({ threadId, slug }: { threadId: string; slug: string }, root: string): Promise<ArtifactPreview> {
    const artifact = this.#options.webArtifacts.getBySlug(slug);
    // An unknown slug gives the same refusal as an archived or revoked artifact.
    if (artifact?.status !== "active" || artifact.visibility === "revoked")
      throw new ArtifactPreviewRefused("Artifact is no longer available.");
    const { entryPath, source } = artifact;
    // A folder of another thread says nothing about this workspace, even if one of the same name
    // exists here.
    const folder = source?.threadId === threadId ? source.dir : null;
    // Without a folder here the path is formed from the slug, so that the check below and the
    // answer have one. With source `.artifacts/my plan` and entry `index.html` it is
    // `.artifacts/my plan/index.html`.
    const filePath = `${folder ?? WORKSPACE_ARTIFACT_PREFIX + slug}/${entryPath}`;
    if (!isWorkspaceArtifactEntry(filePath))
      throw new ArtifactPreviewRefused("This artifact does not have a previewable HTML entry.");
    // With no folder of this thread the disk isn't asked at all; a folder whose page has gone
    // leads to the published copy.
    const isThere = folder && (await readPage(root, filePath));
    const url = isThere ? writtenUrl(threadId, filePath) : artifactFileUrl(slug, entryPath);
    return opened(threadId, filePath, url);
  }
}

const pagesOf = (threadId: string) => `${WORKSPACE_ARTIFACTS_ROUTE}${threadId}/`;

function writtenUrl(threadId: string, filePath: string): string {
  // Callers must have passed `isWorkspaceArtifactEntry` first, on which the `!` relies. Names are
  // encoded one by one so that the slashes stay: `my plan/index.html` becomes
  // `my%20plan/index.html`.
  return pagesOf(threadId) + workspaceArtifactPath(filePath)!.split("/").map(encodeURIComponent).join("/");
}

/**
 * `root` is the thread's workspace address even when `url` leads to the published copy.
 */
const opened = (threadId: string, filePath: string, url: string): ArtifactPreview => ({
  status: "ok",
  root: pagesOf(threadId),
  filePath,
  url,
});
