import { randomUUID } from "node:crypto";
import { renameSync } from "node:fs";
import { mkdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { ArtifactPreview } from "#ipc/artifacts.ts";
import { WORKSPACE_ARTIFACTS_ROUTE } from "#ipc/artifacts.ts";
import { inPinnedFolder } from "#lib/runtime/pinned-folder.ts";
import { MAX_ARTIFACT_FILE_SIZE, MAX_ARTIFACT_FILES } from "#lib/web-artifacts/file-rules.ts";
import { artifactFileUrl } from "#shared/links/artifact-viewer.ts";
import { Refusal } from "#shared/refusal.ts";
import {
  isWorkspaceArtifactEntry,
  WORKSPACE_ARTIFACT_PREFIX,
  workspaceArtifactPath,
} from "#shared/workspace-artifacts.ts";
import { durableWrite, ensureOwnedDirectory, lstatIfPresent } from "../base/paths.ts";
import { STAGING } from "../storage/media/artifact-files.ts";
import { readPage } from "../workspace/files/artifact-pages.ts";
import type { WebArtifact } from "./artifact-records.ts";
import type { WebArtifacts } from "./web-artifacts.ts";

const COPY_LIMIT_BYTES = 26_214_400;

class ArtifactPreviewRefused extends Refusal {}

type PreviewTarget = { threadId: string } & ({ filePath: string } | { slug: string });

/** `url` is there when the page lies elsewhere than in the workspace. */
type Page = Pick<ArtifactPreview, "filePath" | "localCopy"> & { url?: string };
/** `isCopy` is false for the person's own folder. */
type WorkFolder = { root: string; isCopy: boolean };
type Options = {
  dataDir: string;
  webArtifacts: Pick<WebArtifacts, "getBySlug" | "readBytes" | "revision">;
  /** The folder in which the thread's agent works; null while there is none. */
  placeOf(threadId: string): WorkFolder | null;
};

/** Opens pages of a thread's workspace beside the talk, and published artifacts as pages of it. */
export class ArtifactPreviews {
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  /** Where the page can be opened. */
  async open(target: PreviewTarget): Promise<ArtifactPreview> {
    const { threadId } = target;
    const place = this.#options.placeOf(threadId);
    if (!place)
      throw new ArtifactPreviewRefused(
        "The thread’s workspace is not ready yet. Open the artifact again once the thread has run.",
      );
    const pages = `${WORKSPACE_ARTIFACTS_ROUTE}${threadId}/`;
    const { filePath, localCopy, url } =
      "slug" in target ? await this.#published(target, place) : workspacePage(target);
    if (url) return { status: "ok", root: pages, filePath, localCopy, url };
    if (!(await readPage(place.root, filePath)))
      throw new ArtifactPreviewRefused("The local artifact file is unavailable. Ask the agent to restore it.");
    const address = workspaceArtifactPath(filePath)!.split("/").map(encodeURIComponent).join("/");
    return { status: "ok", root: pages, filePath, localCopy, url: pages + address };
  }

  /**
   * The page that the artifact was published from in this thread, or else its copy there. The person's own folder gets
   * none: the page is shown as it was published.
   */
  async #published(
    { threadId, slug }: { threadId: string; slug: string },
    { root, isCopy }: WorkFolder,
  ): Promise<Page> {
    const artifact = this.#options.webArtifacts.getBySlug(slug);
    if (artifact?.status !== "active" || artifact.visibility === "revoked")
      throw new ArtifactPreviewRefused("Artifact is no longer available.");
    const source = artifact.source?.threadId === threadId ? artifact.source.dir : null;
    const filePath = `${source ?? WORKSPACE_ARTIFACT_PREFIX + slug}/${artifact.entryPath}`;
    if (!isWorkspaceArtifactEntry(filePath))
      throw new ArtifactPreviewRefused("This artifact does not have a previewable HTML entry.");
    if (!source && !isCopy) return { filePath, localCopy: false, url: artifactFileUrl(slug, artifact.entryPath) };
    if (!source && !(await readPage(root, filePath))) await this.#copy(artifact, root);
    return { filePath, localCopy: !source };
  }

  /** Puts the artifact's files into the workspace, all at once. What the agent has there under its name stays. */
  async #copy({ id, slug, revision }: WebArtifact, root: string): Promise<void> {
    const { dataDir, webArtifacts } = this.#options;
    const files = webArtifacts.revision(id, revision)?.files ?? [];
    if (files.length === 0 || files.length > MAX_ARTIFACT_FILES)
      throw new ArtifactPreviewRefused("Artifact files are unavailable.");
    const folder = await ensureOwnedDirectory(root, dirname(WORKSPACE_ARTIFACT_PREFIX + slug));
    if (await lstatIfPresent(join(folder, slug))) return;
    const staging = join(await ensureOwnedDirectory(dataDir, STAGING), randomUUID());
    try {
      await mkdir(staging, { mode: 0o755 });
      let total = 0;
      for (const { path, sizeBytes, storageKey } of files) {
        if (workspaceArtifactPath(WORKSPACE_ARTIFACT_PREFIX + path) === null || sizeBytes > MAX_ARTIFACT_FILE_SIZE)
          throw new ArtifactPreviewRefused("Artifact file cannot be copied.");
        const bytes = await webArtifacts.readBytes(storageKey);
        if (!bytes || bytes.length > MAX_ARTIFACT_FILE_SIZE)
          throw new ArtifactPreviewRefused("Artifact file could not be read.");
        total += bytes.length;
        if (total > COPY_LIMIT_BYTES) throw new ArtifactPreviewRefused("Artifact exceeds the 25 MB local-copy limit.");
        await mkdir(dirname(join(staging, path)), { recursive: true, mode: 0o755 });
        await durableWrite(join(staging, path), bytes, 0o644);
      }
      moveInto(root, slug, staging);
    } finally {
      await rm(staging, { recursive: true, force: true });
    }
  }
}

function workspacePage({ filePath }: { filePath: string }): Page {
  if (!isWorkspaceArtifactEntry(filePath)) throw new ArtifactPreviewRefused("Select an HTML file in .artifacts");
  return { filePath, localCopy: false };
}

function moveInto(root: string, slug: string, staging: string): void {
  try {
    inPinnedFolder(root, dirname(WORKSPACE_ARTIFACT_PREFIX + slug), () => renameSync(staging, slug));
  } catch (error) {
    // Another preview copied the artifact first.
    if (!["EEXIST", "ENOTEMPTY"].includes((error as NodeJS.ErrnoException).code!)) throw error;
  }
}
